// Private commands for tests: the protection mode of an interface, and the detection of a busy secondary channel (CCA).
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/profile/profile_text.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

#include <cstring>
#include <utility>

struct PROTECT_KEYWORD {
    const char *text;
    u32 mode;
};
static constexpr PROTECT_KEYWORD kModes[] = {
    {"no", PROTECT_OFF},
    {"non_member", PROTECT_NON_MEMBER},
    {"ht20", PROTECT_HT20},
    {"erp", PROTECT_ERP},
    {"non_ht_mixmode", PROTECT_NON_HT_MIX},
    {"longnav", PROTECT_LONG_NAV},
    {"rdg", PROTECT_LONG_NAV},
    {"gf", PROTECT_GF},
    {"rifs", PROTECT_RIFS},
    {"force_rts", PROTECT_FORCE_RTS},
};

static u32 protection_mode_of(const char *text) // returns 0 if the text is not in kModes
{
    for (const PROTECT_KEYWORD &keyword : kModes)
        if (std::strcmp(keyword.text, text) == 0)
            return keyword.mode;
    return 0;
}

static bool print_protection_usage()
{
    LOG(LOG_CFG, LOG_ERROR, "Usage: \niwpriv vn0 set protect=[wdev_idx]-[mode]+...\n");
    LOG(LOG_CFG, LOG_ERROR, "       mode: [erp|no|non_member|ht20|non_ht_mixmode|longnav|gf|rifs|rdg|force_rts]\n");
    return false;
}

// Sets the protection of an interface. text: "1-erp+gf", the interface's index in wdev_list and then modes from kModes.
static bool set_manual_protect(VSMP_ADAPTER *pAd, char *text)
{
    if (!text || !*text)
        return print_protection_usage();
    char *modes = std::strchr(text, '-');
    if (modes)
        *modes++ = 0;
    const u32 slot = u32(os_str_tol(text, nullptr, 10));
    WDEV *wdev = wdev_at(pAd, slot);
    if (!wdev) {
        LOG(LOG_CFG, LOG_ERROR, " -no wdev_idx: 0x%x [ERROR 2]\n", slot);
        return print_protection_usage();
    }

    char *words[16];
    const u32 num = modes ? split_text(modes, "+", words) : 0;
    u32 asked = 0;
    for (u32 i = 0; i < num; i++) {
        const u32 mode = i < std::size(words) ? protection_mode_of(words[i]) : 0;
        if (!mode) {
            LOG(LOG_CFG, LOG_ERROR, " -no mode [ERROR 3]\n");
            return print_protection_usage();
        }
        asked |= mode;
    }
    const u32 before = std::exchange(wdev->asked.ManualProtect, asked);
    LOG(LOG_CFG, LOG_OFF, " <<< manual trigger >>>\n HWFLAG_ID_UPDATE_PROTECT\n");
    LOG(LOG_CFG, LOG_OFF, "   -- wdev_%d->protection: 0x%08x\n", slot, asked);
    if (HwCtrlUpdateProtect(pAd) == STATUS_OK)
        return true;
    wdev->asked.ManualProtect = before;
    return false;
}

// Makes a band detect when its secondary channel is busy. text: "band-width", two hexadecimal numbers. The width is an
// index of kBusyBits.
static bool set_cca_en(VSMP_ADAPTER *pAd, char *text)
{
    static constexpr u32 kBusyBits[] = {0x00020002, 0x00040004};
    constexpr u32 band_cca[] = {0x10618, 0x10818}, common = 0x21000;
    s32 args[2];
    if (parse_number_list(text, args, "-", 16) != std::size(args) || u8(args[1]) >= std::size(kBusyBits))
        return false;
    const u8 width = u8(args[1]);
    const u32 reg = band_cca[u8(args[0]) != 0], cca = reg_read(pAd, reg) | kBusyBits[width];
    LOG(LOG_CFG, LOG_OFF, "%s: sec_bw = %x, reg[0x%08x] = 0x%x\n", __func__, width, reg, cca);
    reg_write(pAd, reg, cca);
    const u32 both = (reg_read(pAd, common) & ~0x10u) | 0x200000;
    reg_write(pAd, common, both);
    LOG(LOG_CFG, LOG_OFF, "%s: reg[0x%08x] = 0x%x\n", __func__, common, both);
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"protect", set_manual_protect},
    {"cca_en", set_cca_en},
};
const COMMAND_FILE protect_cmds{.set = kSet};
