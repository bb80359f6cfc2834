// Private commands that fix a station's rate, or select the algorithm of rate adaptation.
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_wtbl.h"
#include "ql_wifi/hw_ctrl/radio/rate_adapt.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/mac/tx_rate.h"
#include "ql_wifi/mac/wtbl.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

namespace {

enum Field { Wcid, Mode, Bw, Mcs, VhtNss, Sgi, Preamble, Stbc, Ldpc, SpeEn, Is5G, FIELD_NUM };
struct FixedRate {
    s32 number[FIELD_NUM];
    s32 operator[](Field field) const { return number[field]; }
};

constexpr s32 RATE_ALG_MAX = 4;

// Returns an error message, or null if the request is valid. Negative numbers are invalid, because they exceed every
// limit as unsigned numbers.
const char *find_rate_error(VSMP_ADAPTER *pAd, const FixedRate &rate)
{
    constexpr u8 mcs_num[] = {4, 8, 33, 33, 10}; // number of MCS values, by MODE_*
    if (u32(rate[Wcid]) >= HcGetMaxStaNum(pAd))
        return "WCID exceed pAd->MaxUcastEntryNum!\n";
    if (u32(rate[Mode]) >= std::size(mcs_num))
        return "Unknow Mode!\n";
    if (u32(rate[Bw]) >= 5)
        return "Unknow BW!\n";
    if (u32(rate[Mcs]) >= mcs_num[rate[Mode]])
        return "Unknow MCS!\n";
    if (rate[Mode] == MODE_VHT && (rate[VhtNss] < 1 || rate[VhtNss] > 4))
        return "Unknow VhtNss!\n";
    return nullptr;
}

void print_fixed_rate_usage(bool fallback)
{
    constexpr const char *lines[] = {
        "[WCID]Wireless Client ID\n",           "[Mode]CCK=0, OFDM=1, HT=2, GF=3, VHT=4\n",
        "[BW]BW20=0, BW40=1, BW80=2,BW160=3\n", "[MCS]CCK=0~4, OFDM=0~7, HT=0~32, VHT=0~9\n",
        "[VhtNss]VHT=1~4, Other=ignore\n",      "[Preamble]Long=0, Other=Short\n",
    };
    LOG(LOG_ANY, LOG_OFF,
        fallback
            ? "iwpriv vn0 set FixedRateFallback=[WCID]-[Mode]-[BW]-[MCS]-[VhtNss]-[SGI]-[Preamble]-[STBC]-[LDPC]-"
              "[SPE_EN]-[is5G]\n"
            : "iwpriv vn0 set FixedRate=[WCID]-[Mode]-[BW]-[MCS]-[VhtNss]-[SGI]-[Preamble]-[STBC]-[LDPC]-[SPE_EN]\n");
    for (const char *line : lines)
        LOG(LOG_ANY, LOG_OFF, line);
}

// Fills all eight rates of the station's entry in the chip with the fixed rate. Also switches rate adaptation off for
// all BSSs. Only used if the firmware doesn't choose the rates.
void set_fixed_rate_and_stop_adaptation(VSMP_ADAPTER *pAd, const FixedRate &rate, u8 stbc)
{
    for (MBSS_ENTRY &bss : bss_list(pAd))
        bss.wdev.bAutoTxRateSwitch = 0;

    const u8 nsts = get_nsts_by_mcs(rate[Mode], rate[Mcs], stbc, rate[VhtNss]);
    const u32 code = tx_rate_to_tmi_rate(rate[Mode], rate[Mcs], nsts, stbc, rate[Preamble] == 0);
    const u32 rates[RATE_TABLE_SIZE] = {code, code, code, code, code, code, code, code};
    const TX_CAP_INFO cap{.ShortGi = rate[Sgi] != 0, .Bw = u8(rate[Bw]), .Ldpc = u8(rate[Ldpc] ? 3 : 0)};
    QlAsicTxCapAndRateTableUpdate(pAd, rate[Wcid], &cap, rates, rate[SpeEn] != 0);
}

// Sets a station's fixed rate. False: there is no such station, or the firmware refuses the rate.
bool apply_fixed_rate_request(VSMP_ADAPTER *pAd, const FixedRate &rate, bool fallback)
{
    MAC_TABLE_ENTRY *entry = &pAd->MacTab.Content[rate[Wcid]];
    if (entry->EntryType == ENTRY_TYPE_FREE || !entry->wdev)
        return false;

    const bool vht = rate[Mode] == MODE_VHT;
    const TX_RATE_WORD rate_before = entry->HTPhyMode;
    const u32 last_before = entry->LastTxRate;
    const u8 automatic_before = entry->fgAutoTxRateSwitch;
    const RA_PARAM fixed_before = entry->FixedRate;
    const bool stbc = raStbcSettingCheck(rate[Stbc] != 0, rate[Mode], rate[Mcs], rate[VhtNss], 0, 0);
    entry->HTPhyMode = {.MCS = u16(vht ? rate[Mcs] + ((rate[VhtNss] - 1) << 4) : rate[Mcs]),
                        .ldpc = rate[Ldpc] != 0,
                        .BW = u16(rate[Bw] < 3 ? rate[Bw] : 3),
                        .ShortGI = rate[Sgi] != 0,
                        .STBC = stbc,
                        .MODE = u16(rate[Mode])};
    entry->LastTxRate = pAd->LastTxRate = rate_bits(entry->HTPhyMode);

    if (!pAd->chipCap.fw_rate_adapt) {
        set_fixed_rate_and_stop_adaptation(pAd, rate, stbc);
        return true;
    }
    entry->fgAutoTxRateSwitch = 0;
    entry->FixedRate = {.Type = fallback ? RA_PARAM_FIXED_RATE_WITH_FALLBACK : RA_PARAM_FIXED_RATE,
                        .Mode = u8(rate[Mode]),
                        .Bw = u8(rate[Bw]),
                        .Mcs = u8(rate[Mcs]),
                        .VhtNss = u8(rate[VhtNss]),
                        .ShortGi = rate[Sgi] != 0,
                        .Preamble = rate[Preamble] == 0,
                        .Stbc = stbc,
                        .Ldpc = u8(rate[Ldpc] ? 3 : 0),
                        .SpeEn = rate[SpeEn] != 0,
                        .Is5G = rate[Is5G] != 0};
    if (send_ra_param_and_wait(pAd, entry, &entry->FixedRate) == STATUS_OK)
        return true;
    entry->HTPhyMode = rate_before;
    entry->LastTxRate = pAd->LastTxRate = last_before;
    entry->fgAutoTxRateSwitch = automatic_before;
    entry->FixedRate = fixed_before;
    return false;
}

bool handle_fixed_rate_command(VSMP_ADAPTER *pAd, char *value, bool fallback, const char *caller)
{
    if (!value || !*value) {
        dump_wtbl_info(pAd, 0);
        return true;
    }
    FixedRate rate{};
    const u32 wanted = fallback ? FIELD_NUM : FIELD_NUM - 1;
    const bool complete = parse_number_list(value, {rate.number, wanted}) == wanted;
    LOG(LOG_ANY, LOG_OFF,
        "%s():WCID = %d, Mode = %d, BW = %d, MCS = %d, VhtNss = %d\n\t\t\t\tSGI = %d, Preamble = %d, STBC = %d, LDPC = "
        "%d, SpeEn = %d\n",
        caller, rate[Wcid], rate[Mode], rate[Bw], rate[Mcs], rate[VhtNss], rate[Sgi], rate[Preamble], rate[Stbc],
        rate[Ldpc], rate[SpeEn]);
    if (const char *wrong = complete ? find_rate_error(pAd, rate) : "Format Error!\n") {
        LOG(LOG_ANY, LOG_OFF, wrong);
        print_fixed_rate_usage(fallback);
        return false;
    }

    down(pAd->AutoRateLock);
    const bool applied = apply_fixed_rate_request(pAd, rate, fallback);
    up(pAd->AutoRateLock);
    dump_wtbl_info(pAd, rate[Wcid]);
    return applied;
}

bool Set_Fixed_Rate_Proc(VSMP_ADAPTER *pAd, char *value)
{
    return handle_fixed_rate_command(pAd, value, false, __func__);
}
bool Set_Fixed_Rate_With_FallBack_Proc(VSMP_ADAPTER *pAd, char *value)
{
    return handle_fixed_rate_command(pAd, value, true, __func__);
}

bool Set_RateAlg_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const s32 alg = value ? os_str_tol(value, nullptr, 10) : -1;
    const bool known = alg >= 0 && alg <= RATE_ALG_MAX;
    if (known && alg != pAd->RateAlg) {
        pAd->RateAlg = u8(alg);
        for (MAC_TABLE_ENTRY &entry : pAd->MacTab.Content)
            entry.TxRateAlg = alg;
    }
    LOG(LOG_ANY, LOG_OFF, "%s: Set Alg = %d\n", __func__, pAd->RateAlg);
    return known;
}

} // namespace

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"RateAlg", Set_RateAlg_Proc},
    {"FixedRate", Set_Fixed_Rate_Proc},
    {"FixedRateFallback", Set_Fixed_Rate_With_FallBack_Proc},
};
const COMMAND_FILE rate_cmds{.set = kSet};
