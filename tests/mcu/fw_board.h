// A card whose first open went as far as the firmware's channel, and no further: nobody else sends commands.
#pragma once

#include "tests/one_card.h"

#include "ql_wifi/mcu/fw_cmd.h"

#include "platform/chip/firmware.h"
#include "platform/kernel/sched.h"

struct FwBoard : OneCard {
    explicit FwBoard(BoardOptions = {});
    ~FwBoard(); // the kernel reports whatever is left

    int download(); // one attempt, as a bring-up makes it
    void start();   // the firmware runs

    // Asks for the chip's temperature: a read that sleeps until its reply.
    static constexpr u32 NOTHING = 0xDEADBEEF;
    struct Read {
        int status = -1;
        u32 value = NOTHING;
    };
    Read read(u16 wait_ms = 0);
    void readInThread(Read &); // its status stays -1 until the reply or the time-out

    chip::Firmware &firmware = *qchip.firmware;
};
