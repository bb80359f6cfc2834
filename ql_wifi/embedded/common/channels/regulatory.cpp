#include "ql_wifi/embedded/common/channels/regulatory.h"

#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/embedded/common/profile/profile_text.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

#include <iterator>

struct REG_CLASS {
    u8 Class, GlobalClass;
    u8 Spacing;        // 0: 20 MHz, 1: 40 MHz, 2: 80 MHz, 3: 160 MHz
    u8 ChannelSet[12]; // a 0 ends the list
    u8 VhtChannel;     // one more channel, only for VHT devices; 0: none
    u8 CentreSet[7];   // centre channels, only for VHT devices
};

// The order matters: get_regulatory_class returns the first class that fits.
static constexpr REG_CLASS kOperatingClasses[] = {
    {1, 115, 0, {36, 40, 44, 48}, 0, {}},
    {2, 118, 0, {52, 56, 60, 64}, 0, {}},
    {3, 124, 0, {149, 153, 157, 161}, 0, {}},
    {4, 121, 0, {100, 104, 108, 112, 116, 120, 124, 128, 132, 136, 140}, 144, {}},
    {5, 125, 0, {149, 153, 157, 161, 165}, 0, {}},
    {22, 116, 1, {36, 44}, 0, {}},
    {23, 119, 1, {52, 60}, 0, {}},
    {24, 122, 1, {100, 108, 116, 124, 132}, 140, {}},
    {25, 126, 1, {149, 157}, 0, {}},
    {26, 126, 1, {149, 157}, 0, {}},
    {27, 117, 1, {40, 48}, 0, {}},
    {28, 120, 1, {56, 64}, 0, {}},
    {29, 123, 1, {104, 112, 120, 128, 136}, 144, {}},
    {30, 127, 1, {153, 161}, 0, {}},
    {31, 127, 1, {153, 161}, 0, {}},
    {32, 83, 1, {1, 2, 3, 4, 5, 6, 7}, 0, {}},
    {33, 84, 1, {5, 6, 7, 8, 9, 10, 11}, 0, {}},
    {128, 128, 2, {}, 0, {42, 58, 106, 122, 138, 155}},
    {129, 129, 3, {}, 0, {50, 114}},
    {130, 130, 2, {}, 0, {42, 58, 106, 122, 138, 155}},
};
static_assert(std::size(kOperatingClasses) == 20);

bool get_class_by_channel(std::span<const u8> channels, u8 channel)
{
    for (u8 member : channels) {
        if (member == 0)
            break;
        if (member == channel)
            return true;
    }
    return false;
}

// Returns the interface's configured channel width as a value of REG_CLASS::Spacing.
static u8 channel_spacing_of_interface(u8 phy_mode, const WDEV *wdev)
{
    constexpr u8 wide[] = {0, 2, 3, 6}; // REG_CLASS::Spacing for each VHT_BW_*. No class has 6 (80+80 MHz)
    const u8 vht_bw = wlan_config_get_vht_bw(wdev);
    if (phy_mode & WMODE_AC && vht_bw != VHT_BW_20_40M && vht_bw < std::size(wide))
        return wide[vht_bw];
    return phy_mode & (WMODE_GN | WMODE_AN) && wlan_config_get_ht_bw(wdev) == HT_BW_40M;
}

u8 get_regulatory_class(VSMP_ADAPTER *, u8 channel, u8 phy_mode, const WDEV *wdev)
{
    const u8 spacing = channel_spacing_of_interface(phy_mode, wdev);
    LOG(LOG_MGMT, LOG_INFO, "%s(): Channel=%d,HT_BW=%d bw=%d\n", __func__, channel, wlan_config_get_ht_bw(wdev),
        spacing);
    const bool vht = phy_mode & WMODE_AC;
    const u8 centre = vht_cent_ch_freq(channel, wlan_config_get_vht_bw(wdev));
    for (const REG_CLASS &row : kOperatingClasses) {
        if (row.Spacing < spacing)
            continue;
        if (get_class_by_channel(row.ChannelSet, channel))
            return row.Class;
        if (vht && ((channel && row.VhtChannel == channel) || get_class_by_channel(row.CentreSet, centre)))
            return row.Class;
    }
    return 0;
}

// --- the private command "channelset" -------------------------------------------------------------------------------
static void print_class_channels(std::span<const u8> channels)
{
    for (u8 channel : channels)
        if (channel)
            LOG_PIECE(LOG_CFG, LOG_OFF, "%-2d,", channel);
}

static void print_operating_classes(bool vht)
{
    LOG(LOG_CFG, LOG_OFF, "\n%-8s%-8s%-16s\n", "Regclass", "Spacing", "Channelset/CenterFreq");
    for (const REG_CLASS &row : kOperatingClasses) {
        if (!vht && row.ChannelSet[0] == 0)
            continue;
        LOG_PIECE(LOG_CFG, LOG_OFF, "%-8d%-8d", row.Class, row.Spacing);
        print_class_channels(row.ChannelSet);
        if (vht) {
            print_class_channels({&row.VhtChannel, 1});
            LOG_PIECE(LOG_CFG, LOG_OFF, "/");
            print_class_channels(row.CentreSet);
        }
        LOG_PIECE(LOG_CFG, LOG_OFF, "\n");
    }
}

static bool Show_ChannelSet_Proc(VSMP_ADAPTER *pAd, char *value)
{
    s32 field[3];
    for (s32 &number : field) {
        const char *text = value ? rstrtok(&number == field ? value : nullptr, ":") : nullptr;
        if (!text) {
            LOG(LOG_CFG, LOG_OFF, ":%s: Invalid parameters\n", __func__);
            LOG(LOG_CFG, LOG_OFF, ":%s: TYPE:CHANNEL:ISAC\n", __func__);
            return false;
        }
        number = os_str_tol(text, nullptr, 10);
    }
    const auto [type, channel, is_ac] = field;
    LOG(LOG_CFG, LOG_OFF, ":%s: Type = %d Channel = %d IsAc = %d\n", __func__, type, channel, is_ac);
    if (type == 0) {
        print_operating_classes(is_ac != 0);
        return true;
    }
    const WDEV *wdev = wdev_of_request(pAd);
    if (!wdev)
        return false;
    const u8 reg_class = get_regulatory_class(pAd, u8(channel), is_ac ? WMODE_AC : WMODE_AN, wdev);
    LOG(LOG_CFG, LOG_OFF, "OpClass(%d) Channel(%d)\n", reg_class, channel);
    return true;
}

static constexpr PRIV_CMD_ENTRY kShow[] = {{"channelset", Show_ChannelSet_Proc}};
const COMMAND_FILE regulatory_cmds{.show = kShow};

// --- power limits of the operating classes --------------------------------------------------------------------------
static constexpr REGULATORY_INFO kUsa[] = {
    {},
    {16, {36, 40, 44, 48}},
    {23, {52, 56, 60, 64}},
    {29, {149, 153, 157, 161}},
    {23, {100, 104, 108, 112, 116, 120, 124, 128, 132, 136, 140}},
    {30, {149, 153, 157, 161, 165}},
    {14, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}},
    {27, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}},
    {17, {11, 13, 15, 17, 19}},
    {30, {11, 13, 15, 17, 19}},
    {20, {21, 25}},
    {33, {21, 25}},
    {30, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}},
};
static_assert(std::size(kUsa) == 13);
constinit const std::span<const REGULATORY_INFO> USARegulatoryInfo = kUsa;

static constexpr REGULATORY_INFO kJapan[] = {
    {},
    {22, {34, 38, 42, 46}},
    {24, {8, 12, 16}},
    {24, {8, 12, 16}},
    {24, {8, 12, 16}},
    {24, {8, 12, 16}},
    {22, {8, 12, 16}},
    {24, {184, 188, 192, 196}},
    {24, {184, 188, 192, 196}},
    {24, {184, 188, 192, 196}},
    {24, {184, 188, 192, 196}},
    {22, {184, 188, 192, 196}},
    {24, {7, 8, 9, 11}},
    {24, {7, 8, 9, 11}},
    {24, {7, 8, 9, 11}},
    {24, {7, 8, 9, 11}},
    {24, {183, 184, 185, 187, 188, 189}},
    {24, {183, 184, 185, 187, 188, 189}},
    {24, {183, 184, 185, 187, 188, 189}},
    {24, {183, 184, 185, 187, 188, 189}},
    {17, {183, 184, 185, 187, 188, 189}},
    {24, {6, 7, 8, 9, 10, 11}},
    {24, {6, 7, 8, 9, 10, 11}},
    {24, {6, 7, 8, 9, 10, 11}},
    {24, {6, 7, 8, 9, 10, 11}},
    {24, {182, 183, 184, 185, 186, 187, 188, 189}},
    {24, {182, 183, 184, 185, 186, 187, 188, 189}},
    {24, {182, 183, 184, 185, 186, 187, 188, 189}},
    {24, {182, 183, 184, 185, 186, 187, 188, 189}},
    {17, {182, 183, 184, 185, 186, 187, 188, 189}},
    {23, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13}},
    {23, {14}},
    {22, {52, 56, 60, 64}},
};
static_assert(std::size(kJapan) == 33);
constinit const std::span<const REGULATORY_INFO> JapanRegulatoryInfo = kJapan;
