// Tests the firmware's records of own-MAC addresses, BSSs and stations, on a board where interfaces open and close.
#include "tests/fixtures/one_card.h"
#include "tests/fixtures/radio.h"

#include "ql_wifi/embedded/ap/client/ap_apcli_inf.h"
#include "ql_wifi/embedded/common/interfaces/wdev.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/mcu/cmd_offload.h"
#include "ql_wifi/os/linux/packet.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

namespace {

// Lists active own-MAC addresses and BSSs, connected stations, and commands that the firmware model refused.
std::string describeFirmwareRecords(const chip::Chip &chip)
{
    std::string list;
    char line[64];
    const auto add = [&](const char *text, auto... args) {
        snprintf(line, sizeof line, text, args...);
        list += line;
    };
    const chip::State &state = chip.state;
    for (u32 i = 0; i < state.own_macs.size(); i++)
        if (state.own_macs[i].active)
            add("own-MAC %u on band %u\n", i, state.own_macs[i].band);
    for (u32 i = 0; i < state.bsses.size(); i++)
        if (state.bsses[i].active)
            add("BSS %u of own-MAC %u, group entry %u\n", i, state.bsses[i].own_mac, state.bsses[i].bmc_wlan_idx);
    for (u32 i = 0; i < state.stations.size(); i++)
        if (state.stations[i].connected)
            add("station %u of BSS %u, own-MAC %u\n", i, state.stations[i].bss, state.stations[i].own_mac);
    for (const std::string &why : chip.firmware->refusals)
        list += "refused: " + why + '\n';
    return list;
}

// A card with all interfaces that a card may have. The driver has created the main interface, and the test registers
// the others. All of them are down at first.
struct CardWithAllInterfaces : OneCard, Interfaces {
    CardWithAllInterfaces() : Interfaces(OneCard::pAd)
    {
        open("vn0");
        WDEV *main = wdev(0);
        WifiSysApLinkDown(pAd, main);
        WifiSysClose(pAd, main);
        ApCli_Remove(pAd); // removes the client link that the driver has created
        pAd->ApCfg.BssidNum = MAX_MBSSID_NUM;
        registerInterfaces();
        initRadioResources(TRUE);
    }
    ~CardWithAllInterfaces()
    {
        for (u32 slot = 1; slot < WDEV_NUM_MAX; slot++)
            if (WDEV *made = wdev(slot)) {
                wdev_deinit(pAd, made);
                made->if_dev = nullptr;
            }
        close("vn0");
    }
    VSMP_ADAPTER *pAd = OneCard::pAd;
};

} // namespace

TEST(FirmwareRecordsOnBoard, FirmwareHoldsRecordsOfTheOpenInterfaceOnly)
{
    OneCard board;
    EXPECT_EQ(0, board.open("vn0"));
    board.kernel.run(1000);
    EXPECT_EQ("own-MAC 0 on band 0\n"
              "BSS 0 of own-MAC 0, group entry 127\n"
              "station 127 of BSS 0, own-MAC 14\n",
              describeFirmwareRecords(board.qchip));
    const WDEV &wdev = board.pAd->ApCfg.MBSSID[0].wdev;
    EXPECT_EQ(std::to_array(wdev.if_addr), board.qchip.state.own_macs[0].address);
    EXPECT_NE(chip::Address{}, board.qchip.state.own_macs[0].address);
    EXPECT_EQ(std::to_array(wdev.bssid), board.qchip.state.bsses[0].bssid);
    EXPECT_EQ(BSS_INFO_STATE_ACTIVE_ACKED, wdev.bss_info_argument.State);

    board.close("vn0");
    EXPECT_EQ("", describeFirmwareRecords(board.qchip));
}

// The firmware must refuse no command, even if the thread that programs the chip runs late. When all interfaces are
// closed, neither the driver nor the firmware may have records left.
TEST(FirmwareRecordsOnBoard, RandomScenariosLeaveNoRecordsInTheFirmware)
{
    CardWithAllInterfaces card;
    for (u32 seed = 1; seed <= 100; seed++) {
        card.openAndCloseAtRandom(seed, [&] { card.kernel.run(1000); });
        ASSERT_EQ("", describeFirmwareRecords(card.qchip)) << "seed " << seed;
        ASSERT_EQ("", card.describeUsedResources()) << "seed " << seed;
    }
}

// Each beacon must have the address of its own BSS, and be sent on the BSS's band.
TEST(FirmwareRecordsOnBoard, EachBssSendsItsOwnBeacon)
{
    CardWithAllInterfaces card;
    const struct {
        u32 slot;
        u8 own_mac, band;
    } cases[] = {{0, 0, 0}, {9, 0x19, 1}};
    for (const auto &c : cases) {
        WDEV *wdev = card.wdev(c.slot);
        WifiSysOpen(card.pAd, wdev);
        WifiSysApLinkUp(card.pAd, wdev);
        NDIS_PACKET *packet;
        ASSERT_EQ(0, VSMPAllocateNdisPacket(card.pAd, &packet, nullptr, 0, nullptr, 636));
        std::vector<u8> frame(332); // a beacon frame behind its TX descriptor
        for (u32 i = 0; i < frame.size(); i++)
            frame[i] = u8(i * 7 + c.slot);
        frame[3] = u8((c.band ? 22 : 18) << 2);
        frame[32 + 60] = 5, frame[32 + 70] = 37; // element IDs of the TIM and of the channel switch announcement
        std::copy(frame.begin(), frame.end(), packet->data);
        const BCN_BUF before = wdev->bcn_buf;
        wdev->bcn_buf = {.bBcnSntReq = TRUE,
                         .BeaconPkt = packet,
                         .TimIELocationInBeacon = 60,
                         .CsaIELocationInBeacon = 70,
                         .CsaCount = 3};
        VS54xx_UpdateBcnAndTimToMcu(card.pAd, wdev, 300, 0, FALSE);
        card.kernel.run(1000);

        const chip::Asked::Beacon &beacon = card.qchip.firmware->asked.beacons[c.own_mac];
        EXPECT_TRUE(beacon.enabled);
        EXPECT_EQ(c.band, beacon.band);
        EXPECT_EQ(3, beacon.csa_count);
        EXPECT_EQ(frame, beacon.frame);
        EXPECT_EQ(std::vector<std::string>{}, card.qchip.violations);

        wdev->bcn_buf.bBcnSntReq = FALSE;
        VS54xx_UpdateBcnAndTimToMcu(card.pAd, wdev, 300, 0, FALSE);
        card.kernel.run(1000);
        EXPECT_FALSE(beacon.enabled);
        wdev->bcn_buf = before;
        VSMPFreeNdisPacket(card.pAd, packet);
        WifiSysApLinkDown(card.pAd, wdev);
        WifiSysClose(card.pAd, wdev);
    }
}
