// The WPS elements that a BSS sends in beacons, probe responses and association responses.
#include "tests/fixtures/testbed.h"

#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_ie.h"
#include "ql_wifi/embedded/common/wps/wsc_tlv.h"
#include "ql_wifi/embedded/common/wps/wsc_v2.h"

#include <gtest/gtest.h>

static std::string format_hex_bytes(std::span<const u8> bytes)
{
    std::string text;
    for (const u8 byte : bytes) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02X", byte);
        text += digits;
    }
    return text;
}

// Returns the attributes of a WPS element as "104A=10 1044=01 ", or what is wrong with the element.
static std::string format_wsc_attributes(std::span<const u8> element)
{
    if (element.empty())
        return "none";
    if (element.size() < 6 || element[0] != 0xDD || element[1] != element.size() - 2)
        return "no element";
    std::string text;
    element = element.subspan(6);
    for (ATTRIBUTE attribute; next_wsc_attribute(element, &attribute);) {
        char id[8];
        std::snprintf(id, sizeof id, "%04X=", attribute.type);
        text += id + format_hex_bytes(attribute.value) + " ";
    }
    return element.empty() ? text : text + "and bytes behind";
}
static std::string format_wsc_attributes(const WSC_ELEMENT &element)
{
    return format_wsc_attributes({element.Value, element.ValueLen});
}

struct WpsElement : testing::Test, Testbed {
    WpsElement() : Testbed("BssidNum=2\nSSID=ci;guests\nWscV2Support=0;0\n")
    {
        open("vn0");
        wsc.EntryIfIdx = 0;
        wsc.WscConfMode = WSC_REGISTRAR | WSC_PROXY;
        wsc.WscConfStatus = WSC_CONF_STATUS_UNCONFIGURED;
        wsc.RegData.SelfInfo.Version = 0x10;
        wsc.RegData.SelfInfo.Version2 = 0x20;
        std::fill_n(wsc.Wsc_Uuid_E, 16, 0xEE);
    }
    WSC_CTRL &wsc = pAd->ApCfg.MBSSID[0].WscControl;
    const std::string uuid = "1047=" + std::string(32, 'E') + " ";
};

TEST_F(WpsElement, OpenWindowIsAnnouncedUntilWpsIsSwitchedOff)
{
    WscUpdateApElements(pAd, 0, nullptr);
    EXPECT_EQ("104A=10 1044=01 " + uuid + "103C=02 ", format_wsc_attributes(wsc.WscIEBeacon));

    wsc.bEnableWpsV2 = wsc.bWscTrigger = TRUE;
    wsc.WscMode = WSC_PBC_MODE;
    wsc.WscConfigMethods = 0x238C;
    WscUpdateBeacon(pAd, &wsc);
    const std::string announced = format_wsc_attributes(wsc.WscIEBeacon);
    EXPECT_EQ("104A=10 1044=01 1041=01 1012=0004 1053=238C " + uuid + "103C=02 1049=00372A0001200106FFFFFFFFFFFF ",
              announced);
    EXPECT_NE(std::string::npos, format_wsc_attributes(wsc.WscIEProbeResp).find("1008=210C "))
        << format_wsc_attributes(wsc.WscIEProbeResp);

    WscOnOff(pAd, 0, FALSE); // with WPS version 2, each restart of the BSS makes this call
    EXPECT_EQ(announced, format_wsc_attributes(wsc.WscIEBeacon)) << "somebody pushed a button, and waits";
    EXPECT_EQ(0, set("vn0", "WscConfStatus=1"));
    EXPECT_EQ(announced, format_wsc_attributes(wsc.WscIEBeacon));
    WscOnOff(pAd, 0, TRUE);
    WscUpdateApElements(pAd, 0, nullptr);
    EXPECT_EQ("none", format_wsc_attributes(wsc.WscIEBeacon));
}

TEST_F(WpsElement, LongDeviceTextsAreCutToFitElement)
{
    WSC_DEV_INFO &own = wsc.RegData.SelfInfo;
    for (const std::span<char> text :
         {std::span<char>(own.Manufacturer), std::span<char>(own.ModelName), std::span<char>(own.ModelNumber),
          std::span<char>(own.SerialNumber), std::span<char>(own.DeviceName)})
        std::fill(text.begin(), text.end(), 'x');
    wsc.bEnableWpsV2 = TRUE;
    wsc.ExtraTag = 0x1099;
    wsc.ExtraLen = 200;
    const WSC_SELECTED selected{.AddrNum = 5};
    WscUpdateApElements(pAd, 0, &selected);
    const std::string text = format_wsc_attributes(wsc.WscIEProbeResp);
    EXPECT_NE(std::string::npos, text.find("1021=" + format_hex_bytes(std::vector<u8>(20, 'x')) + " ")) << text;
    EXPECT_NE(std::string::npos, text.find("1049=00372A000120011E")) << text;
    EXPECT_EQ(std::string::npos, text.find("1099=")) << text;
    u8 small[20];
    EXPECT_EQ(0u, WscBuildAssocRespIE(pAd, 0, {small, 12}));
}

TEST_F(WpsElement, ExternalRegistrarIsAnnouncedWithItsAuthorizedStations)
{
    const auto select = [&](std::vector<u8> message) { WscSelectedRegistrar(pAd, message, 0); };
    wsc.bEnableWpsV2 = TRUE;
    // attributes: Selected Registrar, Device Password ID, Config Methods, and a vendor extension with the MAC address
    // of the authorized station
    select({0x10, 0x41, 0,    1, 1,  0x10, 0x12, 0,    2, 0, 4, 0x10, 0x53, 0, 2, 0,
            0x80, 0x10, 0x49, 0, 11, 0,    0x37, 0x2A, 1, 6, 2, 0,    0,    0, 0, 7});
    EXPECT_EQ(1u, wsc.WscSelReg);
    EXPECT_EQ(7, wsc.EntryAddr[5]);
    EXPECT_EQ(1, wsc.WscPeerList.Num);
    EXPECT_NE(std::string::npos, format_wsc_attributes(wsc.WscIEBeacon).find("1044=02 1041=01 1012=0004 1053=0080 "));
    std::vector<u8> more{0x10, 0x41, 0, 1, 1, 0x10, 0x49, 0, 48, 0, 0x37, 0x2A, 1, 43};
    more.resize(more.size() + 43, 9); // seven MAC addresses, and one byte of another
    select(more);
    EXPECT_NE(std::string::npos, format_wsc_attributes(wsc.WscIEBeacon).find("1049=00372A000120011E"));
    select({0x10, 0x41, 0, 1, 0});
    EXPECT_EQ(0u, wsc.WscSelReg);
    EXPECT_EQ(std::string::npos, format_wsc_attributes(wsc.WscIEBeacon).find("1041="));
    select({0x10, 0x41, 0});
}

TEST_F(WpsElement, RepeatedWrongPinsLockWps)
{
    wsc.MaxPinAttack = 3;
    wsc.SetupLockTime = 1;
    EXPECT_EQ(1, WscCheckPinAttackCount(pAd, &wsc));
    EXPECT_EQ(1, WscCheckPinAttackCount(pAd, &wsc));
    EXPECT_EQ(0, WscCheckPinAttackCount(pAd, &wsc));
    EXPECT_NE(std::string::npos, format_wsc_attributes(wsc.WscIEBeacon).find("1057=01 "));
    wait(59'000);
    EXPECT_TRUE(wsc.bSetupLock);
    wait(2'000);
    EXPECT_FALSE(wsc.bSetupLock);
    EXPECT_EQ(std::string::npos, format_wsc_attributes(wsc.WscIEBeacon).find("1057=01 "));
    for (u32 i = 3; i < 10; i++)
        WscCheckPinAttackCount(pAd, &wsc);
    wait(600'000);
    EXPECT_TRUE(wsc.bSetupLock) << "the tenth one locks for good";
    EXPECT_EQ(0, set("vn0", "WscSetupLock=0"));
    EXPECT_FALSE(wsc.bSetupLock);
    wsc.SetupLockTime = 71'583; // minutes; in milliseconds, more than a timer of 32 bits can count
    for (u32 i = 0; i < 3; i++)
        WscCheckPinAttackCount(pAd, &wsc);
    wait(120'000);
    EXPECT_TRUE(wsc.bSetupLock);
}

TEST_F(WpsElement, ConfiguredStationIsAddedToAcl)
{
    ACCESS_CONTROL_LIST &list = pAd->ApCfg.MBSSID[0].AccessControlList;
    const auto add = [&](u8 last) {
        const u8 mac[] = {2, 0, 0, 0, 0, last};
        return WscAddEntryToAclList(pAd, 0, mac);
    };
    list.Policy = 2;
    EXPECT_EQ(0u, add(1));
    list.Policy = 1;
    EXPECT_EQ(1u, add(1));
    EXPECT_EQ(0u, add(1));
    for (u8 i = 2; i < 100; i++)
        add(i);
    EXPECT_EQ(63u, list.Num);
}

TEST_F(WpsElement, DevicePasswordIdOfNeighbourApIsParsed)
{
    const struct {
        u8 id;
        u16 read;
    } cases[] = {{0, 0}, {4, 4}, {5, 0xFFFF}};
    for (const auto &c : cases) {
        u16 id = 0xFFFF;
        WscCheckWpsIeFromWpsAP(pAd, std::vector<u8>{0xDD, 10, 0x00, 0x50, 0xF2, 4, 0x10, 0x12, 0, 2, 0, c.id}, &id);
        EXPECT_EQ(c.read, id);
    }
}
