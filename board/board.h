// Board: a simulated router board with kernel, cards and driver. The program behind ./run and the tests both use it.
#pragma once

#include "platform/chip/chip.h"
#include "platform/kernel/world.h"

#include <filesystem>

struct BoardOptions {
    std::string root;    // folder with the board's file system; empty: a temporary one, deleted with the board
    std::string profile; // lines added to the profiles in the temporary file system: "Channel=40\nHideSSID=1\n"
    int cards = 1;
    int debug = -1; // DebugLevel of the driver; -1: the driver's default
    u64 seed = 1;   // seed of the kernel's random numbers; 0: random bytes of the machine
    // True: interrupts and softirqs also run at random moments (by the seed), wherever a real CPU allows them
    bool shuffle = false;
    bool load_driver = true;
    std::function<void(std::string_view)> console;
    // Called for each card before it is created. May change the card's options.
    std::function<void(int card, chip::Options &)> card;
};

class Board {
  public:
    explicit Board(BoardOptions = {});
    ~Board();

    // Commands that a router's administrator runs. They return the driver's result: 0 or an error number (-T_*)
    int open(const std::string &device) { return kernel.ifUp(device); }
    int close(const std::string &device) { return kernel.ifDown(device); }
    int set(const std::string &device, const std::string &text);  // private command "set"; text: "Channel=36"
    int show(const std::string &device, const std::string &text); // private command "show"; text: "stainfo"

  private:
    // Folder with the board's file system. If BoardOptions::root is empty, the constructor creates a temporary folder,
    // and the destructor deletes it.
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
    kern::Kernel kernel; // declared after "folder" and "chips", which the driver uses until ~Kernel() unloads it
    int loaded = 0;      // result of loading the driver: 0 or an error number (-T_*)
};
