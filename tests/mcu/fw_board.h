// The firmware channel between an adapter and the chip, without the rest of the driver: a bottom half of this
// fixture takes back what the chip has read, and hands up its events.
#pragma once

#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/records/adapter.h"

#include "platform/chip/chip.h"
#include "platform/chip/firmware.h"
#include "platform/kernel/sched.h"
#include "platform/kernel/world.h"

struct FwBoard {
    explicit FwBoard(kern::Options = {});
    ~FwBoard(); // the kernel reports whatever is left

    int download(); // one attempt, as a bring-up makes it
    void open();    // the firmware runs

    // Asks for the chip's temperature: a read that sleeps until its reply.
    static constexpr u32 NOTHING = 0xDEADBEEF;
    struct Read {
        int status = -1;
        u32 value = NOTHING;
    };
    Read read(u16 wait_ms = 0);
    void readInThread(Read &); // its status stays -1 until the reply or the time-out

    kern::Kernel kernel;
    chip::Chip chip;
    chip::Firmware &firmware = *chip.firmware;
    kern::PciDev *pci;
    VSMP_ADAPTER *pAd;

  private:
    static int interrupt(int, void *);
    static void serve(uptr);
    void reclaim(CTRL_RING &);
    void receive();

    kern::Tasklet bottom_half{};
    std::vector<DMA_BLOCK> blocks;
    u8 *coherent(u32 size, u32 *bus);
};
