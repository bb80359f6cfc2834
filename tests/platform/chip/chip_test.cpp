#include "tests/platform/chip/host.h"

#include "platform/chip/efuse.h"
#include "platform/chip/host_dma.h"
#include "platform/chip/mac_tables.h"
#include "platform/chip/recovery.h"

#include <gtest/gtest.h>

using chip::Down, chip::Up;

TEST(ChipBus, HostTakesAndReturnsOwnership)
{
    Host host;
    chip::Chip &chip = host.chip;
    EXPECT_EQ(0x5290u, chip.read(0x1008));
    EXPECT_EQ(0x5290u, chip.config(0) >> 16);
    EXPECT_EQ(1u, chip.read(0x41F0) & 1);

    chip.write(0x41F0, 2);
    EXPECT_EQ(1u, chip.read(0x41F0) & 1); // the chip responds later, never inside the register write
    host.kernel.run(1000);
    EXPECT_EQ(0u, chip.read(0x41F0) & 1);
    EXPECT_EQ(1u, chip.read(0x4234));
    EXPECT_EQ(1u << 30, chip.read(0x4200)) << "latched also while masked";

    EXPECT_FALSE(host.line);
    chip.write(0x4204, 1u << 30);
    EXPECT_TRUE(host.line);
    chip.write(0x4200, 1); // clears another interrupt source
    EXPECT_TRUE(host.line);
    chip.write(0x4200, 1u << 30);
    EXPECT_FALSE(host.line);

    chip.write(0x41F0, 1);
    EXPECT_EQ(1u, chip.read(0x41F0) & 1);
}

TEST(ChipBus, WatchdogResetEndsRefusedOwnership)
{
    Host host;
    host.chip.settings.refuses_ownership = true;
    host.chip.write(0x41F0, 2);
    host.kernel.run(300'000);
    EXPECT_EQ(1u, host.chip.read(0x41F0));

    host.chip.write(0x2500, 0x81080044);
    EXPECT_EQ(0x81080000u, host.chip.read(0x2500));
    host.chip.write(0x40044, 0x1209);
    host.chip.write(0x41F0, 2); // requests ownership again, before the reset has happened
    host.kernel.run(1000);
    EXPECT_EQ(0u, host.chip.read(0x41F0));
}

TEST(ChipBus, RegisterWindowsReachTheSameMemory)
{
    Host host;
    chip::Chip &chip = host.chip;
    // Register 0x2504 sets the address of the window at offset 0x80000, rounded down to a multiple of 512 KB.
    chip.write(0x2504, 0x820F9800);
    EXPECT_EQ(0x82080000u, chip.read(0x2504));
    chip.write(0x30000, 0x1234);            // the register at address 0x820E0000
    EXPECT_EQ(0x1234u, chip.read(0xE0000)); // the same register, read through this window
    chip.write(0x80000 + 0x79010, 0x5678);  // the register at address 0x820F9010, written through this window
    EXPECT_EQ(0x5678u, chip.read(0x23010));

    // Register 0x2500 sets the address of the window at offset 0x40000. With address 0, the window shows the registers
    // themselves. A write through the window then has all side effects of the register.
    chip.write(0x2500, 0);
    chip.write(0x40000 + 0x4204, 0xFF);
    EXPECT_EQ(0xFFu, chip.read(0x4204));

    chip.write(0x2500, 0x90000000); // an address without a register behind it still stores one word
    chip.write(0x40010, 7);
    chip.write(0x2500, 0x90040000);
    EXPECT_EQ(0u, chip.read(0x40010));
    chip.write(0x2500, 0x90000000);
    EXPECT_EQ(7u, chip.read(0x40010));
    EXPECT_EQ(7u, chip.peekAt(0x90000010));
}

TEST(ChipBus, RemovedCardReadsAllOnesAndSendsNothing)
{
    Host host;
    host.chip.write(0x4204, 0xFFFFFFFF);
    host.chip.data->receiveEthernet(1, makeTestFrame(100));
    EXPECT_TRUE(host.line);
    host.chip.vanishAfterAccesses(2);
    EXPECT_EQ(0x5290u, host.chip.read(0x1008));
    EXPECT_EQ(0xFFFFFFFFu, host.chip.read(0x1008));
    EXPECT_FALSE(host.line);

    host.takeReceivedBuffers();
    host.queueTxFrame(0, makeTestFrame(100), 1);
    host.startTxRing(0);
    host.chip.data->receiveEthernet(1, makeTestFrame(100));
    host.kernel.run(10'000);
    EXPECT_TRUE(host.takeReceivedBuffers().empty());
    EXPECT_TRUE(host.chip.data->sent.empty());
}

TEST(ChipDma, TxRingStopsAtADescriptorOwnedByTheHost)
{
    Host host;
    host.queueTxFrame(1, makeTestFrame(60), 1);
    host.next[1] = 2; // the host starts one slot more, whose descriptor still belongs to the host
    host.startTxRing(1);
    EXPECT_EQ(0u, host.chip.read(0x431C));
    EXPECT_EQ(2u, host.chip.read(0x4208) & 2) << "busy until it has looked";
    host.kernel.run(1000);
    EXPECT_EQ(1u, host.chip.read(0x431C));
    EXPECT_EQ(1u << 21 | 1u << 5, host.chip.read(0x4200) & (1u << 21 | 1u << 5));
    EXPECT_EQ(0u, host.chip.read(0x4208) & 2);

    host.setUpRings();
    host.queueTxFrame(1, makeTestFrame(60), 1);
    host.startTxRing(1);
    host.kernel.run(1000);
    EXPECT_EQ(2u, host.chip.data->sent.size());
}

TEST(ChipDma, StalledTxEngineContinuesAfterReset)
{
    Host host;
    chip::Chip &chip = host.chip;
    chip.settings.tx_stalled = true;
    host.queueTxFrame(0, makeTestFrame(60), 1);
    host.startTxRing(0);
    host.kernel.run(1000);
    EXPECT_EQ(2u, chip.read(0x4208) & 0xA);
    chip.write(0x4244, 0x98000000);
    EXPECT_EQ(1u << 8, chip.read(0x4244) & 1u << 8);

    chip.write(0x816C, 1);
    EXPECT_EQ(1u, chip.read(0x816C));
    host.kernel.run(1000);
    EXPECT_EQ(2u, chip.read(0x816C));
    chip.write(0x2504, 0);
    chip.write(0x8E070, 1u << 16);
    EXPECT_EQ(1u << 20 | 1u << 16, chip.read(0x8E070));
    chip.write(0x8E070, 1u << 16 | 1);
    EXPECT_EQ(3u << 20, chip.read(0x8E070) & 3u << 20);
    chip.write(0x4208, 0x43000005);
    host.kernel.run(1000);
    EXPECT_EQ(1u, chip.data->sent.size());
    EXPECT_EQ(1u, chip.read(0x430C)) << "none of this moves an index";
}

TEST(ChipDma, UnmappedMemoryIsNeverAccessed)
{
    Host host;
    host.queueTxFrame(0, makeTestFrame(60), 1);
    host.at(Host::ringAt(0) + 8) = 0x1234;
    host.startTxRing(0);
    host.kernel.run(1000);
    EXPECT_EQ(0u, host.chip.read(0x430C));
    EXPECT_EQ(1u, host.chip.violations.size());
}

TEST(ChipDma, FullRxRingDropsFramesButKeepsEvents)
{
    Host host;
    const std::vector<u8> frame = makeTestFrame(100);
    host.chip.read(0x24818); // clears the counter, which begins with a random value
    host.chip.data->receiveEthernet(600, frame);
    for (u8 i = 0; i < 3; i++)
        host.chip.sendToHost(Up::Rx0, std::vector<u8>(20, i), true);
    EXPECT_EQ(89u, host.chip.read(0x24818));
    EXPECT_EQ(0u, host.chip.read(0x24818)) << "cleared by reading";
    EXPECT_EQ(511u, host.takeReceivedBuffers().size());

    host.chip.data->receiveEthernet(1, frame); // this frame must follow the events that are waiting
    host.kernel.run(100);
    const auto late = host.takeReceivedBuffers();
    ASSERT_EQ(4u, late.size());
    for (u8 i = 0; i < 3; i++)
        EXPECT_EQ(std::vector<u8>(20, i), late[i]);
}

TEST(ChipDma, LongFrameTakesAllItsRingSlotsOrNone)
{
    Host host;
    const std::vector<u8> frame = makeTestFrame(4000);
    // Each frame takes three slots, so some frames cross the end of the ring.
    for (int round = 0; round < 200; round++) {
        host.chip.data->receiveEthernet(1, frame, 3, 2);
        const auto got = host.takeReceivedBuffers();
        ASSERT_EQ(1u, got.size());
        ASSERT_EQ(frame, Received(got[0]).frame);
        EXPECT_EQ(got[0].size(), word(got[0], 0) & 0xFFFF);
        EXPECT_EQ(3u, word(got[0], 2) & 0xFF);
        EXPECT_EQ(2u, word(got[0], 1) >> 26);
    }
    host.chip.data->receiveEthernet(171, frame); // 511 slots have room for 170 frames
    EXPECT_EQ(170u, host.takeReceivedBuffers().size());
}

TEST(ChipTables, IndirectAccessReachesTheWtblEntry)
{
    Host host;
    chip::Chip &chip = host.chip;
    chip.write(0x23010, 0x300E0605);
    chip.write(0x23014, 0x04030201);
    chip.write(0x23020, 0x11);
    chip.write(0x2302C, 0x44);
    const u32 entry = 0x30000 + 256 * 5;
    chip.write(0x23430, 5 | 0x2800);
    EXPECT_EQ((chip::Address{1, 2, 3, 4, 5, 6}), chip.mac->address(5));
    EXPECT_EQ(0x11u, chip.read(entry + 20));
    EXPECT_EQ(0x44u, chip.read(entry + 32));
    EXPECT_EQ(0u, chip.read(0x23430) >> 31);

    chip.mac->countTxFrames(5, 7, 2);
    chip.mac->storeRssi(5, {-50, -60, -70, -110});
    EXPECT_EQ(7u | 2u << 16, chip.read(entry + 64));
    EXPECT_EQ(120u | 100u << 8 | 80u << 16, chip.read(entry + 112));
    chip.write(0x23430, 5 | 0xC000);
    EXPECT_EQ(0u, chip.read(entry + 64) | chip.read(entry + 112));

    chip.write(0x23430, 200 | 0x0800);
    EXPECT_EQ(0u, chip.read(0x37F00)) << "entry 200 is none, not the last one";

    for (u32 tid = 0; tid < 8; tid++)
        for (u32 i = 0; i <= tid; i++)
            EXPECT_EQ(i, chip.mac->advanceSequenceNumber(5, tid));
    EXPECT_EQ(1u | 2u << 12 | 3u << 24, chip.read(entry + 44));
    EXPECT_EQ(4u << 4 | 5u << 16 | 6u << 28, chip.read(entry + 48));
    EXPECT_EQ(7u << 8 | 8u << 20, chip.read(entry + 52));
}

TEST(ChipTables, CountersClearOnReadOrRequest)
{
    Host host;
    chip::Chip &chip = host.chip;
    EXPECT_NE(0u, chip.read(0x24A14)) << "a counter may begin anywhere";
    chip.write(0x10814, 5u << 20);
    chip.data->receiveEthernet(3, makeTestFrame(100), 255, 0, {.band = 1, .fcs_error = true});
    EXPECT_EQ(3u, chip.read(0x24A14));
    EXPECT_EQ(0u, chip.read(0x24A14));
    EXPECT_EQ(3u, chip.read(0x1040C));
    EXPECT_EQ(3u, chip.read(0x1040C));
    chip.write(0x10814, 5u << 20);
    EXPECT_EQ(0u, chip.read(0x1040C) | chip.read(0x10420));

    host.kernel.run(5'000);
    chip.write(0x24210, 3);
    EXPECT_EQ(u32(chip.now()), chip.read(0x24218));

    chip.write(0x4204, 1u << 27);
    chip.mac->raisePreBeaconInterrupt();
    EXPECT_TRUE(host.line);
    EXPECT_EQ(1u << 31, chip.read(0x24654));
}

TEST(ChipEeprom, EfuseIsReadableAndWrittenBitsStay)
{
    Host host({.card = 2});
    chip::Chip &chip = host.chip;
    chip.write(0x2504, 0x81000000);
    const auto read = [&](u32 address, u32 mode) {
        chip.write(0xF0008, address << 16 | mode << 6 | 1u << 30);
        host.kernel.run(10);
        return chip.read(0xF0008);
    };
    EXPECT_EQ(0u, chip.read(0xF0000) >> 30 & 1);
    EXPECT_EQ(1u << 29, read(0, 0) & 0x6000003F);
    EXPECT_EQ(0x5290u, chip.read(0xF0030) & 0xFFFF);
    EXPECT_EQ(1u, read(0x30, 0) & 0x3F);
    EXPECT_EQ(0x44u, chip.read(0xF0034));
    EXPECT_EQ(0x3Fu, read(0x40, 0) & 0x2000003F) << "no block holds it";
    read(0x3C0, 1); // reads the eFuse's map of blocks: only its first two entries are used
    EXPECT_NE(0u, chip.read(0xF0030) & 0xFF);
    EXPECT_NE(0u, chip.read(0xF0030) & 0xFF00);
    EXPECT_EQ(0u, chip.read(0xF0030) >> 16);

    chip::Efuse::Block block{0x0F};
    EXPECT_TRUE(chip.efuse->write(0x40, block));
    block[0] = 0xF0;
    EXPECT_TRUE(chip.efuse->write(0x40, block));
    EXPECT_TRUE(chip.efuse->read(0x40, block));
    EXPECT_EQ(0xFF, block[0]) << "a written bit stays written";
    EXPECT_EQ(57u, chip.efuse->countFreeBlocks());
}

TEST(ChipEeprom, SerialEepromIsReadAndWrittenBitByBit)
{
    Host host;
    chip::Chip &chip = host.chip;
    const auto drive = [&](u32 set, u32 clear) { chip.write(4, (chip.read(4) & ~clear) | set); };
    const auto out = [&](u32 bits, int count) {
        while (count--) {
            drive(bits >> count & 1 ? 4 : 0, 4);
            drive(1, 0);
            drive(0, 1);
        }
    };
    const auto begin = [&] { drive(2, 1 | 4 | 8); };
    const auto end = [&] {
        drive(0, 2 | 4);
        drive(1, 0);
        drive(0, 1);
    };
    const auto word = [&](u32 address) {
        begin();
        out(6, 3);
        out(address, 8);
        u32 value = 0;
        for (int i = 0; i < 16; i++) {
            drive(1, 0);
            value = value << 1 | (chip.read(4) >> 3 & 1);
            drive(0, 1);
        }
        end();
        return value;
    };
    const auto store = [&](u32 address, u32 value) {
        begin();
        out(5, 3);
        out(address, 8);
        out(value, 16);
        end();
        host.kernel.run(10'000);
    };

    EXPECT_NE(0u, chip.read(4) & 0x30);
    store(0x92, 0x1234);
    EXPECT_EQ(0xFFFFu, word(0x92)) << "writing has to be enabled";
    begin();
    out(0x13 << 6, 11);
    end();
    store(0x92, 0xA5C3);
    EXPECT_EQ(0xA5C3u, word(0x92));
    EXPECT_EQ(0xA5C3, chip.efuse->serial[0x92]);
}

TEST(ChipRecovery, EachStepWaitsForTheHost)
{
    Host host;
    chip::Chip &chip = host.chip;
    const auto event = [&] {
        host.kernel.run(2'000);
        const u32 pending = chip.read(0x4200) >> 30 & 1;
        chip.write(0x4200, 1u << 30);
        return pending ? chip.read(0x4234) : 0;
    };
    for (u32 recovery = 0; recovery < 2; recovery++) { // the second recovery replaces the first
        host.kernel.run(50'000);
        chip.recovery->start();
        EXPECT_EQ(0x04u, event());
        chip.write(0x41F8, 1);
    }
    // This event returns token 7. It has to wait, because the recovery has paused the DMA, and is dropped when the host
    // sets up its rings again.
    chip.sendToHost(Up::Rx0, std::vector<u8>{10, 0, 1, 0xC0, 0, 0, 0, 0, 7, 0}, true);
    host.queueTxFrame(0, makeTestFrame(60), 1);
    host.startTxRing(0);
    host.kernel.run(100'000);
    EXPECT_EQ(0u, chip.read(0x4200)) << "nothing is raised while the host has its registers off";
    host.kernel.run(10'000);
    EXPECT_EQ(0x08u, event());
    host.setUpRings();
    chip.write(0x41F8, 2);
    EXPECT_EQ(0x10u, event());
    chip.write(0x41F8, 8);
    EXPECT_EQ(0x20u, event());
    host.queueTxFrame(0, makeTestFrame(60), 1);
    host.startTxRing(0);
    host.kernel.run(1'000);
    EXPECT_EQ(1u, chip.data->sent.size());
    EXPECT_EQ(1u, host.takeReceivedBuffers().size());
    EXPECT_FALSE(chip.recovery->running());
}
