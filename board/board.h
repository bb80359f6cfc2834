// A router board: kernel, cards and driver. The program behind ./run and the tests start the same one.
#pragma once

#include "platform/chip/chip.h"
#include "platform/kernel/world.h"

#include <filesystem>

struct BoardOptions {
    std::string root;    // folder with the board's file system; empty: a temporary one, deleted with the board
    std::string profile; // lines added to the profile of the temporary file system: "Channel=40\nHideSSID=1\n"
    int cards = 1;
    int debug = -1;       // the driver's DebugLevel; -1: as the driver has it
    u64 seed = 1;         // 0: random bytes of the machine
    bool shuffle = false; // interrupts and softirqs also come at other permitted moments, chosen by the seed
    bool load_driver = true;
    std::function<void(std::string_view)> console;
    std::function<void(int card, chip::Options &)> card; // a last look at each card's settings
};

class Board {
  public:
    explicit Board(BoardOptions = {});
    ~Board();

    // As its user does it. 0 or -T_...
    int open(const std::string &device) { return kernel.ifUp(device); }
    int close(const std::string &device) { return kernel.ifDown(device); }
    int set(const std::string &device, const std::string &text);  // "Channel=36"
    int show(const std::string &device, const std::string &text); // "stainfo"

  private:
    // Its own file system, removed at the end.
    struct RootFolder {
        explicit RootFolder(const BoardOptions &);
        ~RootFolder();
        std::filesystem::path path;
        bool own;
    } folder;
    std::vector<std::unique_ptr<chip::Chip>> chips;

  public:
    const std::string root;
    chip::Chip &chip(int card = 0) { return *chips.at(std::size_t(card)); }
    int cards() const { return int(chips.size()); }
    kern::Kernel kernel; // ends first
    int loaded = 0;      // what the driver answered when it was loaded
};
