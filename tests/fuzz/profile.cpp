// Fuzzes the parser of profiles. An input is one profile, or the profiles of two bands with a zero byte between them.
// Seeds: profile.seeds
#include "board/board.h"

#include "ql_wifi/embedded/common/profile/cmm_profile.h"
#include "ql_wifi/embedded/common/profile/profile_merge.h"
#include "ql_wifi/embedded/common/profile/profile_text.h"
#include "ql_wifi/embedded/common/start_stop/user_cfg.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"

#include <cstring>

static void check(bool sound)
{
    if (!sound)
        __builtin_trap();
}

static void check_bss(const MBSS_ENTRY &bss)
{
    const SEC_CONFIG &sec = bss.wdev.SecConfig;
    check(bss.SsidLen <= 32 && bss.AccessControlList.Num <= std::size(bss.AccessControlList.Entry));
    check(sec.DefaultKeyId < 4 && sec.radius_srv_num <= 2 && sec.PSK[64] == 0);
    for (auto &key : sec.WepKey)
        check(key.KeyLen <= 16);
}

extern "C" int LLVMFuzzerTestOneInput(const u8 *data, std::size_t size)
{
    static Board board;
    static VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(board.kernel.device("vn0"));
    board.kernel.log.clear();

    // Copies each profile into a memory block of its own, and cuts it to the length that the driver reads from a file.
    const std::string both(reinterpret_cast<const char *>(data), size);
    const std::string first(both.c_str(), std::min<std::size_t>(std::strlen(both.c_str()), PROFILE_TEXT_SIZE - 1));
    std::string text(PROFILE_TEXT_SIZE, 0);
    if (first.size() < both.size()) {
        const std::string second = both.substr(first.size() + 1, PROFILE_TEXT_SIZE - 1);
        BAND_PROFILES bands = {{first.c_str(), second.c_str()}};
        if (merge_profiles(pAd, &bands, text.data()) != 0)
            return 0;
        check(std::strlen(text.c_str()) < PROFILE_TEXT_SIZE && bands.bss_num[0] && bands.bss_num[1]);
    } else {
        first.copy(text.data(), first.size());
    }

    UserCfgInit(pAd);
    VSMPSetProfileParameters(pAd, text.c_str());
    UserCfgExit(pAd);
    const AP_CFG &cfg = pAd->ApCfg;
    check(cfg.BssidNum >= 1 && cfg.BssidNum <= MAX_MBSSID_NUM);
    for (const MBSS_ENTRY &bss : cfg.MBSSID)
        check_bss(bss);
    return 0;
}
