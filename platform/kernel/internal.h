// Between the kernel's own files. Nobody else includes it.
#pragma once

#include "platform/kernel/sched.h"
#include "platform/kernel/world.h"

namespace kern::detail {

// Each part starts with the kernel, ends with it, counts what it holds, and tells it in words.
struct Part {
    void (*boot)(const Options &);
    void (*shutdown)();
    void (*count)(Ledger &);
    void (*describe)(std::string &); // a line for each thing alive, with its origin
};
extern const Part sched_part;  // sched*.cpp: threads, timers, tasklets, lines
extern const Part memory_part; // memory.cpp, packet.cpp: blocks, fragments, packets
extern const Part pci_part;    // pci.cpp: regions, coherent blocks, mappings
extern const Part netdev_part; // netdev.cpp
extern const Part file_part;   // file.cpp
extern const Part log_part;    // log.cpp
extern const Part user_part;   // user.cpp

// sched: memory goes away or is handed out anew. Reports a live timer, a queued tasklet, a held lock or a
// waiter that lies in it.
void check_freed_memory(const void *start, std::size_t size);

// sched: thread code runs: no interrupt, no softirq, and bottom halves are on. The thread that calls into the
// kernel from outside (main, a test) is a user's process.
bool in_thread_context();

// sched: lets everything happen that falls due within this time.
void run_for(u64 us);

// pci: a plugged card's line, and what the driver core does with a module that comes and goes.
void pci_probe_slot(int slot);
int pci_plug(Card &); // the slot's number
void pci_unplug(int slot);

// netdev: packets queued for the stack, delivered outside any driver lock when softirqs are served.
void run_netdev_softirq();
bool netdev_softirq_pending();
void free_stack_packets_and_devices(); // lets go of what the stack's side holds: queued packets, the board's own
                                       // devices

// wireless: an ioctl on a device, the network lock held. The record is the kernel's copy.
int device_ioctl(NetDevice *, int command, iwreq &);

// The caller's return address as "function+0x12", for %pS, reports and the ledger.
std::string format_symbol(const void *address);

// world: counts one use, and answers whether this one has to fail.
bool should_fail(u64 Faults::*n_th, u64 Faults::*counter = nullptr);

} // namespace kern::detail
