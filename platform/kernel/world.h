// The hosted kernel, as the board and the tests use it: they boot it, plug in cards, load the driver, send packets,
// inject faults and read the log. Only one kernel runs at a time.
#pragma once

#include "platform/kernel/netdev.h"
#include "platform/kernel/pci.h"

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace kern {

struct Options {
    std::string root;     // folder of the host machine with the board's file system; empty: the board has no files
    u64 seed = 1;         // seed of the random numbers (0: they differ in each run), and of the decisions of "shuffle"
    bool shuffle = false; // true: interrupts also occur at random places where a real CPU allows them, and in any order
    std::function<void(std::string_view)> console; // receives each piece of the log as it is written
};

// Numbers of live kernel objects. A comparison of two ledgers shows whether a module has left objects behind.
struct Ledger {
    std::size_t blocks, bytes, fragments, packets, coherent, mapped_to, mapped_from, threads, timers, tasklets, irqs,
        netdevs, regions, files, module_refs;
    bool operator==(const Ledger &) const = default;
};

struct LogLine {
    u32 category;
    int level;
    u64 at_us;
    std::string text;
};

// Called with the log when the kernel ends. by_fault: the kernel ends because of a panic.
inline void (*on_log_end)(const std::vector<LogLine> &, bool by_fault) = [](const std::vector<LogLine> &, bool) {};

struct WirelessEvent {
    std::string device;
    u32 code;
    std::vector<u8> record; // the 16 bytes of the iwreq_data
    std::string payload;
};

// Faults that a test injects. A number makes the n-th use of a service fail, counted from now on (1: the next use, 0:
// none). A bool makes every use of its service fail while it is true.
struct Faults {
    u64 allocation = 0, mapping = 0, file_read = 0, file_write = 0, thread = 0;
    u64 consecutive_failures = 1; // number of uses that fail in a row: with 3, the n-th use and the next two fail
    bool file_close = false, dma_mask = false, module_reference = false, register_netdev = false, irq = false;
    // Numbers of allocations and mappings since a test has last cleared these fields. A sweep reads them to find out
    // how many allocations and mappings it can let fail.
    u64 allocations = 0, mappings = 0;
};

class Kernel {
  public:
    explicit Kernel(Options = {});
    ~Kernel(); // unloads the module, and panics if objects are still alive
    Kernel(const Kernel &) = delete;

    int plug(Card &);      // returns the slot's number. The driver may be loaded before or afterwards
    void unplug(int slot); // calls the driver's remove() first
    // returns the result of the module's init(), or -T_EEXIST if a module is loaded already
    int loadModule(const Module &);
    // Calls the module's exit(), and panics if the module leaves objects behind. Returns -T_EBUSY while the module has
    // references. A driver takes a reference for each open device.
    int unloadModule();
    Ledger ledger() const;
    // Describes the live objects, and the functions that created them. Returns an empty text for an empty ledger.
    std::string describe(const Ledger &) const;

    // The caller of the functions below acts as a user process. This process has administrator rights, except inside
    // runAsUser(false, ...).
    void runAsUser(bool administrator, const std::function<void()> &);
    int ifUp(const std::string &device); // returns 0 or an error number (-T_*)
    int ifDown(const std::string &device);
    // Sends a socket ioctl to a device. wireless.cpp chooses the function of the driver that handles the command.
    int ioctl(const std::string &device, int command, iwreq &);
    void run(u64 us); // sleeps for "us" microseconds of virtual time. Everything that falls due in this time happens
    bool runUntil(const std::function<bool()> &, u64 at_most_us);

    // The functions below are the network stack's side of a device.
    NetDevice *device(const std::string &name);
    // Adds a device that belongs to no driver, such as a bridge or an Ethernet port.
    NetDevice *addDevice(const std::string &name);
    // Transmits a frame. The frame waits while the driver's queue is stopped. False: the frame was dropped, because the
    // device is missing, down or without carrier, because tx_queue_len frames are waiting already, or because there is
    // no memory.
    bool send(const std::string &device, std::span<const u8> frame);
    bool send(const std::string &device, Packet *);
    // Returns the frames that were received since the last call, with their 802.3 headers.
    std::vector<std::vector<u8>> takeReceivedFrames(const std::string &device);
    u64 receivedCount(const std::string &device) const;
    // If this function is set, it is called for each received packet, and the packets are not stored for
    // takeReceivedFrames(). The packet is freed after the call.
    std::function<void(Packet *)> onReceive;

    // Memory of a user process, for the pointers in an ioctl. Only the first "readable" bytes can be read, and only the
    // first "writable" bytes written.
    u8 *mapUserMemory(std::size_t size, std::size_t readable, std::size_t writable);
    void unmapUserMemory(u8 *);

    std::vector<WirelessEvent> events; // wireless events since the test has last emptied the list
    std::vector<LogLine> log;          // complete lines of the kernel log. At 200,000 lines, the older half is deleted
    bool logged(std::string_view part) const;
    std::size_t countLogged(std::string_view part) const;

    void fireIrq(int line); // raises an interrupt once, as another device on a shared line would
    void seedRandom(u64);
    Faults faults;
};

// Returns the running kernel. Panics if no kernel runs.
Kernel &kernel();
bool is_kernel_running();

// Prints the text and the stacks of all threads, and ends the process. The kernel layer and the models call this
// function when one of their checks fails.
[[noreturn]] void panic(const char *text, ...) __attribute__((format(printf, 1, 2)));

} // namespace kern
