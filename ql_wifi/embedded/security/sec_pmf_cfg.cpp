#include "ql_wifi/embedded/security/sec_pmf_cfg.h"

#include "ql_wifi/embedded/common/profile/profile_keys.h"

#include <algorithm>

// The BSS is the one that the command is for; null when that is none.
static PMF_CONFIG *bss_of_request(VSMP_ADAPTER *pAd)
{
    const u8 bss = pAd->OS_Handle->ioctl_if;
    return bss < pAd->ApCfg.BssidNum ? &pAd->ApCfg.MBSSID[bss].wdev.SecConfig.PmfCfg : nullptr;
}

static int set_desired(VSMP_ADAPTER *pAd, const char *text, u8 PMF_CONFIG::*field)
{
    PMF_CONFIG *pmf = bss_of_request(pAd);
    if (!pmf || !text || !text[0])
        return FALSE;
    pmf->*field = profile_number(text) != 0;
    return TRUE;
}

int Set_PMFMFPC_Proc(VSMP_ADAPTER *pAd, char *text)
{
    if (!set_desired(pAd, text, &PMF_CONFIG::Desired_MFPC))
        return FALSE;
    LOG(LOG_PMF, LOG_ERROR, "[PMF]%s:: apidx=%d, Desired MFPC=%d\n", __func__, pAd->OS_Handle->ioctl_if,
        bss_of_request(pAd)->Desired_MFPC);
    return TRUE;
}

int Set_PMFMFPR_Proc(VSMP_ADAPTER *pAd, char *text)
{
    if (!set_desired(pAd, text, &PMF_CONFIG::Desired_MFPR))
        return FALSE;
    LOG(LOG_PMF, LOG_ERROR, "[PMF]%s:: apidx=%d, Desired MFPR=%d\n", __func__, pAd->OS_Handle->ioctl_if,
        bss_of_request(pAd)->Desired_MFPR);
    return TRUE;
}

int Set_PMFSHA256_Proc(VSMP_ADAPTER *pAd, char *text)
{
    if (!set_desired(pAd, text, &PMF_CONFIG::Desired_PMFSHA256))
        return FALSE;
    LOG(LOG_PMF, LOG_ERROR, "[PMF]%s:: apidx=%d, Desired PMFSHA256=%d\n", __func__, pAd->OS_Handle->ioctl_if,
        bss_of_request(pAd)->Desired_PMFSHA256);
    return TRUE;
}

const PRIV_CMD_ENTRY sec_pmf_set_cmds[] = {
    {"PMFMFPC", Set_PMFMFPC_Proc},
    {"PMFMFPR", Set_PMFMFPR_Proc},
    {"PMFSHA256", Set_PMFSHA256_Proc},
    {},
};

void vsmp_read_pmf_parameters_from_file(VSMP_ADAPTER *pAd, char *value, const char *text)
{
    const u32 num = pAd->ApCfg.BssidNum;
    for (u32 i = 0; i < num; i++) {
        PMF_CONFIG &pmf = pAd->ApCfg.MBSSID[i].wdev.SecConfig.PmfCfg;
        pmf.Desired_MFPC = pmf.Desired_MFPR = pmf.Desired_PMFSHA256 = FALSE;
    }

    for (const PRIV_CMD_ENTRY *key = sec_pmf_set_cmds; key->keyword; key++) { // keys and commands have the same names
        if (!VSMPGetKeyParameter(key->keyword, value, PROFILE_VALUE_SIZE, text, KEEP_SPACES))
            continue;
        const VALUE_LIST values = split_values(value);
        for (u32 i = 0; i < std::min(values.num, num); i++) {
            const RequestFor bss(pAd, i ? IOCTL_IF_TYPE_MBSS : IOCTL_IF_TYPE_MAIN, i);
            key->handler(pAd, skip_blanks(values.at[i]));
        }
    }
}
