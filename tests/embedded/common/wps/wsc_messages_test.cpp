// The WPS messages M1 to M8 and their attributes: what the driver sends, and which received messages it accepts.
#include "ql_wifi/embedded/common/wps/wsc_messages.h"

#include "ql_wifi/embedded/common/wps/wsc_keys.h"
#include "ql_wifi/embedded/common/wps/wsc_tlv.h"
#include "ql_wifi/records/adapter.h"
#include "tests/fixtures/bare_adapter.h"
#include "tests/fixtures/bytes.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

Bytes to_bytes(std::string_view letters) { return Bytes(letters.begin(), letters.end()); }
Bytes make_wsc_attribute(u16 type, const Bytes &value)
{
    return Bytes{u8(type >> 8), u8(type), u8(value.size() >> 8), u8(value.size())} + value;
}

// The enrollee and the registrar of a WPS exchange, both on one board.
struct WscMessages : testing::Test {
    WscMessages()
    {
        for (WSC_CTRL *end : {&enrollee, &registrar}) {
            end->bEnableWpsV2 = end->bCheckMultiByte = TRUE;
            end->WscConfMode = WSC_ENROLLEE;
            WSC_REG_DATA &data = end->RegData;
            data.SelfInfo.Version = 0x10, data.SelfInfo.Version2 = 0x20;
            std::strcpy(data.SelfInfo.DeviceName, "device");
            std::memcpy(data.PIN, "12345670", 8);
            data.PinLen = 8;
        }
        registrar.EntryIfIdx = 1;
        enrollee.EntryIfIdx = 0x20; // the enrollee is a client link, which hands out no settings
    }
    Bytes buildMessage(WSC_BUILDER build, WSC_CTRL &end)
    {
        u8 room[WSC_MSG_ROOM];
        const u32 len = build(board.pAd, &end, std::span<u8>(room));
        return Bytes(room, room + len);
    }
    u32 parseMessage(WSC_PARSER parse, WSC_CTRL &end, const Bytes &message) { return parse(board.pAd, &end, message); }

    BareAdapter board;
    WSC_CTRL &enrollee = board.pAd->ApCfg.ApCliTab[0].WscControl, &registrar = board.pAd->ApCfg.MBSSID[1].WscControl;
};

std::size_t find_attribute_offset(const Bytes &message, u16 type)
{
    std::span<const u8> rest = message;
    for (ATTRIBUTE it; next_wsc_attribute(rest, &it);)
        if (it.type == type)
            return std::size_t(it.value.data() - message.data()) - 4;
    return message.size();
}
Bytes remove_attribute(Bytes message, u16 type)
{
    const auto at = message.begin() + std::ptrdiff_t(find_attribute_offset(message, type));
    message.erase(at, at + 4 + at[2] * 256 + at[3]);
    return message;
}

} // namespace

TEST_F(WscMessages, M1WithMissingOrDuplicateAttributeIsRefused)
{
    const Bytes m1 = buildMessage(BuildMessageM1, enrollee), lacks_one = remove_attribute(m1, WSC_ID_CONFIG_ERROR),
                has_one_twice = m1 + make_wsc_attribute(WSC_ID_DEVICE_NAME, to_bytes("another name")),
                is_cut(m1.begin(), m1.begin() + 300);
    for (const Bytes &wrong : {lacks_one, has_one_twice, is_cut})
        EXPECT_EQ(WSC_ERR_MISSING_ATTR, parseMessage(ProcessMessageM1, registrar, wrong)) << wrong.size() << " bytes";
    EXPECT_EQ(0u, parseMessage(ProcessMessageM1, registrar, m1));
    EXPECT_STREQ("device", registrar.WscPeerInfo.DeviceName);
    EXPECT_EQ(0x20, registrar.RegData.PeerInfo.Version2);
}

// Older registrars expect the attribute of the command "WscExtraTlvTag" twice.
TEST_F(WscMessages, M1EndsWithExtraAttributeTwice)
{
    const Bytes extra = parseHex("10 7F 00 04 01 02 03 04");
    enrollee.ExtraTag = 0x107F, enrollee.ExtraLen = 4;
    std::memcpy(enrollee.ExtraData, &extra[4], 4);
    const Bytes m1 = buildMessage(BuildMessageM1, enrollee);
    EXPECT_EQ(extra + extra, Bytes(m1.end() - 16, m1.end()));
}

TEST_F(WscMessages, M2IsNotBuiltForInvalidPublicKey)
{
    ASSERT_TRUE(make_dh_key_pair(board.pAd, &enrollee.RegData, enrollee.RegData.Pke));
    ASSERT_EQ(0u, parseMessage(ProcessMessageM1, registrar, buildMessage(BuildMessageM1, enrollee)));
    EXPECT_NE(Bytes{}, buildMessage(BuildMessageM2, registrar));
    // above the prime of the group, so it is no valid key
    std::memset(registrar.RegData.Pke, 0xFF, sizeof registrar.RegData.Pke);
    EXPECT_EQ(Bytes{}, buildMessage(BuildMessageM2, registrar));
}

// Runs a WPS exchange message by message. Before each valid message from M2 on, a copy of the receiver's state gets
// damaged messages and must refuse them.
TEST_F(WscMessages, ForgedMessageIsRefusedAtEachStep)
{
    constexpr u16 LAST_BYTE = 0;
    const struct {
        WSC_BUILDER build;
        WSC_PARSER parse;
        bool by_enrollee;
        struct {
            // broken: attribute that gets a wrong byte. With LAST_BYTE, the last byte of the message is wrong instead.
            // lacks: attribute that is removed
            u16 broken, lacks;
            u32 error;
        } wrong[3];
    } steps[] = {
        {BuildMessageM1, ProcessMessageM1, true, {}},
        {BuildMessageM2,
         ProcessMessageM2,
         false,
         {{LAST_BYTE, 0, 255}, {WSC_ID_ENROLLEE_NONCE, 0, 255}, {0, WSC_ID_PUBLIC_KEY, 253}}},
        {BuildMessageM3, ProcessMessageM3, true, {{LAST_BYTE, 0, 255}, {0, WSC_ID_E_HASH2, 253}}},
        {BuildMessageM4,
         ProcessMessageM4,
         false,
         {{WSC_ID_R_HASH1, 0, 18}, {WSC_ID_R_HASH2, 0, 255}, {0, WSC_ID_ENCR_SETTINGS, 253}}},
        {BuildMessageM5, ProcessMessageM5, true, {{LAST_BYTE, 0, 255}, {0, WSC_ID_ENCR_SETTINGS, 253}}},
        {BuildMessageM6, ProcessMessageM6, false, {{LAST_BYTE, 0, 255}, {0, WSC_ID_AUTHENTICATOR, 253}}},
        {BuildMessageM7, ProcessMessageM7, true, {{LAST_BYTE, 0, 255}, {0, WSC_ID_ENCR_SETTINGS, 254}}},
        {BuildMessageM8, ProcessMessageM8, false, {{LAST_BYTE, 0, 255}, {0, WSC_ID_ENCR_SETTINGS, 253}}},
    };
    std::memcpy(board.pAd->ApCfg.MBSSID[1].Ssid, "home", 4);
    board.pAd->ApCfg.MBSSID[1].SsidLen = 4;
    ASSERT_TRUE(make_dh_key_pair(board.pAd, &enrollee.RegData, enrollee.RegData.Pke));
    u32 number = 1;
    for (const auto &step : steps) {
        SCOPED_TRACE("message " + std::to_string(number++));
        WSC_CTRL &reader = step.by_enrollee ? registrar : enrollee;
        const Bytes message = buildMessage(step.build, step.by_enrollee ? enrollee : registrar);
        ASSERT_FALSE(message.empty());
        for (const auto &wrong : step.wrong) {
            if (!wrong.error)
                continue;
            Bytes broken = wrong.lacks ? remove_attribute(message, wrong.lacks) : message;
            if (!wrong.lacks)
                broken[wrong.broken ? find_attribute_offset(broken, wrong.broken) + 4 : broken.size() - 1] ^= 1;
            const auto copy = std::make_unique<WSC_CTRL>(reader);
            EXPECT_EQ(wrong.error, parseMessage(step.parse, *copy, broken));
        }
        EXPECT_EQ(0u, parseMessage(step.parse, reader, message));
    }
    EXPECT_EQ("home", std::string(enrollee.WscProfile.Profile[0].Ssid, enrollee.WscProfile.Profile[0].SsidLength));
}

TEST_F(WscMessages, OnlyValidCredentialsAreStored)
{
    const Bytes index = make_wsc_attribute(WSC_ID_NETWORK_INDEX, {1}),
                home = make_wsc_attribute(WSC_ID_SSID, to_bytes("home")),
                wep = make_wsc_attribute(WSC_ID_ENCR_TYPE, {0, 2}), aes = make_wsc_attribute(WSC_ID_ENCR_TYPE, {0, 8}),
                psk = make_wsc_attribute(WSC_ID_AUTH_TYPE, {0, 0x20});
    Bytes nine;
    for (u32 i = 0; i < 9; i++)
        nine = nine + index + make_wsc_attribute(WSC_ID_SSID, {u8('a' + i)});
    const struct {
        const char *what;
        Bytes settings;
        u32 count; // number of credentials; ~0: the settings are refused
        std::string first, last;
    } cases[] = {
        {"bare attributes", home + aes, 0, "home", "home"},
        {"one in a credential", make_wsc_attribute(WSC_ID_CREDENTIAL, index + home) + aes, 1, "home", "home"},
        {"two", index + home + index + make_wsc_attribute(WSC_ID_SSID, to_bytes("new")), 2, "home", "new"},
        {"up to its first 0", make_wsc_attribute(WSC_ID_SSID, parseHex("68 6F 6D 65 00 78 79")), 0, "home", "home"},
        {"a key that ends with a 0",
         home + psk + make_wsc_attribute(WSC_ID_NETWORK_KEY, to_bytes("12345678") + Bytes{0}), 0, "home", "home"},
        {"nine", nine, 8, "a", "h"},
        {"one of WEP", index + home + wep + index + home + aes, ~0u, "", ""},
        {"a name of 33 letters", make_wsc_attribute(WSC_ID_SSID, Bytes(33, 'x')), ~0u, "", ""},
        {"a key of 65", home + make_wsc_attribute(WSC_ID_NETWORK_KEY, Bytes(65, 'x')), ~0u, "", ""},
        {"a name that can't be shown", make_wsc_attribute(WSC_ID_SSID, {'a', 7}), ~0u, "", ""},
        {"no name", index + aes, ~0u, "", ""},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        WSC_PROFILE &profile = enrollee.WscProfile;
        EXPECT_EQ(c.count != ~0u, WscProcessCredential(board.pAd, c.settings, &enrollee));
        EXPECT_EQ(c.count == ~0u ? 0 : c.count, profile.ProfileCnt);
        const auto name = [&](u32 i) { return std::string(profile.Profile[i].Ssid, profile.Profile[i].SsidLength); };
        EXPECT_EQ(c.first, name(0));
        EXPECT_EQ(c.last, name(profile.ProfileCnt ? profile.ProfileCnt - 1 : 0));
    }
}

TEST_F(WscMessages, AttributeWithoutRoomIsLeftOut)
{
    u8 room[300] = {};
    const u8 value[200] = {};
    WSC_WRITER out{room};
    EXPECT_EQ(196u, AppendWSCTLV(&out, WSC_ID_PUBLIC_KEY, value, 0));
    EXPECT_EQ(4u, AppendWSCTLV(&out, WSC_ID_NETWORK_KEY, value, 0));
    EXPECT_EQ(4u, AppendWSCTLV(&out, 0x1063, value, 0));
    EXPECT_EQ(0u, AppendWSCTLV(&out, WSC_ID_PUBLIC_KEY, value, 0)) << "left out whole";
    EXPECT_TRUE(out.overflow);
    EXPECT_EQ(204u, out.len);
}

TEST(WscVendorExtension, SubelementBeyondItsEndIsIgnored)
{
    const Bytes extension = parseHex("00 37 2A 01 02 AA BB 00 01 20 05 09 00");
    EXPECT_EQ(1u, WscParseV2SubItem(WSC_V2_VERSION2, extension).size());
    EXPECT_TRUE(WscParseV2SubItem(5, extension).empty()) << "more than there is";
    EXPECT_TRUE(WscParseV2SubItem(0, parseHex("00")).empty());
}
