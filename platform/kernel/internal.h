// Functions that the source files of the kernel layer call in each other. No file outside the kernel layer includes
// this header, except tests of the scheduler.
#pragma once

#include "platform/kernel/sched.h"
#include "platform/kernel/world.h"

namespace kern::detail {

// A part of the kernel layer, such as the scheduler. Each part boots and shuts down with the kernel, counts its live
// objects, and describes them for reports.
struct Part {
    void (*boot)(const Options &);
    void (*shutdown)();
    void (*count)(Ledger &);
    void (*describe)(std::string &); // adds lines that describe the live objects, with the functions that created them
};
extern const Part sched_part;  // sched*.cpp: threads, timers, tasklets, interrupt handlers
extern const Part memory_part; // memory.cpp, packet.cpp: memory blocks, fragments, packets
extern const Part pci_part;    // pci.cpp: enabled cards, register windows, coherent blocks, mappings
extern const Part netdev_part; // netdev.cpp: network devices, module references
extern const Part file_part;   // file.cpp: open files, firmware images
extern const Part log_part;    // log.cpp: has no objects that a module must free
extern const Part user_part;   // user.cpp: has no objects that a module must free

// Called before a memory block, a coherent block or the private data of a network device is freed. Panics if the memory
// still contains a pending timer, a queued tasklet, a held lock, or an object that a thread waits for.
void check_freed_memory(const void *start, std::size_t size);

// Sleeps for "us" microseconds of virtual time. Everything that falls due in this time happens.
void run_for(u64 us);

// pci_plug() inserts a card into a free slot and returns the slot's number. pci_probe_slot() offers the card to the
// registered drivers. pci_unplug() calls the driver's remove() and takes the card out.
void pci_probe_slot(int slot);
int pci_plug(Card &);
void pci_unplug(int slot);

// run_netdev_softirq() delivers the packets that netif_rx() has queued. It also transmits the waiting packets after a
// device's queue was woken or its carrier has come back.
void run_netdev_softirq();
bool netdev_softirq_pending();
// Frees the packets that wait for the stack, and the devices that Kernel::addDevice() has created.
void free_stack_packets_and_devices();

// Handles an ioctl for a device. The caller holds the network lock. "iwreq" is the kernel's copy of the request.
int device_ioctl(NetDevice *, int command, iwreq &);

// Returns a code address as "function+0x12", for %pS and for reports.
std::string format_symbol(const void *address);

// Counts one use of a service. True: this use has to fail, because a test has requested it in Faults.
bool should_fail(u64 Faults::*n_th, u64 Faults::*counter = nullptr);

} // namespace kern::detail
