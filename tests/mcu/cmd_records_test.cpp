#include "tests/fixtures/one_card.h"

#include "ql_wifi/mcu/cmd_bss_info.h"
#include "ql_wifi/mcu/cmd_sta_rec.h"
#include "ql_wifi/mcu/fw_ids.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

// Returns the record's header, then a line for each of its elements: "tag/length content".
std::string describeRecord(chip::View payload)
{
    std::string list;
    const auto add = [&list](chip::View bytes) {
        char two[4];
        for (u8 byte : bytes) {
            snprintf(two, sizeof two, "%02x", byte);
            list += two;
        }
    };
    add(payload.from(0, 8));
    for (chip::View rest = payload.from(8); !rest.empty(); rest = rest.from(rest.half(2))) {
        list += "\n" + std::to_string(rest.half(0)) + "/" + std::to_string(rest.half(2)) + " ";
        add(rest.from(4, rest.half(2) - 4u));
    }
    return list;
}

// A card whose main BSS is up. The firmware has no commands left to handle.
struct FirmwareRecords : testing::Test {
    FirmwareRecords()
    {
        card.open("vn0");
        card.kernel.run(1000);
        firmware.watcher = [this](const chip::Command &command) {
            if (command.ext == EXT_CMD_ID_STAREC_UPDATE)
                replyToNextRecord(command);
        };
    }
    ~FirmwareRecords() override { EXPECT_EQ(std::vector<std::string>{}, firmware.refusals); }

    // Logs a station record in `sent`. The next letter in `answers` chooses the reply: A accepts, R refuses, M sends no
    // reply, S sends a reply that is too short.
    void replyToNextRecord(const chip::Command &command)
    {
        sent += command.half(2) == 1 ? "basic " : "full ";
        if (answers.empty())
            return;
        if (answers[0] == 'R')
            firmware.setReplyQuirk(command.ext, {.times = 1, .status = 0x11});
        if (answers[0] == 'M')
            firmware.setReplyQuirk(command.ext, {.times = 1, .mute = true});
        if (answers[0] == 'S')
            firmware.setReplyQuirk(command.ext, {.times = 1, .length = 8});
        answers.erase(0, 1);
    }
    std::string last(u8 ext) { return describeRecord(firmware.last[chip::Firmware::id(CMD_ID_EXT_CMD, ext)]); }

    // Declared before the card, because the firmware's watcher uses them until the card is closed.
    std::string answers, sent;
    OneCard card;
    chip::Firmware &firmware = *card.qchip.firmware;
    VSMP_ADAPTER *pAd = card.pAd;
    WDEV &wdev = pAd->ApCfg.MBSSID[0].wdev;
};

} // namespace

TEST_F(FirmwareRecords, StationRecordHoldsTheStationsCapabilities)
{
    MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[5];
    entry = {.EntryType = ENTRY_TYPE_STA_CLIENT, .wdev = &wdev, .Addr = {2, 0, 0, 0, 0, 5}, .Aid = 0x123};
    entry.CapFlags = STA_CAP_WMM;
    entry.HtCapInfo = 0x01EF;
    entry.VhtCapInfo = 0x338001B2;
    entry.VhtRxMcsMap = 0xFFFA;
    entry.VhtTxMcsMap = 0xFFF5;
    entry.AmsduEnable = 1;
    entry.ApsdDelivery[3] = entry.ApsdDelivery[2] = entry.ApsdTrigger[0] = 1;
    entry.MaxSPLength = 4;
    pAd->TxAggAdjsut = 0; // otherwise the driver switches A-MSDUs off for a station with fewer than four streams
    STA_REC_CFG cfg{.WlanIdx = 5,
                    .ConnectionState = STA_REC_STATE_CONNECT,
                    .ConnectionType = CONN_TYPE_INFRA_STA,
                    .EnableFeature = STA_REC_BASIC | STA_REC_AMSDU | STA_REC_BA | STA_REC_MODE_FLAGS | STA_REC_HT_INFO |
                                     STA_REC_VHT_INFO | STA_REC_AP_PS,
                    .IsNewSta = TRUE,
                    .pWdev = &wdev,
                    .pEntry = &entry};
    EXPECT_EQ(0, CmdExtStaRecUpdate(pAd, cfg));
    EXPECT_EQ("0005060001000000\n"
              "0/20 01000100010123010200000000050300\n"
              "5/8 00010000\n"
              "8/8 01000000\n"
              "9/8 ef010000\n"
              "10/12 b2018033fafff5ff\n"
              "11/12 0c01040000000000",
              last(EXT_CMD_ID_STAREC_UPDATE));

    // The entry is now the root access point of a client link. TxAggAdjsut limits aggregation for this access point to
    // 3 frames, and switches A-MSDUs off.
    WDEV link{.wdev_type = WDEV_TYPE_APCLI};
    entry.wdev = &link;
    entry.EntryType = ENTRY_TYPE_APCLI_ROOT;
    entry.LinkModeFlags[0] = entry.LinkModeFlags[3] = 1;
    pAd->TxAggAdjsut = 1;
    cfg.EnableFeature = STA_REC_AMSDU | STA_REC_MODE_FLAGS;
    EXPECT_EQ(0, CmdExtStaRecUpdate(pAd, cfg));
    EXPECT_EQ("0005020001000000\n5/8 03000000\n8/8 99000000", last(EXT_CMD_ID_STAREC_UPDATE));
    entry = {};

    // A record for group frames has no station entry. The elements that need one are left out, and not counted in the
    // header.
    cfg = {
        .WlanIdx = 126, .MuarIdx = 14, .ConnectionType = CONN_TYPE_INFRA_BMC, .EnableFeature = 0xFFF, .pWdev = &wdev};
    EXPECT_EQ(0, CmdExtStaRecUpdate(pAd, cfg));
    const std::string group = last(EXT_CMD_ID_STAREC_UPDATE);
    EXPECT_TRUE(group.starts_with("007e0300010e0000\n0/20 2000010000000000ffffffffffff0100\n2/44 ")) << group;
    EXPECT_TRUE(group.ends_with("\n8/8 01000000")) << group;
}

// After a refusal, the driver disconnects the station and sends the station's record again. It must not do so if the
// reply is missing or too short: the firmware may have accepted the station.
TEST_F(FirmwareRecords, StationRecordIsRetriedOnlyAfterARefusal)
{
    const struct {
        const char *answers, *sent;
        int status;
        u64 allocation = 0; // number of the allocation that fails; a command needs two allocations, its reply three
    } cases[] = {
        {"A", "full ", 0},
        {"RAA", "full basic full ", 0},
        {"RRRR", "full basic basic basic ", 0x11},
        {"RARARAR", "full basic full basic full basic full ", 0x11},
        {"M", "full ", 1},
        {"S", "full ", 1},
        {"RM", "full basic ", 1},
        {"", "", STATUS_NO_RESOURCE, 1},
        {"RAA", "full basic full ", 0, 6},
        {"RA", "full basic ", STATUS_NO_RESOURCE, 11},
    };
    const STA_REC_CFG cfg{.WlanIdx = 5,
                          .ConnectionState = STA_REC_STATE_CONNECT,
                          .EnableFeature = STA_REC_BASIC | STA_REC_MODE_FLAGS,
                          .pWdev = &wdev};
    for (const auto &c : cases) {
        answers = c.answers;
        sent.clear();
        card.kernel.faults = {};
        card.kernel.faults.allocation = c.allocation;
        EXPECT_EQ(c.status, CmdExtStaRecUpdate(pAd, cfg)) << c.answers;
        EXPECT_EQ(c.sent, sent) << c.answers;
    }
}

TEST_F(FirmwareRecords, StationEntryIsFreedOnlyByAnAcceptedDisconnect)
{
    MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[5];
    const struct {
        u32 type;
        u8 state;
        char answer;
        u32 in_use;
    } cases[] = {
        {ENTRY_TYPE_FREE, STA_REC_STATE_DISCONNECT, 'A', 0},
        {ENTRY_TYPE_FREE, STA_REC_STATE_CONNECT, 'A', 1},
        {ENTRY_TYPE_FREE, STA_REC_STATE_DISCONNECT, 'M', 1},
        {ENTRY_TYPE_STA_CLIENT, STA_REC_STATE_DISCONNECT, 'A', 1},
    };
    for (const auto &c : cases) {
        entry = {.EntryType = c.type, .InUse = 1};
        answers = c.answer;
        ignore_failure(
            CmdExtStaRecUpdate(pAd, {.WlanIdx = 5, .ConnectionState = c.state, .EnableFeature = STA_REC_BASIC}));
        EXPECT_EQ(c.in_use, entry.InUse) << c.type << ' ' << int(c.state) << c.answer;
    }
    entry = {};
}

TEST_F(FirmwareRecords, BlockAckRecordHoldsItsDirection)
{
    STA_REC_BA_CFG cfg{.WlanIdx = 5,
                       .Tid = 2,
                       .BaDirection = BA_SESSION_ORIGINATOR,
                       .BaEnable = 4,
                       .AmsduCap = 1,
                       .BaStartSeq = 0x123,
                       .BaWinSize = 64};
    EXPECT_EQ(0, CmdExtStaRecBaUpdate(pAd, cfg));
    EXPECT_EQ("0005010001000000\n6/12 0201010423014000", last(EXT_CMD_ID_STAREC_UPDATE));
    cfg.BaDirection = BA_SESSION_RECIPIENT;
    EXPECT_EQ(0, CmdExtStaRecBaUpdate(pAd, cfg));
    EXPECT_EQ("0005010001000000\n6/12 0202000423014000", last(EXT_CMD_ID_STAREC_UPDATE));
    sent.clear();
    cfg.BaDirection = 3;
    EXPECT_EQ(0, CmdExtStaRecBaUpdate(pAd, cfg));
    EXPECT_EQ("", sent);
}

TEST_F(FirmwareRecords, BssRecordHoldsTheRequestedElements)
{
    pAd->CommonCfg.BeaconPeriod = 100;
    pAd->ApCfg.DtimPeriod = 3;
    BSS_INFO_ARGUMENT bss = wdev.bss_info_argument;
    const u8 addr[] = {2, 0, 0, 0, 0, 0x12};
    std::copy_n(addr, ADDR_LEN, bss.Bssid);
    bss.BcTransmit = {.MODE = MODE_OFDM};
    bss.McTransmit = {.MCS = 7, .BW = BW_40, .MODE = MODE_HTMIX};
    pAd->OpStatusFlags |= OP_STATUS_SHORT_PREAMBLE;

    bss.BssInfoFeature = 0x307;
    EXPECT_EQ(0, CmdExtBssInfoUpdate(pAd, bss));
    EXPECT_EQ("0000050001000000\n"
              "0/16 000000000200010000000000\n"
              "1/28 000001000100640002000000001200037f00000000000000\n"
              "2/8 24242400\n" // the board's profile selects channel 36
              "8/16 002087400100000000000000\n"
              "9/16 640001030000000000000000",
              last(EXT_CMD_ID_BSSINFO_UPDATE));

    // BSS 3 uses own-MAC index 0x12, which no interface has. So its record lacks the element for the channel.
    EXPECT_EQ(0, CmdExtDevInfoUpdate(pAd, 0x12, addr, 1, TRUE, DEVINFO_ACTIVE_FEATURE));
    EXPECT_EQ("1200010001000000\n0/12 0101020000000012", last(EXT_CMD_ID_DEVINFO_UPDATE));
    bss.BssIndex = 3;
    bss.OwnMacIdx = 0x12;
    bss.BssInfoFeature = 0x187 | BSS_INFO_PM | BSS_INFO_LQ_RM;
    EXPECT_EQ(0, CmdExtBssInfoUpdate(pAd, bss));
    std::string told = last(EXT_CMD_ID_BSSINFO_UPDATE);
    EXPECT_EQ("0300040001000000\n0/16 001200000200010000000000\n", told.substr(0, 47));
    EXPECT_NE(std::string::npos, told.find("\n7/16 282000000000000000000000\n8/16 "));

    bss.State = BSS_INFO_STATE_INACTIVE;
    bss.BssInfoFeature = BSS_INFO_BASIC | BSS_INFO_BROADCAST_INFO | BSS_INFO_SYNC_MODE;
    EXPECT_EQ(0, CmdExtBssInfoUpdate(pAd, bss));
    told = last(EXT_CMD_ID_BSSINFO_UPDATE);
    EXPECT_NE(std::string::npos, told.find("\n1/28 000001000000"));
    EXPECT_NE(std::string::npos, told.find("\n8/16 000000000000000000000000\n9/16 000000000000000000000000"));
    EXPECT_EQ(0, CmdExtDevInfoUpdate(pAd, 0x12, addr, 1, FALSE, DEVINFO_ACTIVE_FEATURE));
    EXPECT_EQ(0, CmdExtDevInfoUpdate(pAd, 0x12, addr, 1, TRUE, 0));
    EXPECT_EQ("1200000001000000", last(EXT_CMD_ID_DEVINFO_UPDATE));
}

// BSS_INFO_STATE_ACTIVE_ACKED tells the receive path that the firmware knows the BSS. So the driver may set this state
// only when the firmware has accepted the record of the BSS.
TEST_F(FirmwareRecords, BssStateChangesOnlyIfItsRecordIsAccepted)
{
    BSS_INFO_ARGUMENT &bss = wdev.bss_info_argument;
    const struct {
        const char *what;
        u32 dest, before;
        chip::ReplyQuirk firmware;
        int status;
        u32 after;
    } cases[] = {
        {"up", 0, BSS_INFO_STATE_ACTIVE, {}, 0, BSS_INFO_STATE_ACTIVE_ACKED},
        {"up again", 0, BSS_INFO_STATE_ACTIVE_ACKED, {}, 0, BSS_INFO_STATE_ACTIVE_ACKED},
        {"refused", 0, BSS_INFO_STATE_ACTIVE, {.times = 1, .status = 1}, 1, BSS_INFO_STATE_ACTIVE},
        {"unanswered", 0, BSS_INFO_STATE_ACTIVE, {.times = 1, .mute = true}, 1, BSS_INFO_STATE_ACTIVE},
        {"to the other processor", 2, BSS_INFO_STATE_ACTIVE, {}, 0, BSS_INFO_STATE_ACTIVE},
        {"down", 0, BSS_INFO_STATE_INACTIVE, {}, 0, BSS_INFO_STATE_NONE},
    };
    bss.BssInfoFeature = BSS_INFO_OWN_MAC | BSS_INFO_BASIC;
    for (const auto &c : cases) {
        bss.BssInfoDest = c.dest;
        bss.State = c.before;
        if (c.firmware.times == 1)
            firmware.setReplyQuirk(EXT_CMD_ID_BSSINFO_UPDATE, c.firmware);
        EXPECT_EQ(c.status, CmdExtBssInfoUpdate(pAd, bss)) << c.what;
        EXPECT_EQ(c.after, bss.State) << c.what;
    }

    bss.State = BSS_INFO_STATE_ACTIVE;
    bss.BssInfoDest = 0;
    EXPECT_EQ(0, CmdSetSyncModeByBssInfoUpdate(pAd, bss));
    EXPECT_TRUE(firmware.asked.bsses[0].synchronised);
    EXPECT_EQ(BSS_INFO_STATE_ACTIVE_ACKED, bss.State);
}
