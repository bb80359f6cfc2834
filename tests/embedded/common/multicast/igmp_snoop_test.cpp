// IGMP and MLD snooping: reports of stations and private commands change the chip's table of multicast groups and
// members.
#include "ql_wifi/embedded/common/multicast/igmp_snoop.h"

#include "tests/fixtures/bare_adapter.h"
#include "tests/fixtures/bytes.h"
#include "tests/fixtures/station.h"
#include "tests/fixtures/testbed.h"

#include "platform/chip/firmware.h"

#include <algorithm>
#include <gtest/gtest.h>

using Bytes = std::vector<u8>;

// Changes of the chip's table: "+type,wcid group member;" for a new entry, "-wcid group member;" for a deleted one.
// Type 0 is static, 1 is dynamic.
static std::string table_updates;

static std::string format_mac_address(const u8 *addr)
{
    std::string text;
    for (u32 i = 0; addr && i < 6; i++)
        text += "0123456789abcdef"[addr[i] >> 4], text += "0123456789abcdef"[addr[i] & 15];
    return text;
}

struct IgmpSnooping : testing::Test {
    BareAdapter card;
    VSMP_ADAPTER *pAd = card.pAd;
    WDEV &wdev = pAd->ApCfg.MBSSID[0].wdev;
    const Bytes member = Bytes(6, STATION_BYTE);

    IgmpSnooping()
    {
        pAd->archOps.archMcastEntryInsert = [](VSMP_ADAPTER *, const u8 *group, u8, u8 type, const u8 *who, NetDevice *,
                                               u8 wcid) {
            table_updates += "+" + std::to_string(type) + "," + std::to_string(wcid) + " " + format_mac_address(group) +
                             " " + format_mac_address(who) + ";";
            return STATUS_OK;
        };
        pAd->archOps.archMcastEntryDelete = [](VSMP_ADAPTER *, const u8 *group, u8, const u8 *who, NetDevice *,
                                               u8 wcid) {
            table_updates +=
                "-" + std::to_string(wcid) + " " + format_mac_address(group) + " " + format_mac_address(who) + ";";
            return STATUS_OK;
        };
        pAd->chipCap.hif_type = HIF_QL;
        pAd->ApCfg.BssidNum = pAd->chipCap.bcn_slot_num = 1;
        pAd->OS_Handle->ioctl_if_type = IOCTL_IF_TYPE_MAIN;
        add_test_station(pAd);
    }
    std::string receiveIgmp(const Bytes &message)
    {
        Bytes packet = {8, 0, 0x46, 0, 0, 0, 0, 0, 0, 0,    1, 2, 0,
                        0, 1, 1,    1, 1, 2, 2, 2, 2, 0x94, 4, 0, 0}; // the IPv4 header has a Router Alert option
        packet.insert(packet.end(), message.begin(), message.end());
        const u8 dest[6] = {1, 0, 0x5E, 1, 1, 2};
        table_updates.clear();
        IGMPSnooping(pAd, dest, member.data(), packet, &wdev, 1);
        return table_updates;
    }
    std::string receiveMld(const Bytes &message, u8 first_header = 0)
    {
        Bytes packet(2 + 40, 0);
        packet[0] = 0x86, packet[1] = 0xDD, packet[2] = 0x60, packet[8] = first_header;
        if (first_header == 0)
            packet.insert(packet.end(), {58, 0, 5, 2, 0, 0, 0, 0});
        packet.insert(packet.end(), message.begin(), message.end());
        const u8 dest[6] = {0x33, 0x33, 0, 0, 0, 1};
        table_updates.clear();
        MLDSnooping(pAd, dest, member.data(), packet, &wdev, 1);
        return table_updates;
    }
    int runAddEntryCommand(std::string text)
    {
        table_updates.clear();
        return Set_IgmpSn_AddEntry_Proc(pAd, text.data());
    }
    int runDelEntryCommand(std::string text)
    {
        table_updates.clear();
        return Set_IgmpSn_DelEntry_Proc(pAd, text.data());
    }
};

TEST_F(IgmpSnooping, IgmpAndMldReportsUpdateTheChipsTable)
{
    const std::string group = "01005e010102 020202020202;";
    EXPECT_EQ("+1,1 " + group, receiveIgmp({0x16, 0, 0, 0, 239, 129, 1, 2}));
    EXPECT_EQ("-1 " + group, receiveIgmp({0x17, 0, 0, 0, 239, 129, 1, 2}));
    EXPECT_EQ("", receiveIgmp({0x11, 0, 0, 0, 239, 129, 1, 2})) << "a query";
    EXPECT_EQ("", receiveIgmp({0x16, 0, 0, 0, 239})) << "cut off";
    EXPECT_EQ("", receiveIgmp({0x16, 0, 0, 0, 224, 0, 0, 9})) << "everybody's: with a member, the others would miss it";
    EXPECT_EQ("", receiveIgmp({0x16, 0, 0, 0, 239, 0, 0, 1})) << "has the address of queries";
    EXPECT_EQ("+1,1 01005e000009 020202020202;", receiveIgmp({0x16, 0, 0, 0, 239, 0, 0, 9})) << "a film";
    // Two source addresses and a word of auxiliary data are between the two records. The report announces a third
    // record, which it does not contain.
    Bytes v3 = {0x22, 0, 0, 0, 0, 0, 0, 3, 1, 1, 0, 2, 239, 1, 1, 2};
    v3.resize(v3.size() + 12);
    v3.insert(v3.end(), {1, 0, 0, 0, 239, 1, 1, 2});
    EXPECT_EQ("+1,1 " + group + "-1 " + group, receiveIgmp(v3));

    Bytes report(24, 0);
    report[0] = 131, report[23] = 9;
    EXPECT_EQ("+1,1 333300000009 020202020202;", receiveMld(report));
    report[23] = 1;
    EXPECT_EQ("", receiveMld(report)) << "everybody's";
    report[23] = 9;
    report[0] = 132;
    EXPECT_EQ("-1 333300000009 020202020202;", receiveMld(report, 58));
    EXPECT_EQ("", receiveMld(report, 17));
    EXPECT_EQ("", receiveMld({}, 43)) << "extension headers without end";
    Bytes v2 = {143, 0, 0, 0, 0, 0, 0, 1, 4, 0, 0, 0};
    v2.resize(v2.size() + 15), v2.push_back(7);
    EXPECT_EQ("+1,1 333300000007 020202020202;", receiveMld(v2));
}

TEST_F(IgmpSnooping, CommandsAddAndRemoveGroupsAndMembers)
{
    EXPECT_FALSE(runAddEntryCommand("239.1.2.3"))
        << "a closed network has no groups: the index that it shows is another's";
    HDEV_OBJ open{};
    wdev.pHObj = &open;
    EXPECT_TRUE(runAddEntryCommand("239.1.0.3-00:11:22:33:44:55-02:02:02:02:02:02"));
    EXPECT_EQ("+0,0 01005e010003 ;+0,0 01005e010003 001122334455;+0,1 01005e010003 020202020202;", table_updates);
    for (const char *refused :
         {"ff:ff:ff:ff:ff:ff", "00:11:22:33:44:55", "239.1.2", "239.1.2.1000", "239.x.2.3", "", "-"}) {
        EXPECT_FALSE(runAddEntryCommand(refused)) << refused;
        EXPECT_EQ("", table_updates) << refused;
    }
    EXPECT_FALSE(runAddEntryCommand("01:00:5e:01:02:03-01:00:5e:00:00:01"));
    EXPECT_EQ("+0,0 01005e010203 ;", table_updates);
    EXPECT_TRUE(runDelEntryCommand("01:00:5e:01:02:03"));
    EXPECT_EQ("-0 01005e010203 ;", table_updates);
    EXPECT_TRUE(runDelEntryCommand("01:00:5e:01:02:03-00:11:22:33:44:55"));
    EXPECT_EQ("-0 01005e010203 001122334455;", table_updates);
    EXPECT_FALSE(Set_IgmpSn_AddEntry_Proc(pAd, nullptr));
}

// A new SSID of another BSS or a channel switch must not end snooping: multicast streams would then go to all stations.
// What a command has set applies until the interface restarts.
TEST(IgmpSnoopingOnAir, SnoopingStaysEnabledUntilItsInterfaceRestarts)
{
    Testbed testbed("BssidNum=2\nWirelessMode=14\nChannel=36\nSSID1=a\nSSID2=b\n");
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
    ASSERT_EQ(0, testbed.set("vn1", "IgmpSnEnable=1"));
    const auto follows = [&] {
        testbed.wait(2500);
        Station &television = testbed.station("television");
        EXPECT_TRUE(television.join("b"));
        testbed.qchip.firmware->asked.groups.clear();
        television.send(air::buildEthernetFrame(
            {1, 0, 0x5E, 1, 2, 9}, television.address(), 0x0800,
            parseHex("46C00020 00000000 01020000 C0A80101 EF010209 94040000 16000000 EF010209")));
        testbed.wait(5);
        return testbed.qchip.firmware->asked.groups.size() == 1;
    };
    EXPECT_TRUE(follows());
    ASSERT_EQ(0, testbed.set("vn0", "SSID=c"));
    EXPECT_TRUE(follows());
    ASSERT_EQ(0, testbed.set("vn0", "Channel=44"));
    EXPECT_TRUE(follows());
    testbed.close("vn1");
    ASSERT_EQ(0, testbed.open("vn1"));
    EXPECT_FALSE(follows());
}
