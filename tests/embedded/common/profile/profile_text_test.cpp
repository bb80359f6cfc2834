#include "ql_wifi/embedded/common/profile/profile_text.h"

#include <gtest/gtest.h>

#include <cstring>

static std::string read_key_or_absent(const char *key, const char *text, u8 trim = KEEP_SPACES, u32 size = 64)
{
    char value[64] = "untouched";
    return VSMPGetKeyParameter(key, value, size, text, trim) ? value : "absent";
}

TEST(ProfileText, KeysAreFoundByWholeNameAfterTheDefaultLine)
{
    const struct {
        const char *text, *key;
        u8 trim;
        const char *value;
    } cases[] = {
        {"Default\nSSID=Office\n", "SSID", KEEP_SPACES, "Office"},
        {"Default\nSSID=Office\n", "SSID1", KEEP_SPACES, "absent"},
        {"Default\nSSID1=Office\n", "SSID", KEEP_SPACES, "absent"},
        {"SSID=before\nDefault\n", "SSID", KEEP_SPACES, "absent"},
        {"SSID=no marker\n", "SSID", KEEP_SPACES, "absent"},
        {"Default\nssid=x\n", "SSID", KEEP_SPACES, "absent"},
        {"Default\nSSID =x\n", "SSID", KEEP_SPACES, "absent"},
        {"Default\nChannel=\t 6\n", "Channel", KEEP_SPACES, " 6"},
        {"Default\nChannel=\t 6\n", "Channel", TRIM, "6"},
        {"Default\nChannel= \t6\n", "Channel", KEEP_SPACES, " \t6"},
        {"Default\nSSID=a=b \r\n", "SSID", TRIM, "a=b \r"},
        {"Default\nSSID=the last line", "SSID", KEEP_SPACES, "the last line"},
        {"Default\nSSID=one\nSSID=two\n", "SSID", KEEP_SPACES, "one"},
        {"Default\nSSID=\nX=1\n", "SSID", KEEP_SPACES, ""},
    };
    for (auto &c : cases)
        EXPECT_EQ(c.value, read_key_or_absent(c.key, c.text, c.trim)) << c.text;
    EXPECT_EQ("Off", read_key_or_absent("SSID", cases[0].text, KEEP_SPACES, 4));

    const std::string long_line = "Default\nK=" + std::string(3000, 'x') + "\nL=1\n";
    char value[4096];
    EXPECT_TRUE(VSMPGetKeyParameter("K", value, sizeof value, long_line.c_str(), TRIM));
    EXPECT_EQ(PROFILE_LINE_MAX - 2, std::strlen(value));
}

TEST(ProfileText, RepeatedKeysAreReadInOrder)
{
    const char *text = "Default\nK=1\nX=2\nK=3";
    char value[8];
    std::string values;
    u16 offset = 0;
    while (VSMPGetKeyParameterWithOffset("K", value, &offset, sizeof value, text, TRIM))
        values += value;
    EXPECT_EQ("13", values);
    EXPECT_EQ(std::strlen(text), offset);
    offset = 200;
    EXPECT_FALSE(VSMPGetKeyParameterWithOffset("K", value, &offset, sizeof value, text, TRIM));
}

TEST(ProfileText, SetParameterRemovesFirstOldLineAndAppendsNewOne)
{
    static char text[PROFILE_TEXT_SIZE];
    const auto set = [](const char *before, bool (*writer)(const char *, const char *, u32, char *)) {
        std::memset(text, 0, sizeof text);
        std::strcpy(text, before);
        return writer("K", "new", 0, text) ? std::string(text) : "refused";
    };
    EXPECT_EQ("Default\nX=2\nK=3\nK=new\n", set("Default\nK=1\nX=2\nK=3\n", VSMPSetKeyParameter));
    EXPECT_EQ("Default\nX=2\nK=new\n", set("Default\nX=2\nK=1", VSMPSetKeyParameter));
    EXPECT_EQ("Default\nK=1\nX=2\nK=new\n", set("Default\nK=1\nX=2", VSMPAddKeyParameter));
    EXPECT_EQ("refused", set("K=1\n", VSMPSetKeyParameter));
    EXPECT_STREQ("K=1\n", text);

    const std::string room = "K=new\n"; // the line that set() appends. `full` leaves exactly this much space
    std::string full = "Default\n" + std::string(PROFILE_TEXT_SIZE - 1 - 9 - room.size(), 'x') + "\n";
    EXPECT_EQ(full + room, set(full.c_str(), VSMPSetKeyParameter));
    full += "x";
    EXPECT_EQ("refused", set(full.c_str(), VSMPSetKeyParameter));
    EXPECT_EQ("refused", set(full.c_str(), VSMPAddKeyParameter));
    EXPECT_EQ(full, text);
}

TEST(ProfileText, EmptyTokensAreSkipped)
{
    char text[] = ";a;;b; ;c;";
    char *at[3];
    EXPECT_EQ(4u, split_text(text, ";", at)) << "the fourth is only counted";
    EXPECT_EQ((std::vector<std::string>{"a", "b", " "}), (std::vector<std::string>{at[0], at[1], at[2]}));
    EXPECT_EQ(nullptr, rstrtok(nullptr, ";"));
    EXPECT_EQ(2, delimitcnt("1;2;3", ";"));
    EXPECT_TRUE(vsstrcasecmp("Wpa2Psk", "WPA2PSK"));
    EXPECT_FALSE(vsstrcasecmp("WPA2PSK", "WPA2PSK "));
}

TEST(ProfileText, IpAndMacAddressesAreParsed)
{
    const struct {
        const char *text;
        s64 addr; // the first number is the highest byte; -1: refused
    } cases[] = {
        {"192.168.1.1", 0xC0A80101}, {"0x7f.1", 0x7F000001},
        {"10.1", 0x0A000001},        {"010.0.0.1", 0x08000001},
        {"1.2.3.4 \r", 0x01020304},  {"1.2.3.4x", -1},
        {"256.1.1.1", -1},           {"1.2.3.4.5", -1},
        {"1.2.3.256", -1},           {"", 0},
        {"4294967297.1.1.1", -1},    {"4294967295", 0xFFFFFFFF},
    };
    for (auto &c : cases) {
        u32 addr = 0;
        EXPECT_EQ(c.addr >= 0, vsinet_aton(c.text, &addr)) << c.text;
        EXPECT_EQ(c.addr >= 0 ? u32(c.addr) : 0, __builtin_bswap32(addr)) << c.text;
    }
    u8 mac[ADDR_LEN];
    EXPECT_TRUE(parse_mac("00-0c.43:28:80:1F", mac));
    EXPECT_EQ(0x1F, mac[5]);
    EXPECT_FALSE(parse_mac("zz:0c:43:28:80:1F", mac));
    EXPECT_FALSE(parse_mac("00:0c:43:28:80:1F ", mac));
}
