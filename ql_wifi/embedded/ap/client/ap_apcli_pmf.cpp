#include "ql_wifi/embedded/ap/client/ap_apcli_pmf.h"

#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

// Returns the security settings of the link that a command was sent to. Null: the text is empty, or the command was not
// sent to a link.
static SEC_CONFIG *link_security_of_request(VSMP_ADAPTER *pAd, const char *text)
{
    APCLI_ENTRY *link = text && text[0] ? link_of_request(pAd) : nullptr;
    return link ? &link->wdev.SecConfig : nullptr;
}

static bool is_nonzero_number(const char *text) { return os_str_tol(text, nullptr, 10) != 0; }

bool apply_pmf_settings(SEC_CONFIG &sec)
{
    PMF_CONFIG &pmf = sec.PmfCfg;
    const bool possible = sec.AuthMode & AKM_KIND_RSN && sec.PairwiseCipher & CIPHER_CCMP128;
    pmf.MFPC = possible && pmf.Desired_MFPC;
    pmf.MFPR = pmf.MFPC && pmf.Desired_MFPR;
    pmf.PMFSHA256 = pmf.MFPR || (possible && pmf.Desired_PMFSHA256);
    return possible || !pmf.Desired_MFPC;
}

// Switches one PMF setting on or off. text: the new value, 0 for off. line: the log text for the new value. handler:
// the name of the command's function, for the log.
static bool set_pmf_setting(VSMP_ADAPTER *pAd, const char *text, u8 PMF_CONFIG::*wish, const char *line,
                            const char *handler)
{
    SEC_CONFIG *sec = link_security_of_request(pAd, text);
    if (!sec)
        return false;
    PMF_CONFIG &pmf = sec->PmfCfg;
    pmf.*wish = is_nonzero_number(text);
    if (!apply_pmf_settings(*sec))
        LOG(LOG_CLIENT, LOG_ERROR, "[PMF]%s:: Security is not WPA2/WPA2PSK AES", handler);
    LOG(LOG_CLIENT, LOG_ERROR, line, handler, pmf.*wish);
    LOG(LOG_CLIENT, LOG_ERROR, "[PMF]%s:: MFPC=%d, MFPR=%d, SHA256=%d", handler, pmf.MFPC, pmf.MFPR, pmf.PMFSHA256);
    return true;
}

bool Set_ApCliPMFMFPC_Proc(VSMP_ADAPTER *pAd, char *text)
{
    return set_pmf_setting(pAd, text, &PMF_CONFIG::Desired_MFPC, "[PMF]%s:: Desired MFPC=%d", __func__);
}

bool Set_ApCliPMFMFPR_Proc(VSMP_ADAPTER *pAd, char *text)
{
    return set_pmf_setting(pAd, text, &PMF_CONFIG::Desired_MFPR, "[PMF]%s:: Desired MFPR=%d", __func__);
}

bool Set_ApCliPMFSHA256_Proc(VSMP_ADAPTER *pAd, char *text)
{
    SEC_CONFIG *sec = link_security_of_request(pAd, text);
    if (!sec)
        return false;
    sec->PmfCfg.Desired_PMFSHA256 = is_nonzero_number(text);
    LOG(LOG_CLIENT, LOG_ERROR, "[PMF]%s:: Desired PMFSHA256=%d", __func__, sec->PmfCfg.Desired_PMFSHA256);
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"ApCliPMFMFPC", Set_ApCliPMFMFPC_Proc},
    {"ApCliPMFMFPR", Set_ApCliPMFMFPR_Proc},
    {"ApCliPMFSHA256", Set_ApCliPMFSHA256_Proc},
};
const COMMAND_FILE apcli_pmf_cmds{.set = kSet};
