#include "ql_wifi/embedded/security/sec_pmf_cfg.h"

#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/profile/profile_keys.h"
#include "ql_wifi/records/private_commands.h"

#include <algorithm>

static bool set_pmf_option(VSMP_ADAPTER *pAd, const char *text, u8 PMF_CONFIG::*field, const char *line)
{
    MBSS_ENTRY *bss = bss_of_request(pAd);
    if (!bss || !text || !text[0])
        return false;
    const u8 wanted = bss->wdev.SecConfig.PmfCfg.*field = parse_decimal(text) != 0;
    LOG(LOG_PMF, LOG_ERROR, line, pAd->OS_Handle->ioctl_if, wanted);
    return true;
}

bool Set_PMFMFPC_Proc(VSMP_ADAPTER *pAd, char *text)
{
    return set_pmf_option(pAd, text, &PMF_CONFIG::Desired_MFPC, "[PMF]Set_PMFMFPC_Proc:: apidx=%d, Desired MFPC=%d\n");
}

bool Set_PMFMFPR_Proc(VSMP_ADAPTER *pAd, char *text)
{
    return set_pmf_option(pAd, text, &PMF_CONFIG::Desired_MFPR, "[PMF]Set_PMFMFPR_Proc:: apidx=%d, Desired MFPR=%d\n");
}

bool Set_PMFSHA256_Proc(VSMP_ADAPTER *pAd, char *text)
{
    return set_pmf_option(pAd, text, &PMF_CONFIG::Desired_PMFSHA256,
                          "[PMF]Set_PMFSHA256_Proc:: apidx=%d, Desired PMFSHA256=%d\n");
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"PMFMFPC", Set_PMFMFPC_Proc},
    {"PMFMFPR", Set_PMFMFPR_Proc},
    {"PMFSHA256", Set_PMFSHA256_Proc},
};
const COMMAND_FILE sec_pmf_cmds{.set = kSet};

void vsmp_read_pmf_parameters_from_file(VSMP_ADAPTER *pAd, char *value, const char *text)
{
    const u32 num = pAd->ApCfg.BssidNum;
    for (u32 i = 0; i < num; i++) {
        PMF_CONFIG &pmf = pAd->ApCfg.MBSSID[i].wdev.SecConfig.PmfCfg;
        pmf.Desired_MFPC = pmf.Desired_MFPR = pmf.Desired_PMFSHA256 = FALSE;
    }

    // The profile keys have the same names and handlers as the private commands.
    for (const PRIV_CMD_ENTRY &key : kSet) {
        if (!VSMPGetKeyParameter(key.keyword, value, PROFILE_VALUE_SIZE, text, KEEP_SPACES))
            continue;
        const VALUE_LIST values = split_values(value);
        for (u32 i = 0; i < std::min(values.num, num); i++) {
            const ScopedRequestTarget bss(pAd, i ? IOCTL_IF_TYPE_MBSS : IOCTL_IF_TYPE_MAIN, i);
            key.handler(pAd, skip_blanks(values.at[i]));
        }
    }
}
