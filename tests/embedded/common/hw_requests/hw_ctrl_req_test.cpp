#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"

#include "ql_wifi/embedded/common/hw_requests/request_thread.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/mcu/cmd_mac.h"
#include "ql_wifi/mcu/fw_ids.h"
#include "ql_wifi/os/linux/packet.h"
#include "tests/fixtures/bare_adapter.h"
#include "tests/fixtures/one_card.h"

#include "platform/chip/firmware.h"
#include "platform/chip/mac_tables.h"

#include <gtest/gtest.h>

static std::string chip_calls; // calls of chip operations, as text
template <class... Args>
static void logChipCall(const char *text, Args... args)
{
    char line[64];
    snprintf(line, sizeof line, text, args...);
    chip_calls += line;
}

// Two interfaces on the first band, which share a WMM set, and one interface on the second band.
struct HwCtrlReq : testing::Test {
    HwCtrlReq()
    {
        pAd->Flags = fVSMP_ADAPTER_START_UP;
        pAd->chipCap.hif_type = HIF_QL;
        pAd->chipCap.wmm_set_num = WMM_SET_NUM;
        pAd->CommonCfg.dbdc_mode = 1;
        cfg = {.pWmmSet = sets, .BandNum = 2, .pAd = pAd};
        pAd->pHdevCfg = &cfg;
        for (u8 i = 0; i < 4; i++)
            sets[i] = {.bValid = 1, .WmmSet = i};
        for (u8 i = 0; i < 2; i++)
            cfg.Hdev[i] = {.HdevIdx = i, .pHdevCfg = &cfg};
        for (u8 slot = 0; slot < 3; slot++) { // the interface in slot 2 is on the second band
            WDEV &wdev = pAd->ApCfg.MBSSID[slot].wdev;
            objects[slot] = {.ObjIdx = slot, .WmmIdx = u8(slot == 2), .bWmmAcquired = 1, .pHdev = &cfg.Hdev[slot == 2]};
            wdev.wdev_idx = s8(slot);
            wdev.if_up_down_state = 1;
            wdev.wdev_type = WDEV_TYPE_AP;
            wdev.pHObj = &objects[slot];
            wdev.bss_info_argument.BssIndex = u8(slot == 2);
            pAd->wdev_list[slot] = &wdev;
        }
        ignore_failure(HwCtrlInit(pAd));
        chip_calls.clear();
    }
    ~HwCtrlReq() override { HwCtrlExit(pAd); }
    std::string runAndTakeChipCalls()
    {
        board.kernel.run(1000);
        return std::exchange(chip_calls, {});
    }
    WDEV *wdev(u32 slot) { return pAd->wdev_list[slot]; }

    EDCA_SET sets[WMM_SET_NUM]{};
    HDEV_CFG cfg{};
    HDEV_OBJ objects[3]{};
    BareAdapter board;
    VSMP_ADAPTER *pAd = board.pAd;
};

TEST_F(HwCtrlReq, HighestPriorityRequestOfAWmmSetDecidesTheTxBurst)
{
    pAd->archOps.archSetWmmParam = [](VSMP_ADAPTER *, u8 set, u32 ac, u32, u32 txop) {
        logChipCall("set %u ac %u txop %x ", set, ac, txop);
        return STATUS_OK;
    };
    const struct {
        u32 slot;
        u8 priority;
        u16 txop;
        u8 enable;
        const char *chip_calls;
    } requests[] = {
        {0, 2, 0x60, TRUE, "set 0 ac 1 txop 60 "}, {1, 4, 0x80, TRUE, "set 0 ac 1 txop 80 "},
        {2, 8, 0x20, TRUE, "set 1 ac 1 txop 20 "}, // the second band has a WMM set of its own
        {1, 4, 0, FALSE, "set 0 ac 1 txop 60 "},   {1, 2, 0x90, TRUE, "set 0 ac 1 txop 90 "},
        {1, 2, 0, FALSE, "set 0 ac 1 txop 60 "}, // slot 1 has withdrawn both requests: that of slot 0 counts
        {0, 2, 0, FALSE, "set 0 ac 1 txop 0 "},
    };
    for (const auto &r : requests) {
        HW_SET_TX_BURST(pAd, wdev(r.slot), 2, r.priority, r.txop, r.enable);
        EXPECT_EQ(r.chip_calls, runAndTakeChipCalls());
    }
}

TEST_F(HwCtrlReq, ProtectionModesOfABandsInterfacesAreCombined)
{
    pAd->archOps.archUpdateProtect = [](VSMP_ADAPTER *, const PROTECT_CFG *p) {
        logChipCall("%u:%u%u%u%u%u%u%u/%u ", p->band, p->long_nav, p->mm, p->gf, p->rifs, p->bw40, p->bw80, p->bw160,
                    p->erp);
        return STATUS_OK;
    };
    const struct {
        u32 modes[3];
        u8 dual_band;
        const char *chip_calls;
    } cases[] = {
        {{PROTECT_ERP, PROTECT_HT20, PROTECT_GF}, 1, "0:0000100/31 1:0010010/0 "},
        {{0, PROTECT_RIFS, PROTECT_NON_MEMBER}, 1, "0:1001000/0 1:0110110/0 "},
        {{0, PROTECT_RIFS, PROTECT_NON_MEMBER}, 0, "0:1111100/0 "},
        {{PROTECT_ERP, PROTECT_FORCE_RTS, 0}, 1, ""},
    };
    for (const auto &c : cases) {
        for (u32 slot = 0; slot < 3; slot++)
            wdev(slot)->asked.ProtectModes = c.modes[slot];
        pAd->CommonCfg.dbdc_mode = c.dual_band;
        HwCtrlSetFlag(pAd, HWCTRL_FLAG_UPDATE_PROTECT);
        EXPECT_EQ(c.chip_calls, runAndTakeChipCalls());
    }
}

// The station table has the WCIDs 0 to 127. In addition, the driver accepts requests to add WCID 128, for group frames,
// and to delete WCID 255, which clears the whole table. Requests with other WCIDs must not reach the chip.
TEST_F(HwCtrlReq, InvalidWcidsDoNotReachTheStationTable)
{
    pAd->archOps.archDelWcidTab = [](VSMP_ADAPTER *, u8 wcid) { return logChipCall("del %u ", wcid), STATUS_OK; };
    pAd->archOps.archUpdateRxWCIDTable = [](VSMP_ADAPTER *, WCID_TABLE_INFO info) {
        logChipCall("add %u ", info.Wcid);
        return STATUS_OK;
    };
    for (const u32 wcid : {127, 128, 254, 255, 256})
        HW_SET_DEL_ASIC_WCID(pAd, wcid);
    EXPECT_EQ("del 127 del 255 ", runAndTakeChipCalls());

    const u8 addr[ADDR_LEN]{};
    pAd->MacTab.Content[3].EntryType = ENTRY_TYPE_STA_CLIENT;
    for (const u32 wcid : {3, 4, 128, 129}) {
        EXPECT_EQ(0, VSMP_STA_ENTRY_ADD(pAd, wcid, addr, 0, 1));
        // for a station in the driver's table, the call waits until the chip has the entry
        EXPECT_EQ(wcid == 3 ? "add 3 " : "", std::exchange(chip_calls, {}));
        EXPECT_EQ(wcid == 4 ? "add 4 " : wcid == 128 ? "add 128 " : "", runAndTakeChipCalls());
    }
}

// A reply of the firmware may be lost, so the driver sends a failed command a second time. The log must show if the
// second attempt fails, too: without an entry in the chip, the station is associated but hardly gets any data.
TEST_F(HwCtrlReq, StationEntryRefusedTwiceIsLogged)
{
    static int refusals;
    pAd->archOps.archUpdateRxWCIDTable = [](VSMP_ADAPTER *, WCID_TABLE_INFO) {
        return refusals-- > 0 ? STATUS_FAIL : STATUS_OK;
    };
    pAd->MacTab.Content[3].EntryType = ENTRY_TYPE_STA_CLIENT;
    for (const int times : {1, 2}) {
        refusals = times;
        EXPECT_EQ(0, VSMP_STA_ENTRY_ADD(pAd, 3, pAd->MacTab.Content[3].Addr, 0, 1));
        EXPECT_EQ(times == 2, board.kernel.logged("the firmware did not take wcid=3"));
    }
}

// RADIO_CTRL_OFF is 2. A handler that only tests for "not 0" would switch the radio on.
TEST_F(HwCtrlReq, RadioOnOffRequestsRunAndOverheatingQueuesRadioOff)
{
    ignore_failure(VSMP_RADIO_ON_OFF_CTRL(pAd, 1, RADIO_CTRL_OFF));
    EXPECT_TRUE(board.kernel.logged("DbdcIdx=1 RadioOff"));
    ignore_failure(VSMP_RADIO_ON_OFF_CTRL(pAd, 1, RADIO_CTRL_ON));
    EXPECT_TRUE(board.kernel.logged("DbdcIdx=1 RadioOn"));

    // The command thread switches off the radio of an overheated chip. The request thread must not do this, because it
    // may have to wait for its own requests.
    VSInitializeCmdQ(&pAd->CmdQ);
    VSMP_SET_THERMAL_RADIO_OFF(pAd);
    runAndTakeChipCalls();
    ASSERT_TRUE(pAd->CmdQ.head);
    EXPECT_EQ(CMDTHREAD_THERMAL_RADIO_OFF, pAd->CmdQ.head->command);
    CMDHandler(pAd);
}

TEST_F(HwCtrlReq, InvalidBeaconTemplateIsRefused)
{
    NDIS_PACKET *packet;
    ASSERT_EQ(0, VSMPAllocateNdisPacket(pAd, &packet, nullptr, 0, nullptr, 636));
    wdev(0)->bcn_buf.BeaconPkt = packet;
    const struct {
        u8 slot;
        u32 len;
        u8 enable, is_tim;
        const char *refusal;
    } cases[] = {
        {0, 512, 1, 0, nullptr},
        {0, 513, 1, 0, "no template of 513 bytes in slot 0"},
        {1, 100, 1, 0, "no template of 100 bytes in slot 1"},
        {1, 100, 0, 0, nullptr}, // stopping a beacon needs no template
        {3, 100, 1, 0, "no interface in slot 3"},
        {40, 100, 1, 0, "no interface in slot 40"},
        {0, 100, 1, 1, "tim_buf is NULL!"},
    };
    for (const auto &c : cases) {
        board.kernel.log.clear();
        HW_SET_BCN_OFFLOAD(pAd, c.slot, c.len, c.enable, c.is_tim, 60, 0);
        runAndTakeChipCalls();
        EXPECT_EQ(c.refusal != nullptr, board.kernel.logged(c.refusal ? c.refusal : "HwCtrlSetBcnOffload()")) << c.len;
    }
    VSMPFreeNdisPacket(pAd, packet);
}

// The repeater accepts no further client while too many are pending. A client that is never removed from the count of
// pending clients would block the repeater for good.
TEST_F(HwCtrlReq, PendingRepeaterClientsAreCountedUntilHandled)
{
    const u8 addr[ADDR_LEN]{};
    const u32 &pending = pAd->ReptInsertPending[0];
    HW_ADD_REPT_ENTRY(pAd, wdev(0), addr);
    EXPECT_EQ(1u, pending);
    runAndTakeChipCalls();
    EXPECT_EQ(0u, pending);
    HW_ADD_REPT_ENTRY(pAd, wdev(0), addr);
    HwCtrlExit(pAd);
    EXPECT_EQ(0u, pending);
    HW_ADD_REPT_ENTRY(pAd, wdev(0), addr);
    EXPECT_EQ(0u, pending);
}

TEST(HwCtrlReqOnBoard, TemperatureAndTxStatisticsReachTheCaller)
{
    OneCard card;
    ASSERT_EQ(0, card.open("vn0"));
    chip::Firmware &firmware = *card.qchip.firmware;
    u32 degrees = 1;
    firmware.temperature = 57;
    EXPECT_EQ(0, VSMP_GET_TEMPERATURE(card.pAd, &degrees));
    EXPECT_EQ(57u, degrees);
    firmware.setReplyQuirk(EXT_CMD_ID_GET_THERMAL_SENSOR, {.times = 1, .late_us = 150'000});
    EXPECT_EQ(1, VSMP_GET_TEMPERATURE(card.pAd, &degrees));
    card.kernel.run(100'000);
    EXPECT_EQ(0u, degrees);

    // The first reading covers an unknown time, so its successes do not count.
    const struct {
        u32 sent, failed, successes;
    } readings[] = {{100, 1, 0}, {8, 2, 6}, {3, 3, 6}, {0, 0, 6}, {5, 0, 11}};
    for (const auto &r : readings) {
        card.qchip.mac->countTxFrames(5, r.sent, r.failed);
        HW_GET_TX_STATISTIC(card.pAd, TX_STATISTIC_COUNTS | TX_STATISTIC_RESERVED, 5);
        card.kernel.run(1000);
        EXPECT_EQ(r.successes, card.pAd->StaTxCount[5].SuccessCnt) << r.sent;
    }
}
