// The hosted kernel from outside: what the board and the tests do with it. One kernel runs at a time.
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
    std::string root;     // the board's file system; empty: one that holds no file
    u64 seed = 1;         // of the random source (0: the machine's own), and of what may come in any order
    bool shuffle = false; // interrupts and softirqs also come at other permitted moments
    std::function<void(std::string_view)> console; // each piece of the log as it comes
};

// The module as the kernel loads it.
struct Module {
    const char *name;
    int (*init)();
    void (*exit)();
};

// What is alive, for the report after a module has gone and for tests.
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

// Told of the log when its kernel ends, by itself or by a fault.
inline void (*on_log_end)(const std::vector<LogLine> &, bool by_fault) = [](const std::vector<LogLine> &, bool) {};

struct WirelessEvent {
    std::string device;
    u32 code;
    std::vector<u8> record; // the 16 bytes of the request data
    std::string payload;
};

// One of these may fail on its n-th use from now on (1: the next one); 0: never.
struct Faults {
    u64 allocation = 0, mapping = 0, file_write = 0, thread = 0;
    u64 consecutive_failures = 1; // and so many from there on
    bool file_close = false, dma_mask = false, module_reference = false, register_netdev = false, irq = false;
    // How many were counted since the last reset, to end a sweep.
    u64 allocations = 0, mappings = 0;
};

class Kernel {
  public:
    explicit Kernel(Options = {});
    ~Kernel(); // reports what is still alive
    Kernel(const Kernel &) = delete;

    int plug(Card &);               // the slot's number; before or after the driver is loaded
    void unplug(int slot);          // removes it from its driver first
    int loadModule(const Module &); // its init's result
    int unloadModule();             // its exit, then the ledger must be as it was; -T_EBUSY while a device is up
    Ledger ledger() const;
    std::string describe(const Ledger &) const; // what is alive and where it came from; empty when nothing

    // A user's process: the caller itself, with the administrator's right unless told otherwise.
    void runAsUser(bool administrator, const std::function<void()> &);
    int ifUp(const std::string &device); // 0 or -T_...
    int ifDown(const std::string &device);
    // The socket ioctl, through the wireless core where that serves it.
    int ioctl(const std::string &device, int command, iwreq &);
    void run(u64 us); // time passes; everything that falls due happens
    bool runUntil(const std::function<bool()> &, u64 at_most_us);

    // The stack's side of a device.
    NetDevice *device(const std::string &name);
    NetDevice *addDevice(const std::string &name); // a bridge, an Ethernet port: beside the driver's
    // Goes down while the driver's queue runs, and waits for it otherwise. False, and the frame is gone: the
    // device is down or has no carrier, or tx_queue_len others wait already.
    bool send(const std::string &device, std::span<const u8> frame);
    bool send(const std::string &device, Packet *);
    std::vector<std::vector<u8>> takeReceivedFrames(const std::string &device); // taken out; 802.3 header put back
    u64 receivedCount(const std::string &device) const;
    std::function<void(Packet *)> onReceive; // instead of keeping them; the packet is only lent

    // User memory that a caller hands to an ioctl. Only the marked bytes can be read or written.
    u8 *mapUserMemory(std::size_t size, std::size_t readable, std::size_t writable);
    void unmapUserMemory(u8 *);

    std::vector<WirelessEvent> events; // since the test emptied it
    std::vector<LogLine> log;          // whole lines
    bool logged(std::string_view part) const;
    std::size_t countLogged(std::string_view part) const;

    void fireIrq(int line); // for "another device" on a shared line
    void seedRandom(u64);
    Faults faults;
};

// The running kernel.
Kernel &kernel();
bool is_kernel_running(); // there is one

// Ends the process with the stacks of all threads. For the platform's own checks.
[[noreturn]] void panic(const char *text, ...) __attribute__((format(printf, 1, 2)));

} // namespace kern
