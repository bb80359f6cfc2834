// Private commands that control the transmit power features of the firmware, and print the power tables of the driver.
#include "ql_wifi/embedded/common/commands/value_cmds.h"
#include "ql_wifi/embedded/common/power/tx_power_cfg.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

#include <algorithm>
#include <cstring>

// --- features that are switched on or off ---------------------------------------------------------------------------
// Reads a switch, which is 0 or 1. value: one character; a letter counts as 0.
static bool parse_on_off_argument(const char *value, const char *caller, u8 *on)
{
    if (!*value) {
        LOG(LOG_ANY, LOG_ERROR, "%s: No parameters!! \n", caller);
        return false;
    }
    if (value[1]) {
        LOG(LOG_ANY, LOG_ERROR, "%s: Wrong parameter format!! \n", caller);
        LOG(LOG_ANY, LOG_ERROR, "%s: Please use input format like X (X = 0,1)!! \n", caller);
        return false;
    }
    *on = u8(os_str_tol(value, nullptr, 10));
    if (*on > 1)
        LOG(LOG_ANY, LOG_ERROR, "%s: Please input 1(Enable) or 0(Disable)!! \n", caller);
    return *on <= 1;
}

static bool find_band_of_request(VSMP_ADAPTER *pAd, const char *caller, u8 *band)
{
    const WDEV *wdev = wdev_of_request(pAd);
    if (!wdev)
        return false;
    *band = HcGetBandByWdev(wdev);
    LOG(LOG_ANY, LOG_OFF, "%s: BandIdx = %d \n", caller, *band);
    return true;
}

// Switches a power feature of the band on or off. Stores the setting even if the command can't be sent, because the
// next start of the card or interface sends the setting again.
template <auto Field, bool (*SendCommand)(VSMP_ADAPTER *, u8 on, u8 band)>
static bool set_band_power_feature_enabled(VSMP_ADAPTER *pAd, const char *value, const char *caller, const char *line)
{
    u8 band, on;
    if (!find_band_of_request(pAd, caller, &band) || !parse_on_off_argument(value, caller, &on))
        return false;
    LOG(LOG_CFG, LOG_OFF, line, caller, on);
    (Field(pAd))[band] = on;
    return SendCommand(pAd, on, band);
}

template <bool (*SendCommand)(VSMP_ADAPTER *, u8 on)>
static bool set_card_power_feature_enabled(VSMP_ADAPTER *pAd, const char *value, const char *caller, const char *line)
{
    u8 on;
    if (!parse_on_off_argument(value, caller, &on))
        return false;
    LOG(LOG_CFG, LOG_OFF, line, caller, on);
    return SendCommand(pAd, on);
}

static u8 *sku_enable_flags(VSMP_ADAPTER *pAd) { return pAd->CommonCfg.TxPowerSKUEn; }
static u8 *percent_enable_flags(VSMP_ADAPTER *pAd) { return pAd->CommonCfg.TxPowerPercentEn; }
static u8 *back_off_enable_flags(VSMP_ADAPTER *pAd) { return pAd->BfBackOffOn; }
static u8 *edcca_enable_flags(VSMP_ADAPTER *pAd) { return pAd->CommonCfg.EDCCACtrl; }
static bool send_edcca_enabled(VSMP_ADAPTER *pAd, u8 on, u8 band) { return EDCCACtrlCmd(pAd, band, on); }

static bool SetSKUCtrl(VSMP_ADAPTER *pAd, char *value)
{
    return set_band_power_feature_enabled<sku_enable_flags, TxPowerSKUCtrl>(pAd, value, __func__,
                                                                            "%s: TxPowerSKUEn = %d \n");
}
static bool SetPercentageCtrl(VSMP_ADAPTER *pAd, char *value)
{
    return set_band_power_feature_enabled<percent_enable_flags, TxPowerPercentCtrl>(pAd, value, __func__,
                                                                                    "%s: TxPowerPercentEn = %d \n");
}
static bool SetBfBackoffCtrl(VSMP_ADAPTER *pAd, char *value)
{
    return set_band_power_feature_enabled<back_off_enable_flags, TxPowerBfBackoffCtrl>(pAd, value, __func__,
                                                                                       "%s: TxBFBackoffEn = %d \n");
}
static bool SetEDCCACtrl(VSMP_ADAPTER *pAd, char *value)
{
    return set_band_power_feature_enabled<edcca_enable_flags, send_edcca_enabled>(pAd, value, __func__,
                                                                                  "%s: EDCCACtrl = %d \n");
}
static bool SetPowerUpperBoundCtrl(VSMP_ADAPTER *pAd, char *value)
{
    return set_card_power_feature_enabled<TxPowerBoundCtrl>(pAd, value, __func__, "%s: PwrUppBound = %d \n");
}
static bool SetTxPowerInfo(VSMP_ADAPTER *pAd, char *value)
{
    return set_card_power_feature_enabled<TxPowerShowInfo>(pAd, value, __func__, "%s: TxPowerInfoEn = %d \n");
}
static bool SetTOAECtrl(VSMP_ADAPTER *pAd, char *value)
{
    return set_card_power_feature_enabled<TOAECtrlCmd>(pAd, value, __func__, "%s: TOAECtrl = %d \n");
}

static bool ShowEDCCAStatus(VSMP_ADAPTER *pAd, char *)
{
    LOG(LOG_CFG, LOG_OFF, "%s: EDCCACtrl[Band0] = %d \n", __func__, pAd->CommonCfg.EDCCACtrl[0]);
    LOG(LOG_CFG, LOG_OFF, "%s: EDCCACtrl[Band1] = %d \n", __func__, pAd->CommonCfg.EDCCACtrl[1]);
    return true;
}

// --- features with several numbers ----------------------------------------------------------------------------------
// Reads the numbers of a command, and converts each to the type of its field. Missing numbers are 0. Surplus numbers
// are ignored, and an error is logged for each.
template <class... Field>
static bool parse_colon_separated_numbers(const char *value, const char *caller, Field &...fields)
{
    if (!*value) {
        LOG(LOG_ANY, LOG_ERROR, "%s: No parameters!! \n", caller);
        return false;
    }
    s32 numbers[sizeof...(fields)] = {};
    parse_number_list(value, numbers, ":");
    const s32 *next = numbers;
    ((fields = Field(*next++)), ...);
    for (s64 given = 1 + std::count(value, value + std::strlen(value), ':'); given > s64(sizeof...(fields)); given--)
        LOG(LOG_ANY, LOG_ERROR, "%s: set wrong parameters\n", caller);
    return true;
}

static bool SetRfTxAnt(VSMP_ADAPTER *pAd, char *value)
{
    constexpr u32 five_digits = 9;
    u8 enable, wf0, wf1, wf2, wf3;
    if (*value && std::strlen(value) != five_digits) {
        LOG(LOG_ANY, LOG_ERROR, "%s: Wrong parameter format!! \n", __func__);
        LOG(LOG_ANY, LOG_ERROR, "%s: Please use input format like X:X:X:X:X (X = 0,1) !! \n", __func__);
        return false;
    }
    if (!parse_colon_separated_numbers(value, __func__, enable, wf0, wf1, wf2, wf3))
        return false;
    LOG(LOG_CFG, LOG_OFF, "%s: TxAntCtrlEn = %d, WIFI_En(0:1:2:3) = %d:%d:%d:%d \n", __func__, enable, wf0, wf1, wf2,
        wf3);
    return TxPowerRfTxAnt(pAd, enable, wf0, wf1, wf2, wf3);
}

static bool SetMUTxPower(VSMP_ADAPTER *pAd, char *value)
{
    u8 band, force, power;
    if (!find_band_of_request(pAd, __func__, &band) || !parse_colon_separated_numbers(value, __func__, force, power))
        return false;
    LOG(LOG_CFG, LOG_OFF, "%s: Force: %d, MUPower: %d \n", __func__, force, power);
    return MUPowerCtrlCmd(pAd, force, power, band);
}

static bool SetBFNDPATxDCtrl(VSMP_ADAPTER *pAd, char *value)
{
    u8 is_manual, tx_mode, rate, bw, power_offset;
    if (!parse_colon_separated_numbers(value, __func__, is_manual, tx_mode, rate, bw, power_offset))
        return false;
    LOG(LOG_CFG, LOG_OFF,
        "%s: fgNDPA_ManualMode = %d, ucNDPA_TxMode = %d, ucNDPA_Rate = %d, ucNDPA_BW = %d, ucNDPA_PowerOffset = %d \n",
        __func__, is_manual, tx_mode, rate, bw, power_offset);
    return BFNDPATxDCtrlCmd(pAd, is_manual, tx_mode, rate, bw, power_offset);
}

static bool SetThermalManualCtrl(VSMP_ADAPTER *pAd, char *value)
{
    u8 is_manual;
    s8 temperature;
    if (!parse_colon_separated_numbers(value, __func__, is_manual, temperature))
        return false;
    LOG(LOG_CFG, LOG_OFF, "%s: fgManualMode: %d, cTemperature: %d \n", __func__, is_manual, temperature);
    return TemperatureCtrl(pAd, is_manual, temperature);
}

// --- power limits of the board maker --------------------------------------------------------------------------------
static void print_labelled_values(const char *name, std::span<const u8> values)
{
    LOG_PIECE(LOG_POWER, LOG_OFF, name);
    for (const u8 value : values)
        LOG_PIECE(LOG_POWER, LOG_OFF, "%d ", value);
    LOG_PIECE(LOG_POWER, LOG_OFF, "\n");
}

static void print_power_limit_channels(const POWER_ROW &row)
{
    LOG(LOG_POWER, LOG_OFF, "start ch = %d, ch->num = %d\n", row.StartChannel, row.num);
    LOG(LOG_POWER, LOG_OFF, "Band: %d \n", row.band);
    print_labelled_values("Channel: ", {row.Channel, row.num});
}

static bool SetSKUInfo(VSMP_ADAPTER *pAd, char *)
{
    LOG(LOG_POWER, LOG_OFF, "SKU table index: %d \n", pAd->SkuTableIdx);
    for (const POWER_ROW &row : ListEach<&POWER_ROW::list>(&pAd->SingleSkuPwrList)) {
        const SINGLE_SKU_CH_POWER::Limits &limits = static_cast<const SINGLE_SKU_CH_POWER &>(row).limits;
        print_power_limit_channels(row);
        print_labelled_values("CCK: ", limits.CCK);
        print_labelled_values("OFDM: ", limits.OFDM);
        print_labelled_values("VHT20: ", limits.VHT20);
        print_labelled_values("VHT40: ", limits.VHT40);
        print_labelled_values("VHT80: ", limits.VHT80);
        print_labelled_values("VHT160: ", limits.VHT160);
        print_labelled_values("PwrTxStreamDelta: ", limits.PwrTxStreamDelta);
        print_labelled_values("PwrTxNSSDelta: ", limits.PwrTxNSSDelta);
    }
    return true;
}

static bool SetBFBackoffInfo(VSMP_ADAPTER *pAd, char *)
{
    LOG(LOG_POWER, LOG_OFF, "BF Backof table index: %d \n", pAd->SkuTableIdx);
    for (const POWER_ROW &row : ListEach<&POWER_ROW::list>(&pAd->BfBackOffPwrList)) {
        print_power_limit_channels(row);
        print_labelled_values("Max Power: ", static_cast<const BF_BACKOFF_CH_POWER &>(row).limits.MaxPower);
    }
    return true;
}

// --- power offsets that the firmware reported, by rate and number of streams ----------------------------------------
static constexpr const char *kCompensated[TX_POWER_COMP_NUM] = {
    "CCK_1M2M", "CCK5M11M",   "OFDM6M9M",   "OFDM12M18M", "OFDM24M36M", "OFDM48M",  "OFDM54M",
    "HT20M0",   "HT20M32",    "HT20M1M2",   "HT20M3M4",   "HT20M5",     "HT20M6",   "HT20M7",
    "HT40M0",   "HT40M32",    "HT40M1M2",   "HT40M3M4",   "HT40M5",     "HT40M6",   "HT40M7",
    "VHT20M0",  "VHT20M1M2",  "VHT20M3M4",  "VHT20M5M6",  "VHT20M7",    "VHT20M8",  "VHT20M9",
    "VHT40M0",  "VHT40M1M2",  "VHT40M3M4",  "VHT40M5M6",  "VHT40M7",    "VHT40M8",  "VHT40M9",
    "VHT80M0",  "VHT80M1M2",  "VHT80M3M4",  "VHT80M5M6",  "VHT80M7",    "VHT80M8",  "VHT80M9",
    "VHT160M0", "VHT160M1M2", "VHT160M3M4", "VHT160M5M6", "VHT160M7",   "VHT160M8", "VHT160M9",
};

static bool SetTxPowerCompInfo(VSMP_ADAPTER *pAd, char *)
{
    constexpr char thick[] = "============================================================================= \n";
    constexpr char thin[] = "----------------------------------------------------------------------------- \n";
    static_assert(sizeof thick == 80 && sizeof thin == 80);
    constexpr const char *heads[HDEV_BAND_NUM] = {
        "\33[32m         Band0        (1SS,2SS,3SS,4SS)                                  \n\33[0m",
        "\33[32m         Band1         (1SS,2SS,3SS,4SS)                                 \n\33[0m",
    };
    LOG(LOG_FW, LOG_OFF, thick);
    LOG(LOG_FW, LOG_OFF, "                       Tx Power Compenstation Info                            \n");
    LOG(LOG_FW, LOG_OFF, thick);
    for (u32 band = 0; band < HDEV_BAND_NUM; band++) {
        LOG_PIECE(LOG_FW, LOG_OFF, heads[band]);
        for (u32 i = 0; i < TX_POWER_COMP_NUM; i++) {
            const s8(&power)[4] = pAd->TxPowerCompTable[band][i];
            LOG(LOG_FW, LOG_OFF, "         %-11s : %3d, %3d, %3d, %3d                                          \n",
                kCompensated[i], power[0], power[1], power[2], power[3]);
        }
        LOG(LOG_FW, LOG_OFF, thin);
    }
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"SKUCtrl", SetSKUCtrl},
    {"PercentageCtrl", SetPercentageCtrl},
    {"BFBackoffCtrl", SetBfBackoffCtrl},
    {"EDCCACtrl", SetEDCCACtrl},
    {"PowerUppeBoundCtrl", SetPowerUpperBoundCtrl},
    {"TxPowerInfo", SetTxPowerInfo},
    {"TOAECtrl", SetTOAECtrl},
    {"RFTxAnt", SetRfTxAnt},
    {"MUTxPower", SetMUTxPower},
    {"BFNDPATxDCtrl", SetBFNDPATxDCtrl},
    {"ThermalManualMode", SetThermalManualCtrl},
    {"SKUInfo", SetSKUInfo},
    {"BFBackoffInfo", SetBFBackoffInfo},
    {"TxPowerCompInfo", SetTxPowerCompInfo},
};
static constexpr PRIV_CMD_ENTRY kShow[] = {{"EDCCAStatus", ShowEDCCAStatus}};
const COMMAND_FILE tx_power_cmds{.set = kSet, .show = kShow};
