#include "ql_wifi/chip/ql5290_cal.h"

#include "ql_wifi/hw_ctrl/access/chip_setup.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>
#include <span>

namespace {

// Centre frequencies in MHz for which DCOC results are stored, in the order of the results.
constexpr u16 K_AllFreq[] = {
    4980, 5805, 5905,                                     // 20 MHz
    5190, 5230, 5270, 5310, 5350, 5390, 5430, 5470, 5510, // 40 MHz
    5550, 5590, 5630, 5670, 5710, 5755, 5795, 5835, 5875, // 40 MHz
    5210, 5290, 5370, 5450, 5530, 5610, 5690, 5775, 5855, // 80 MHz
    2417, 2432, 2447, 2467,                               // 2.4 GHz
};
constexpr u32 K_ALL_SIZE = std::size(K_AllFreq), DPD_ALL_SIZE = 47;
constexpr std::span<const u16> K_A40Freq{K_AllFreq + 3, 18}, K_A80Freq{K_AllFreq + 21, 9};

constexpr std::array<u16, DPD_ALL_SIZE> list_dpd_frequencies()
{
    constexpr struct {
        u16 first, last;
    } ranges[] = {{4920, 4980}, {5040, 5080}, {5180, 5720}, {5745, 5905}, {2422, 2462}};
    std::array<u16, DPD_ALL_SIZE> list{};
    u32 used = 0;
    for (const auto &range : ranges) {
        for (u16 freq = range.first; freq <= range.last; freq += 20)
            list[used++] = freq;
    }
    return list;
}
constexpr std::array<u16, DPD_ALL_SIZE> DPD_AllFreq = list_dpd_frequencies();
static_assert(K_ALL_SIZE == 34 && DPD_AllFreq.back() == 2462);

constexpr u32 DPD_RECORDS_IN_FIRST_BUFFER = 36;
constexpr u32 CAL_OFFSET = 1024; // offset of the first DCOC result in the flash or in the file

constexpr u16 EEPROM_CAL_FLAGS = 0x52;
constexpr u16 CAL_RESTORE_DPD = 0x1, CAL_RESTORE_DCOC = 0x2;
constexpr u8 NO_CENTRE = 199;

constexpr u32 freq_of_5g_channel(u8 channel) { return 5000 + 5 * channel; }
constexpr bool has_two_segments(u8 bw) { return bw == BW_160 || bw == BW_8080; }
constexpr u32 distance(u32 a, u32 b) { return a > b ? a - b : b - a; }

s32 find_frequency_index(std::span<const u16> list, u32 freq)
{
    for (u32 i = 0; i < list.size(); i++) {
        if (list[i] == freq)
            return s32(i);
    }
    return -1;
}

bool has_cal_store(VSMP_ADAPTER *pAd, const char *caller)
{
    if (pAd->E2pAccessMode == E2P_FLASH_MODE || pAd->E2pAccessMode == E2P_BIN_MODE)
        return true;
    LOG(LOG_HW, LOG_TRACE, "%s : Currently not in FLASH or BIN MODE,return. ", caller);
    return false;
}

// True: the record contains no calibration result. All its bytes are 0, or all are 0xFF.
bool is_uncalibrated(std::span<const u8> record)
{
    const auto only = [record](u8 value) {
        return std::all_of(record.begin(), record.end(), [value](u8 byte) { return byte == value; });
    };
    return only(0) || only(0xFF);
}

// Frequency of the stored DCOC result that a channel uses. If has_record is false, no result is stored for the channel.
struct DcocFreq {
    u32 freq;
    bool has_record;
};
DcocFreq dcoc_record_freq(const CHANNEL_SWITCH_CFG &cfg, u8 segment_centre)
{
    const u8 centre = cfg.CentralChannel;
    if (!is_5g_channel(centre)) {
        constexpr u16 freqs[] = {2417, 2417, 2417, 2432, 2432, 2432, 2447, 2447, 2447, 2467, 2467, 2467, 2467, 2467};
        if (centre > 0)
            return {freqs[centre - 1], true};
        LOG(LOG_HW, LOG_ERROR, "%s() : can't find cent freq for CH %d , should not happen!!! ", "ql5290_apply_dcoc",
            centre);
        return {0, false};
    }
    const u32 freq = freq_of_5g_channel(has_two_segments(cfg.Bw) ? segment_centre : centre);
    switch (cfg.Bw) {
    case BW_20:
        if (centre == 161)
            return {5805, true};
        for (const u16 wide : K_A40Freq) {
            if (distance(wide, freq) <= 10)
                return {wide, true};
        }
        LOG(LOG_HW, LOG_ERROR, "%s : UNEXPECTED. FREQ[%d] CANT FIND LEGAL CHANNEL TO APPLY, PLEASE CHECK!! ",
            "ql5290_apply_dcoc", freq);
        return {freq, false};
    case BW_40:
    case BW_80:
        if (find_frequency_index(cfg.Bw == BW_40 ? K_A40Freq : K_A80Freq, freq) >= 0)
            return {freq, true};
        LOG(LOG_HW, LOG_ERROR, "%s : UNEXPECTED. FREQ[%d]@BW[%d] CANT FIND LEGAL CHANNEL TO APPLY, PLEASE CHECK!! ",
            "ql5290_apply_dcoc", freq, cfg.Bw);
        return {freq, false};
    default:
        return {freq, true};
    }
}

// freq: MHz. Returns the number of the calibration group that contains the frequency, or -1.
s32 ChannelFreqToGroup(u32 freq)
{
    constexpr struct {
        u32 first, last;
    } groups[] = {
        {0, 2484},    {4850, 5140}, {5145, 5250}, {5255, 5360}, {5365, 5470},
        {5475, 5580}, {5585, 5690}, {5695, 5800}, {5805, 5950},
    };
    for (u32 group = 0; group < std::size(groups); group++) {
        if (freq >= groups[group].first && freq <= groups[group].last)
            return s32(group);
    }
    LOG(LOG_HW, LOG_ERROR, "%s : Can't find group for [%d]. \n", __func__, freq);
    return -1;
}

u32 dpd_record_freq(const CHANNEL_SWITCH_CFG &cfg, u8 segment_centre)
{
    const u8 centre = has_two_segments(cfg.Bw) ? segment_centre : cfg.CentralChannel;
    if (!is_5g_channel(cfg.CentralChannel))
        return centre <= 4 ? 2422 : centre <= 9 ? 2442 : 2462;
    if (cfg.Bw == BW_20)
        return freq_of_5g_channel(centre);

    // A wider channel uses the result of the 20 MHz channel just above its centre. If that channel belongs to another
    // calibration group, the channel just below the centre is used.
    const u32 freq = freq_of_5g_channel(centre);
    const s32 group = ChannelFreqToGroup(freq), above = ChannelFreqToGroup(freq + 10);
    if (group == above)
        return freq_of_5g_channel(centre + 2);
    LOG(LOG_HW, LOG_TRACE, "==== Different Group Central %d @ group %d Central+10 @ group %d !! ", centre, group,
        above);
    return freq_of_5g_channel(centre - 2);
}

// Logs which stored result is restored for one segment of a 160 or 80+80 MHz channel.
void log_160mhz_cal_restore(const char *caller, const CHANNEL_SWITCH_CFG &cfg, u8 segment_centre, u32 freq, u32 offset)
{
    LOG(LOG_HW, LOG_ERROR, "%s() : reload 160 Central CH [%d] BW [%d] from cetral freq [%d]  offset [%lx] ", caller,
        segment_centre, cfg.Bw, freq, offset);
}

CAL_TARGET cal_target_of(const CHANNEL_SWITCH_CFG &cfg, u8 segment_centre, u8 is_secondary, u32 freq)
{
    return {.Freq = u16(freq),
            .CentralChannel = has_two_segments(cfg.Bw) ? segment_centre : cfg.CentralChannel,
            .Bw = cfg.Bw,
            .Is5G = is_5g_channel(cfg.CentralChannel),
            .IsSecBW80 = is_secondary};
}

using Restore = void(VSMP_ADAPTER *, const CHANNEL_SWITCH_CFG &, u8 segment_centre, u8 is_secondary);

void for_each_segment(VSMP_ADAPTER *pAd, const CHANNEL_SWITCH_CFG &cfg, Restore restore)
{
    u8 primary = 0, secondary = 0;
    if (cfg.Bw == BW_160) {
        find_both_central_for_bw160(cfg.ControlChannel, cfg.CentralChannel, &primary, &secondary);
    } else if (cfg.Bw == BW_8080) {
        const u32 to_first = distance(cfg.ControlChannel, cfg.CentralChannel);
        const u32 to_second = distance(cfg.ControlChannel, cfg.ControlChannel2);
        primary = to_first < to_second ? cfg.CentralChannel : cfg.ControlChannel2;
        secondary = to_first < to_second ? cfg.ControlChannel2 : cfg.CentralChannel;
        LOG(LOG_HW, LOG_TRACE,
            "###### BW_8080 ControlCH %d ControlChannel2 %d  CentralChannel %d  [ABS %d , %d] => prim80 [%d] sec80 "
            "[%d] ############",
            cfg.ControlChannel, cfg.ControlChannel2, cfg.CentralChannel, to_first, to_second, primary, secondary);
    }
    restore(pAd, cfg, primary, 0);
    if (has_two_segments(cfg.Bw))
        restore(pAd, cfg, secondary, 1);
}

} // namespace

std::span<const u16> dcoc_frequencies() { return K_AllFreq; }
std::span<const u16> dpd_frequencies() { return DPD_AllFreq; }

void ql5290_apply_cal_data(VSMP_ADAPTER *pAd, CHANNEL_SWITCH_CFG cfg)
{
    if (!has_cal_store(pAd, __func__))
        return;
    u16 flags = 0;
    vs54xx_eeprom_read16(pAd, EEPROM_CAL_FLAGS, &flags);

    if (flags & CAL_RESTORE_DCOC)
        for_each_segment(pAd, cfg, ql5290_apply_dcoc);
    else
        LOG(LOG_HW, LOG_ERROR, "%s() : eeprom 0x52 bit 1 is 0, do runtime cal , skip RX reload", __func__);
    if (flags & CAL_RESTORE_DPD)
        for_each_segment(pAd, cfg, ql5290_apply_dpd);
    else
        LOG(LOG_HW, LOG_ERROR, "%s() : eeprom 0x52 bit 0 is 0, do runtime cal , skip TX reload", __func__);
}

void ql5290_apply_dcoc(VSMP_ADAPTER *pAd, const CHANNEL_SWITCH_CFG &cfg, u8 segment_centre, u8 is_secondary)
{
    if (!has_cal_store(pAd, __func__))
        return;
    const auto [freq, has_record] = dcoc_record_freq(cfg, segment_centre);
    const s32 index = has_record ? find_frequency_index(K_AllFreq, freq) : -1;
    CAL_TARGET target = cal_target_of(cfg, segment_centre, is_secondary, freq);
    DCOC_RESULT result{};
    if (has_record && index < 0)
        LOG(LOG_HW, LOG_ERROR, "%s : UNEXPECTED. FREQ[%d] CANT FIND LEGAL CHANNEL TO APPLY, PLEASE CHECK!! ", __func__,
            freq);

    // If no result is stored, the firmware calibrates the channel itself (Online).
    const u32 at = index < 0 ? 0 : sizeof(result.data) * index;
    target.Online = index < 0 || !pAd->bDCOCReloaded || is_uncalibrated({pAd->CalDcocBuffer + at, sizeof(result.data)});
    if (!target.Online) {
        if (has_two_segments(cfg.Bw))
            log_160mhz_cal_restore(__func__, cfg, segment_centre, freq, CAL_OFFSET + at);
        else
            LOG(LOG_HW, LOG_ERROR, "%s() : reload Central CH [%d] BW [%d] from cetral freq [%d]  offset [%lx] ",
                __func__, cfg.CentralChannel, cfg.Bw, freq, CAL_OFFSET + at);
        os_move_mem(result.data, pAd->CalDcocBuffer + at, sizeof(result.data));
        ShowDCOCData(pAd, &result);
    }
    // If this fails, the chip keeps the result of its own calibration.
    ignore_failure(QlCmdGetRXDCOCCalResult(pAd, CAL_TO_CHIP, target, &result));
}

void ql5290_apply_dpd(VSMP_ADAPTER *pAd, const CHANNEL_SWITCH_CFG &cfg, u8 segment_centre, u8 is_secondary)
{
    if (!has_cal_store(pAd, __func__))
        return;
    if (cfg.CentralChannel == 14) {
        LOG(LOG_HW, LOG_TRACE, "%s() : CH 14 don't need DPD , return!!! ", __func__);
        return;
    }

    const bool illegal = is_5g_channel(cfg.CentralChannel) && ql5290_dpd_check_illegal(pAd, cfg, segment_centre);
    const u32 freq = illegal ? 0 : dpd_record_freq(cfg, segment_centre);
    const s32 index = find_frequency_index(DPD_AllFreq, freq);
    CAL_TARGET target = cal_target_of(cfg, segment_centre, is_secondary, freq);
    DPD_RESULT result{};
    if (!illegal && index < 0)
        LOG(LOG_HW, LOG_ERROR, "%s : UNEXPECTED ONLINE CAL, FREQ[%d] CANT FIND LEGAL CHANNEL TO APPLY, PLEASE CHECK!! ",
            __func__, freq);

    const bool in_first = u32(index) < DPD_RECORDS_IN_FIRST_BUFFER;
    const u8 *records = in_first ? pAd->CalDpdBuffer1 : pAd->CalDpdBuffer2;
    const u32 at = index < 0 ? 0 : sizeof(result.data) * (in_first ? index : index - DPD_RECORDS_IN_FIRST_BUFFER);
    target.Online = index < 0 || !pAd->bDPDReloaded || is_uncalibrated({records + at, sizeof(result.data)});
    if (!target.Online) {
        const u32 offset = sizeof(DCOC_RESULT::data) * (K_ALL_SIZE + 4) + sizeof(result.data) * index;
        if (has_two_segments(cfg.Bw))
            log_160mhz_cal_restore(__func__, cfg, segment_centre, freq, offset);
        else
            LOG(LOG_HW, LOG_ERROR, "%s() : reload Central CH [%d] BW [%d] from cetral freq [%d] i[%d] offset [%x] ",
                __func__, cfg.CentralChannel, cfg.Bw, freq, index, offset);
        os_move_mem(result.data, records + at, sizeof(result.data));
        ShowDPDData(pAd, &result);
    }
    // If this fails, the chip keeps the result of its own calibration.
    ignore_failure(QlCmdGetTXDPDCalResult(pAd, CAL_TO_CHIP, target, &result));
}

bool ql5290_dpd_check_illegal(VSMP_ADAPTER *, const CHANNEL_SWITCH_CFG &cfg, u8 segment_centre)
{
    const u32 freq = freq_of_5g_channel(has_two_segments(cfg.Bw) ? segment_centre : cfg.CentralChannel);
    bool legal = true;
    switch (cfg.Bw) {
    case BW_20:
        legal = find_frequency_index(DPD_AllFreq, freq) >= 0;
        break;
    case BW_40:
        legal = find_frequency_index(K_A40Freq, freq) >= 0;
        break;
    case BW_80:
    case BW_8080:
        legal = find_frequency_index(K_A80Freq, freq) >= 0;
        break;
    case BW_160:
        legal = segment_centre != NO_CENTRE;
        break;
    }
    if (!legal)
        LOG(LOG_HW, LOG_ERROR,
            "%s : non-IEEE CH, ONLINE CAL, FREQ[%d] CANT FIND LEGAL CHANNEL TO APPLY, PLEASE CHECK!! ", __func__, freq);
    return !legal;
}

bool find_both_central_for_bw160(u8 control_channel, u8 centre, u8 *primary, u8 *secondary)
{
    constexpr u8 centres[] = {50, 82, 114, 163};
    for (const u8 known : centres) {
        if (known != centre)
            continue;
        *primary = control_channel < centre ? centre - 8 : centre + 8;
        *secondary = control_channel < centre ? centre + 8 : centre - 8;
        LOG(LOG_HW, LOG_TRACE, "%s() : ControlChannel [%d], CentralChannel [%d]  => PrimCentral [%d] , SecCentral [%d]",
            __func__, control_channel, centre, *primary, *secondary);
        return true;
    }
    *primary = *secondary = NO_CENTRE;
    LOG(LOG_HW, LOG_TRACE, "%s() : ERROR!!!! unknown bw160 central %d !!!! shall do online K", __func__, centre);
    return false;
}

void ShowDCOCData(VSMP_ADAPTER *pAd, const DCOC_RESULT *result)
{
    if (!has_cal_store(pAd, __func__) || !log_wanted(LOG_HW, LOG_TRACE))
        return;
    for (u32 i = 0; i < 4; i++) {
        const u8 *entry = result->data + i;
        for (u32 wf = 0; wf < 4; wf++) {
            for (u32 sx = 0; sx <= 2; sx += 2, entry += 8)
                LOG(LOG_HW, LOG_TRACE,
                    "[WF%d SX%d]: ucDCOCTBL_I_WF%d_SX%d_LNA[%d] = 0x%x \tucDCOCTBL_Q_WF%d_SX%d_LNA[%d] = 0x%x ", wf, sx,
                    wf, sx, i, entry[0], wf, sx, i, entry[4]);
        }
    }
}

void ShowDPDData(VSMP_ADAPTER *pAd, const DPD_RESULT *result)
{
    if (!has_cal_store(pAd, __func__) || !log_wanted(LOG_HW, LOG_TRACE))
        return;
    struct Gains {
        le32 gain[6];
    };
    constexpr const char *gains[] = {"0_Prim", "1_Prim", "2_Prim", "2_Sec", "3_Prim", "3_Sec"};
    for (u32 i = 0; i < std::size(gains); i++)
        LOG(LOG_HW, LOG_TRACE, "[WF%c]: u4DPDG0_WF%s = 0x%x ", gains[i][0], gains[i],
            u32(reinterpret_cast<const Gains *>(result->data)->gain[i]));

    constexpr u32 ENTRIES = 16;
    constexpr const char *parts[] = {"B0_6", "B16_23", "B8_14", "B24_31"};
    const u8 *entry = result->data + sizeof(Gains);
    for (u32 wf = 0; wf < 4; wf++) {
        for (u32 part = 0; part < (wf < 2 ? 2u : 4u); part++) { // paths WF0 and WF1 have only the first two parts
            for (u32 i = 0; i < ENTRIES; i++)
                LOG(LOG_HW, LOG_TRACE, "[WF%d]: ucDPDLUTEntry_WF%d_%s[%d] = 0x%x ", wf, wf, parts[part], i, *entry++);
        }
    }
}
