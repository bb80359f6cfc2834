#include "tests/fixtures/fw_board.h"

#include "ql_wifi/mcu/cmd_register.h"
#include "ql_wifi/mcu/fw_channel.h"
#include "ql_wifi/mcu/fw_event.h"
#include "ql_wifi/mcu/fw_hif.h"
#include "ql_wifi/os/linux/log.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

constexpr u8 TEMPERATURE = EXT_CMD_ID_GET_THERMAL_SENSOR;
constexpr u32 DEGREES = 40;

struct FwCommandChannel : testing::Test {
    FwCommandChannel()
    {
        board.startFirmware();
        firmware.watcher = [this](const chip::Command &command) { numbers.push_back(command.seq); };
    }
    ~FwCommandChannel() override { EXPECT_EQ(std::vector<std::string>{}, firmware.refusals); }

    // Returns how long the action takes, in ms. The driver waits in whole ticks of 10 ms.
    u64 measureMilliseconds(const std::function<void()> &action)
    {
        const u64 start = kern::now_us();
        action();
        return (kern::now_us() - start) / 1000;
    }

    FwBoard board;
    chip::Firmware &firmware = board.firmware;
    VSMP_ADAPTER *pAd = board.pAd;
    std::vector<u32> numbers; // sequence numbers of the received commands, in the order of arrival
};

constexpr FwOp kSlotTime{.ext = EXT_CMD_ID_SLOT_TIME_SET, .flags = 0x08, .expect = 8, .rsp = EventExtCmdResult};
int setSlotTime(VSMP_ADAPTER *pAd) // sends a command without waiting for its reply
{
    const u8 payload[12] = {9, 16, 2, 0, 104, 1};
    return send_cmd(pAd, __func__, kSlotTime, payload);
}

} // namespace

// If the driver accepted a reply that is too short, it would read beyond the reply's end. If it refused a valid reply,
// the caller would get no value.
TEST(FwReplies, ReplyIsMatchedByEventIdLengthAndFlags)
{
    constexpr u8 ext = EVENT_ID_EXT_EVENT, other = 0xC2, longer = CMD_FLAG_RSP_LEN_GE;
    struct Case {
        u8 eid, flags;
        u16 expect;
        u32 length;
        bool taken;
    };
    for (const Case &c : std::initializer_list<Case>{
             {ext, 0, 8, 8, true},
             {ext, 0, 8, 12, false},
             {ext, longer, 8, 12, true},
             {ext, longer, 8, 7, false},
             {ext, 0, 0, 0, false},
             {ext, longer, 0, 8, false},
             {ext, 0, FW_ANY_LENGTH, 3, true},
             {other, 0, 8, 8, false},
             {other, longer, 8, 8, true},
             {other, longer, 8, 9, true},
             {other, longer, 8, 7, false},
             {other, 0, 0, 8, false},
             {other, 0, FW_ANY_LENGTH, 8, true},
         })
        EXPECT_EQ(c.taken, is_expected_reply_len(c.eid, c.length, {.ctrl_flags = c.flags, .expect_size = c.expect}))
            << int(c.eid) << " flags " << int(c.flags) << " expected " << c.expect << " came " << c.length;
}

// If a query without a valid reply returned success, its caller would use an undefined value.
TEST_F(FwCommandChannel, QueryWithoutValidReplyFails)
{
    struct Case {
        const char *name;
        chip::ReplyQuirk manner;
        int status;
        u32 value;
        u64 from_ms, to_ms;
    };
    for (const Case &c : std::initializer_list<Case>{
             {"answered", {}, 0, DEGREES, 0, 1},
             {"mute", {.mute = true}, 1, FwBoard::NOTHING, 2990, 3000},
             {"late", {.late_us = 3'100'000}, 1, FwBoard::NOTHING, 2990, 3000},
             {"short", {.length = 4}, 1, FwBoard::NOTHING, 0, 1},
             {"long", {.length = 12}, 1, FwBoard::NOTHING, 0, 1},
         }) {
        firmware.setReplyQuirk(TEMPERATURE, c.manner);
        FwBoard::Read read;
        const u64 took = measureMilliseconds([&] { read = board.read(); });
        EXPECT_EQ(c.status, read.status) << c.name;
        EXPECT_EQ(c.value, read.value) << c.name;
        EXPECT_TRUE(took >= c.from_ms && took <= c.to_ms) << c.name << " " << took;
    }
    firmware.setReplyQuirk(TEMPERATURE, {});
    board.kernel.run(200'000); // the late reply arrives now, when no command waits for this reply
    EXPECT_EQ(DEGREES, board.read().value);
}

// The reply may arrive before the sending thread begins to wait.
TEST_F(FwCommandChannel, ReplyBeforeTheWaitIsNotLost)
{
    pAd->chipOps.KickOutCmdMsg = [](VSMP_ADAPTER *pAd, CMD_MSG *msg) {
        const Status status = DuvozQLPciKickOutCmdMsg(pAd, msg);
        kern::udelay(500);
        return status;
    };
    EXPECT_EQ(0, board.read().status);
}

// Two threads wait for replies at the same time, and a bottom half sends a command meanwhile.
TEST_F(FwCommandChannel, EachSenderGetsItsOwnReply)
{
    FwBoard::Read slow, quick;
    firmware.setReplyQuirk(TEMPERATURE, {.times = 1, .late_us = 50'000});
    board.readTemperatureInThread(slow);
    board.kernel.run(1000);
    firmware.temperature = 70;

    static int from_bottom_half;
    kern::Tasklet tasklet{};
    kern::tasklet_init(
        tasklet, [](uptr adapter) { from_bottom_half = setSlotTime(reinterpret_cast<VSMP_ADAPTER *>(adapter)); },
        uptr(pAd));
    from_bottom_half = -1;
    kern::tasklet_schedule(tasklet);
    board.readTemperatureInThread(quick);
    board.kernel.run(1000);
    EXPECT_EQ(0, from_bottom_half);
    EXPECT_EQ(0, quick.status);
    EXPECT_EQ(70u, quick.value);
    EXPECT_EQ(-1, slow.status);

    board.kernel.run(100'000);
    EXPECT_EQ(0, slow.status);
    EXPECT_EQ(DEGREES, slow.value);
    EXPECT_EQ((std::vector<u32>{10, 0, 11}), numbers);
    kern::tasklet_kill(tasklet);
}

// After the value, the firmware may also confirm the command. The confirmation must not replace the value.
TEST_F(FwCommandChannel, ReadReturnsTheFirstReply)
{
    const auto receive = [&](u8 eid, u8 ext_eid, std::vector<u8> payload) {
        std::vector<u8> bytes{0, 0, 0, 0, eid, pAd->ctl.seq, 0, 0};
        if (eid == EVENT_ID_EXT_EVENT)
            bytes.insert(bytes.end(), {ext_eid, 0, 0, 0});
        bytes.insert(bytes.end(), payload.begin(), payload.end());
        bytes[0] = u8(bytes.size());
        NDIS_PACKET *pkt = kern::packet_alloc(u32(bytes.size()));
        std::ranges::copy(bytes, kern::packet_put(pkt, u32(bytes.size())));
        DuvozQLRxEventHandler(pAd, pkt->data, pkt);
        kern::packet_free(pkt);
    };
    const struct {
        const char *what;
        u8 eid, ext_eid;
        std::vector<u8> payload;
        int status;             // status that the read returns
        bool confirmed = false; // true: a short command result follows the value
    } cases[] = {
        {"a refusal", EVENT_ID_EXT_EVENT, 0, {TEMPERATURE, 0, 0, 0, 1, 0, 0, 0}, 1},
        {"a short refusal", EVENT_ID_CMD_RESULT, 0, {1, CMD_ID_EXT_CMD}, 1},
        {"the value", EVENT_ID_EXT_EVENT, TEMPERATURE, {40, 0, 0, 0, 0, 0, 0, 0}, 0},
        {"the value, then a result", EVENT_ID_EXT_EVENT, TEMPERATURE, {40, 0, 0, 0, 0, 0, 0, 0}, 0, true},
    };
    for (const auto &c : cases) {
        firmware.setReplyQuirk(TEMPERATURE, {.times = 1, .mute = true});
        FwBoard::Read read;
        board.readTemperatureInThread(read);
        board.kernel.run(1000);
        receive(c.eid, c.ext_eid, c.payload);
        if (c.confirmed)
            receive(EVENT_ID_CMD_RESULT, 0, {0, CMD_ID_EXT_CMD});
        board.kernel.run(1000);
        EXPECT_EQ(c.status, read.status) << c.what;
        board.kernel.run(3'000'000);
    }
}

// Depending on its version, the firmware sends the value of an RF register in events with different numbers. The second
// word of such an event is the register's offset, and must not be read as a status.
TEST_F(FwCommandChannel, ReadAcceptsAReplyWithAnyEventId)
{
    for (const u8 number : {u8(0), u8(EXT_CMD_ID_RF_REG_ACCESS), u8(EXT_CMD_ID_GET_TX_POWER)}) {
        firmware.setReplyQuirk(EXT_CMD_ID_RF_REG_ACCESS, {.event = number});
        firmware.asked.rf_registers[{1, 0x40}] = 70u + number;
        u32 value = 0;
        EXPECT_EQ(0, QlCmdRFRegAccessRead(pAd, 1, 0x40, &value)) << int(number);
        EXPECT_EQ(70u + number, value);
    }
}

// Fifteen sequence numbers exist for commands that wait for a reply. The sixteenth command must fail at once: it must
// neither hang nor use a number twice.
TEST_F(FwCommandChannel, SixteenthWaitingCommandIsRefused)
{
    firmware.setReplyQuirk(TEMPERATURE, {.mute = true});
    std::array<FwBoard::Read, 15> reads;
    for (FwBoard::Read &read : reads)
        board.readTemperatureInThread(read);
    board.kernel.run(10'000);
    std::ranges::sort(numbers);
    EXPECT_EQ((std::vector<u32>{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}), numbers);

    EXPECT_EQ(0u, measureMilliseconds([&] { EXPECT_EQ(1, board.read().status); }));
    EXPECT_EQ(0, setSlotTime(pAd)); // a command that waits for no reply needs no sequence number of its own

    board.kernel.run(4'000'000);
    for (const FwBoard::Read &read : reads)
        EXPECT_EQ(1, read.status);
    firmware.setReplyQuirk(TEMPERATURE, {});
    EXPECT_EQ(0, board.read().status);
}

TEST_F(FwCommandChannel, WaitingCommandsFailOnShutdown)
{
    firmware.setReplyQuirk(TEMPERATURE, {.mute = true});
    FwBoard::Read read;
    board.readTemperatureInThread(read);
    board.kernel.run(1000);
    MCUSysExit(pAd);
    board.kernel.run(1000);
    EXPECT_EQ(1, read.status);
    EXPECT_EQ(1, board.read().status);
}

// A command that can't be sent is freed at once, together with its packet.
TEST_F(FwCommandChannel, UnsendableCommandIsRefusedAndFreed)
{
    const auto refused = [&](const char *why) {
        board.kernel.log.clear();
        board.read(); // also frees the message of the previous command
        const kern::Ledger before = board.kernel.ledger();
        EXPECT_EQ(1, board.read().status) << why;
        EXPECT_EQ(before, board.kernel.ledger()) << why;
        EXPECT_EQ(*why != 0, board.kernel.logged(why)) << why;
    };
    const u32 flags = pAd->Flags;
    pAd->Flags = flags & ~fVSMP_ADAPTER_MCU_SEND_IN_BAND_CMD;
    refused("due to diablefVSMP_ADAPTER_MCU_SEND_IN_BAND_CMD");
    pAd->Flags = flags | fVSMP_ADAPTER_NIC_NOT_EXIST;
    refused("due to fVSMP_ADAPTER_NIC_NOT_EXIST");
    pAd->Flags = flags | fVSMP_ADAPTER_SUSPEND;
    refused("due to fVSMP_ADAPTER_SUSPEND");
    pAd->Flags = flags;
    kern::local_bh_disable();
    refused("is called from invalid context");
    kern::local_bh_enable();
    pAd->SerCurStat = 1;
    refused("");
    pAd->SerCurStat = SER_STAT_IDLE;
    EXPECT_EQ(0, board.read().status);

    std::vector<u8> long_payload(16320);
    EXPECT_EQ(3, send_cmd(pAd, "long", kSlotTime, long_payload));
}

TEST_F(FwCommandChannel, ReadWithoutMemoryFails)
{
    board.kernel.faults.mapping = 1;
    EXPECT_EQ(1, board.read().status);

    // The first two allocations are for the message and its packet. The next three are for a new receive buffer and for
    // a copy of the reply. If one of these fails, the reply is lost.
    std::vector<int> statuses;
    for (u64 nth = 1; nth <= 6; nth++) {
        board.kernel.faults.allocation = nth;
        statuses.push_back(board.read(100).status);
        board.kernel.faults.allocation = 0;
    }
    EXPECT_EQ((std::vector{3, 3, 1, 1, 1, 0}), statuses);
}

// A command returns 1 after a timeout, but the firmware may also refuse a command with status 1. Only a refused station
// record is sent again, so `unanswered` tells the two cases apart.
TEST_F(FwCommandChannel, FirmwareStatusIsDistinguishedFromATimeout)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_STAREC_UPDATE,
                      .flags = 0x27,
                      .expect = 16,
                      .rsp = EventExtCmdResult,
                      .refusal = Refusal::Fails};
    u8 unanswered;
    const auto update = [&] {
        CMD_MSG *msg = alloc_cmd(pAd, op, 8);
        append_to_cmd(msg, le64(1ull << 32)); // a record without elements
        msg->attr.unanswered = &(unanswered = 0);
        return send_built_cmd(pAd, "update", op, msg);
    };
    EXPECT_EQ(0, update());
    firmware.setReplyQuirk(EXT_CMD_ID_STAREC_UPDATE, {.status = 7});
    EXPECT_EQ(7, update());
    EXPECT_EQ(0, unanswered);
    firmware.setReplyQuirk(EXT_CMD_ID_STAREC_UPDATE, {.mute = true});
    EXPECT_EQ(1, update());
    EXPECT_EQ(1, unanswered);
    pAd->SerCurStat = 1;
    EXPECT_EQ(1, update());
    EXPECT_EQ(0, unanswered);
}

// The firmware runs on another processor, so the driver must not trust the length field of an event.
TEST_F(FwCommandChannel, EventWithAnInvalidLengthIsIgnored)
{
    const auto receive = [&](std::vector<u8> bytes) {
        NDIS_PACKET *pkt = kern::packet_alloc(u32(bytes.size()));
        std::ranges::copy(bytes, kern::packet_put(pkt, u32(bytes.size())));
        board.kernel.log.clear();
        DuvozQLRxEventHandler(pAd, pkt->data, pkt);
        kern::packet_free(pkt);
        return std::string(board.kernel.log.empty() ? "" : board.kernel.log.back().text);
    };
    const std::string wrong = "DuvozQLRxProcessEvent: an event's length does not fit its buffer";
    EXPECT_EQ(wrong, receive({12, 0, 0, 0}));                               // the buffer is shorter than a header
    EXPECT_EQ(wrong, receive({13, 0, 0, 0, 0xED, 0, 0, 0, 0x7F, 0, 0, 0})); // the length field exceeds the buffer
    // The length field is smaller than the header.
    EXPECT_EQ(wrong, receive({8, 0, 0, 0, 0xED, 0, 0, 0, 0x7F, 0, 0, 0}));
    // Only extended events have a header of 12 bytes. This event has a header of 8 bytes.
    EXPECT_EQ("UnsolicitedEventHandler: Unknown Event(2)", receive({8, 0, 0, 0, 2, 0, 0, 0}));
    EXPECT_EQ("EventExtEventHandler: Unknown Ext Event(7f)", receive({12, 0, 0, 0, 0xED, 0, 0, 0, 0x7F, 0, 0, 0}));
    EXPECT_EQ("", receive({12, 0, 0, 0, 0xED, 5, 0, 0, 0x7F, 0, 0, 0})); // a reply for which no command waits
}
