#include "ql_wifi/test_mode/ate_cal.h"

#include "ql_wifi/chip/ql5290_cal.h"
#include "ql_wifi/embedded/common/eeprom/eeprom.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_bin.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_flash.h"
#include "ql_wifi/hw_ctrl/access/chip_setup.h"
#include "ql_wifi/mcu/cmd_calibration.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/ate_log.h"

#include <algorithm>

namespace {

// --- factory calibration: measures channels, and stores the results -------------------------------------------------
struct CAL_GROUP { // consecutive frequencies of the list that have the same band and channel width
    u8 first, num;
    u8 is_5g, bw;
    const char *done, *failed;
};

constexpr CAL_GROUP kDcoc[] = {
    {0, 3, 1, BW_20, "========== A20 freq %d save to offset %lx ========\n",
     "!!!!!!  A20 freq %d RX still failed after %d retries !!!!!!!!\n"},
    {3, 18, 1, BW_40, "========== A40 freq %d save to offset %lx ========\n",
     "!!!!!!  A40 freq %d RX still failed after %d retries !!!!!!!!\n"},
    {21, 9, 1, BW_80, "========== A80 freq %d save to offset %lx ========\n",
     "!!!!!!  A80 freq %d RX still failed after %d retries !!!!!!!!\n"},
    {30, 4, 0, BW_20, "========== G20 freq %d save to offset %lx ========\n",
     "!!!!!!  G20 freq %d RX still failed after %d retries !!!!!!!!\n"},
};
constexpr CAL_GROUP kDpd[] = {
    {0, 36, 1, BW_20, "==========TX A20 P1 freq %d save to flash offset %lx ========\n",
     "!!!!!!  A20 freq %d TX still failed after %d retries !!!!!!!!\n"},
    {36, 8, 1, BW_20, "==========TX A20 P2 freq %d save to flash offset %x========\n",
     "!!!!!!  A20 freq %d TX still failed after %d retries !!!!!!!!\n"},
    {44, 3, 0, BW_20, "==========TX G20 freq %d save to flash offset %lx ========\n",
     "!!!!!!  G20 freq %d TX still failed after %d retries !!!!!!!!\n"},
};

u8 *dcoc_result_at(VSMP_ADAPTER *pAd, u32 idx) { return pAd->CalDcocBuffer + sizeof(DCOC_RESULT::data) * idx; }
u8 *dpd_result_at(VSMP_ADAPTER *pAd, u32 idx)
{
    constexpr u32 size = sizeof(DPD_RESULT::data), first = CAL_DPD_1_SIZE / size;
    return idx < first ? pAd->CalDpdBuffer1 + size * idx : pAd->CalDpdBuffer2 + size * (idx - first);
}

template <class Result>
struct CAL_KIND {
    const char *name, *verdict, *reloaded;
    std::span<const CAL_GROUP> groups;
    std::span<const u16> (*frequencies)();
    Status (*calibrate_channel)(VSMP_ADAPTER *, u8 direction, CAL_TARGET, Result *);
    void (*show)(VSMP_ADAPTER *, const Result *);
    u8 *(*record)(VSMP_ADAPTER *, u32 idx);
    u32 offset; // offset of the first result in the calibration file, or in the card's part of the flash
    u16 flags;  // bits that are set in E2P_CAL_FLAGS after a successful calibration
};
constexpr CAL_KIND<DCOC_RESULT> kDcocKind{.name = "QlATE_DCOC_Cal_Store_Proc",
                                          .verdict = "RX_SELF_TEST : [%s] \n",
                                          .reloaded = "%s() : reload from offset [%lx]  freq [%d]=================\n",
                                          .groups = kDcoc,
                                          .frequencies = dcoc_frequencies,
                                          .calibrate_channel = QlCmdGetRXDCOCCalResult,
                                          .show = ShowDCOCData,
                                          .record = dcoc_result_at,
                                          .offset = CAL_DCOC_OFFSET,
                                          .flags = 0x02};
constexpr CAL_KIND<DPD_RESULT> kDpdKind{.name = "QlATE_DPD_Cal_Store_Proc",
                                        .verdict = "TX_SELF_TEST : [%s] \n",
                                        .reloaded = "%s() : reload flash offset [%lx]  freq [%d]=================\n",
                                        .groups = kDpd,
                                        .frequencies = dpd_frequencies,
                                        .calibrate_channel = QlCmdGetTXDPDCalResult,
                                        .show = ShowDPDData,
                                        .record = dpd_result_at,
                                        .offset = CAL_DPD_OFFSET,
                                        .flags = 0x11};

template <class Result>
bool calibrate_channel(VSMP_ADAPTER *pAd, const CAL_KIND<Result> &kind, const CAL_GROUP &group, u32 idx)
{
    constexpr u32 tries = 5, gap_us = 10;
    const u16 freq = kind.frequencies()[idx];
    const CAL_TARGET target{.Freq = freq, .Bw = group.bw, .Is5G = group.is_5g};
    Result result{};
    for (u32 i = 0; i < tries; i++) {
        const Status status = kind.calibrate_channel(pAd, CAL_FROM_CHIP, target, &result);
        os_usec_delay(gap_us);
        if (status != STATUS_OK)
            continue;
        LOG(LOG_BF, LOG_OFF, group.done, freq, kind.offset + sizeof result.data * idx);
        kind.show(pAd, &result);
        os_move_mem(kind.record(pAd, idx), result.data, sizeof result.data);
        return true;
    }
    LOG(LOG_BF, LOG_ERROR, group.failed, freq, tries);
    return false;
}

bool write_calibration_data(VSMP_ADAPTER *pAd, const u8 *from, u32 offset, u32 length)
{
    constexpr u32 settle_ms = 20;
    LOG(LOG_BF, LOG_OFF, "========== save to offset %x size %d========\n", offset, length);
    if (pAd->E2pAccessMode == E2P_FLASH_MODE)
        flash_bin_write(from, pAd->flash_offset + offset, length);
    else if (vsmp_cal_write_to_bin(pAd, from, offset, length) != STATUS_OK)
        return false;
    msleep(settle_ms);
    return true;
}

bool write_calibration_buffers(VSMP_ADAPTER *pAd, const CAL_KIND<DCOC_RESULT> &)
{
    const bool written = write_calibration_data(pAd, pAd->CalDcocBuffer, CAL_DCOC_OFFSET, CAL_DCOC_SIZE);
    pAd->bDCOCReloaded |= written;
    return written;
}
bool write_calibration_buffers(VSMP_ADAPTER *pAd, const CAL_KIND<DPD_RESULT> &)
{
    const bool written =
        write_calibration_data(pAd, pAd->CalDpdBuffer1, CAL_DPD_OFFSET, CAL_DPD_1_SIZE) &&
        write_calibration_data(pAd, pAd->CalDpdBuffer2, CAL_DPD_OFFSET + CAL_DPD_1_SIZE, CAL_DPD_SIZE - CAL_DPD_1_SIZE);
    pAd->bDPDReloaded |= written;
    return written;
}

Status write_eeprom_word_if_supported(VSMP_ADAPTER *pAd, u16 offset, u16 value)
{
    return pAd->chipOps.eewrite ? pAd->chipOps.eewrite(pAd, offset, value) : STATUS_OK;
}

// Prints all results that the flash or the calibration file contains. Called after a calibration if the private command
// "ktoflash_debug" has enabled it.
template <class Result>
void print_stored_calibration(VSMP_ADAPTER *pAd, const CAL_KIND<Result> &kind)
{
    constexpr u32 settle_ms = 20;
    LOG(LOG_BF, LOG_OFF, "\n######################### reload caldata for debug ####################################\n");
    msleep(settle_ms);
    Result result{};
    u32 offset = kind.offset;
    for (const u16 freq : kind.frequencies()) {
        const bool read = pAd->E2pAccessMode == E2P_FLASH_MODE
                              ? flash_bin_read(pAd, result.data, pAd->flash_offset + offset, sizeof result.data)
                              : vsmp_cal_load_from_bin(pAd, result.data, offset, sizeof result.data);
        if (!read)
            return;
        LOG(LOG_BF, LOG_OFF, kind.reloaded, kind.name, offset, freq);
        kind.show(pAd, &result);
        offset += sizeof result.data;
    }
}

template <class Result>
bool calibrate_bands_and_write_results(VSMP_ADAPTER *pAd, const CAL_KIND<Result> &kind, u32 bands)
{
    for (const CAL_GROUP &group : kind.groups)
        for (u32 i = 0; i < group.num; i++)
            if (const bool wanted = bands > ATE_CAL_5G || bands == group.is_5g;
                wanted && !calibrate_channel(pAd, kind, group, group.first + i))
                return false;
    if (!write_calibration_buffers(pAd, kind) || add_eeprom_calibration_flags(pAd, kind.flags) != STATUS_OK)
        return false;
    if (pAd->KtoFlashDebug)
        print_stored_calibration(pAd, kind);
    return true;
}

bool can_store_calibration(const VSMP_ADAPTER *pAd, const char *caller)
{
    if (pAd->E2pAccessMode == E2P_FLASH_MODE || pAd->E2pAccessMode == E2P_BIN_MODE)
        return true;
    LOG(LOG_BF, LOG_ERROR, "%s : Currently not in FLASH or BIN MODE,return. \n", caller);
    return false;
}

// Calibrates the channels of the bands, and writes all results to the calibration file. If the EEPROM image is in
// flash, the test-mode daemon has to write the results instead. Channels that are not calibrated now keep their
// results, because the buffers were loaded when the card opened.
template <class Result>
Status calibrate_and_store(VSMP_ADAPTER *pAd, const CAL_KIND<Result> &kind, u32 bands)
{
    if (!can_store_calibration(pAd, kind.name))
        return STATUS_FAIL;
    const bool has_memory = pAd->CalDcocBuffer && pAd->CalDpdBuffer1 && pAd->CalDpdBuffer2;
    const bool passed = has_memory && calibrate_bands_and_write_results(pAd, kind, bands);
    LOG(LOG_BF, LOG_OFF, "==================== \n");
    LOG(LOG_BF, LOG_OFF, kind.verdict, passed ? "PASS" : "FAIL");
    LOG(LOG_BF, LOG_OFF, "==================== \n");
    return passed ? STATUS_OK : STATUS_FAIL;
}

} // namespace

Status QlATE_DCOC_Cal_Store_Proc(VSMP_ADAPTER *pAd, u32 bands) { return calibrate_and_store(pAd, kDcocKind, bands); }
Status QlATE_DPD_Cal_Store_Proc(VSMP_ADAPTER *pAd, u32 bands) { return calibrate_and_store(pAd, kDpdKind, bands); }

Status QlATE_PA_Trim_Proc(VSMP_ADAPTER *pAd, const u32 words[4])
{
    constexpr u16 offsets[] = {824, 826, 828, 830, 947, 949, 951, 953};
    Status status = STATUS_OK;
    for (u32 i = 0; i < std::size(offsets); i++)
        status =
            first_failure(status, write_eeprom_word_if_supported(pAd, offsets[i], u16(words[i / 2] >> 16 * (i % 2))));
    u16 flags = 0;
    vs54xx_eeprom_read16(pAd, E2P_CAL_FLAGS, &flags);
    return first_failure(status, write_eeprom_word_if_supported(pAd, E2P_CAL_FLAGS, flags | E2P_CAL_PA_TRIM));
}

Status QlATE_Pre_Cal_Proc(VSMP_ADAPTER *pAd, u8 cal_id, u32 channel_group)
{
    constexpr u16 groups[] = {0x00ED, PRE_CAL_ALL_GROUPS};
    constexpr u8 all_items = 31;
    LOG(LOG_BF, LOG_OFF, "%s: Cal Id = %d, ChGrpId = %d\n", __func__, cal_id, channel_group);
    if (channel_group >= std::size(groups) || !can_store_calibration(pAd, __func__))
        return STATUS_FAIL;
    // The buffer is freed only when the card closes, and not after a calibration: the command thread may still be
    // storing results of the last calibration from this buffer.
    u8 *&buffer = pAd->PreCalStoreBuffer;
    if (!buffer && os_alloc_mem_suspend(pAd, &buffer, CAL_PRECAL_SIZE) != STATUS_OK) {
        LOG(LOG_BF, LOG_OFF, "\33[42m %s : Not enough memory for pre-cal stored buffer!!\33[m\n", __func__);
        return STATUS_NO_RESOURCE;
    }
    pAd->PreCalWriteOffset = 0;
    pAd->PreCalGroupMask = groups[channel_group];
    return QlCmdGetPreCalResult(pAd, all_items, groups[channel_group]);
}

// --- reports of the firmware's RF test -----------------------------------------------------------------------------
namespace {

struct RF_TEST_EVENT { // first fields of a report. A report on a spectrum capture is an ICAP_STATUS instead
    le32 function, length;
    le32 prefix, id; // id: which calibration, or in a radar report the number of pulses
};
enum : u32 { RF_RECAL = 1, RF_NONE = 2, RF_RDD = 10, RF_ICAP = 12 };

struct WORD_PAIR {
    le32 word[2];
};
// Returns the word pairs of the event that begin at offset "at". claimed: length of the pairs in bytes, as the event
// states it. Pairs beyond the end of the event are left out.
std::span<const WORD_PAIR> word_pairs_of_event(std::span<const u8> event, u32 at, u32 claimed)
{
    const u32 room = event.size() > at ? u32(event.size()) - at : 0;
    return {reinterpret_cast<const WORD_PAIR *>(event.data() + at), std::min(room, claimed) / u32(sizeof(WORD_PAIR))};
}

void end_recal_report(ATE_CTRL *ate)
{
    if (ate->RecalFunction == RF_RECAL)
        LOG(LOG_BF, LOG_INFO, "[Recal][%08x][END]\n", ate->RecalId);
    ate->RecalFunction = ate->RecalId = ate->RecalBytes = 0;
}

void complete_capture_status_query(ATE_CTRL *ate, std::span<const u8> event)
{
    const auto *status = wire_record_at<ICAP_STATUS>(event);
    if (!status)
        return;
    ate->IcapStatus = *status;
    const char *name = "QL_ATERFTestCB";
    LOG(LOG_FW, LOG_OFF, "%s: prIcapGetEvent->u4StartAddr1 = 0x%x\n", name, u32(status->StartAddr1));
    LOG(LOG_FW, LOG_OFF, "%s: prIcapGetEvent->u4StartAddr2 = 0x%x\n", name, u32(status->StartAddr2));
    LOG(LOG_FW, LOG_OFF, "%s: prIcapGetEvent->u4StartAddr3 = 0x%x\n", name, u32(status->StartAddr3));
    LOG(LOG_FW, LOG_OFF, "%s: prIcapGetEvent->u4EndAddr = 0x%x\n", name, u32(status->EndAddr));
    LOG(LOG_FW, LOG_OFF, "%s: prIcapGetEvent->u4StopAddr = 0x%x\n", name, u32(status->StopAddr));
    LOG(LOG_FW, LOG_OFF, "%s: prIcapGetEvent->u4Wrap = 0x%x\n", name, u32(status->Wrap));
    complete(ate->CmdDone);
}

void log_radar_pulses(VSMP_ADAPTER *pAd, const RF_TEST_EVENT &head, std::span<const u8> event)
{
    constexpr u32 pulses_at = 20, head_len = 12;
    const u32 length = head.length, log = pAd->ATECtrl.en_log;
    if (!(log & ATE_LOG_RDD))
        return;
    const auto pulses = word_pairs_of_event(event, pulses_at, length > head_len ? length - head_len : 0);
    if (log & ATE_LOG_TEST) {
        for (u32 i = 0; i < 2 * pulses.size(); i++)
            LOG(LOG_FW, LOG_OFF, "RDD RAW DWORD%d:%08x\n", i, u32(pulses[i / 2].word[i % 2]));
        LOG(LOG_FW, LOG_OFF, "%s, RDD FuncLen:%u, len:%u, prefix:%08x, cnt:%u\n", "QL_ATERFTestCB", length,
            event.size(), u32(head.prefix), u32(head.id));
    }
    for (const WORD_PAIR &pulse : pulses) {
        const ATE_RDD_LOG entry{.prefix = head.prefix,
                                .count = head.id,
                                .continued = &pulse != pulses.data(),
                                .raw = {pulse.word[0], pulse.word[1]}};
        QL_ATEInsertLog(pAd, &entry, ATE_LOG_RDD, sizeof entry);
    }
}

void log_recalibration(VSMP_ADAPTER *pAd, const RF_TEST_EVENT &head, std::span<const u8> event)
{
    constexpr u32 all = CALIBRATE_ALL, all_bytes = 8712, head_len = 8;
    ATE_CTRL &ate = pAd->ATECtrl;
    if (!ate.RecalBytes) {
        ate.RecalId = head.id;
        LOG(LOG_BF, LOG_INFO, "[Recal][%08x][START]\n", ate.RecalId);
    }
    ate.RecalBytes += u32(event.size());
    const u32 length = head.length;
    for (const WORD_PAIR &pair : word_pairs_of_event(event, sizeof head, length > head_len ? length - head_len : 0)) {
        LOG_PIECE(LOG_BF, LOG_INFO, "[Recal][%08x][%08x]", u32(head.id), u32(pair.word[0]));
        LOG_PIECE(LOG_BF, LOG_INFO, "%08x\n", u32(pair.word[1]));
        const ATE_RECAL_LOG entry{.prefix = head.prefix, .cal_id = head.id, .value = {pair.word[0], pair.word[1]}};
        if (ate.en_log & ATE_LOG_RE_CAL)
            QL_ATEInsertLog(pAd, &entry, ATE_LOG_RE_CAL, sizeof entry);
    }
    if (head.id == all && ate.RecalBytes == all_bytes)
        end_recal_report(&ate);
}

} // namespace

void QL_ATERFTestCB(VSMP_ADAPTER *pAd, const u8 *data, u32 len)
{
    constexpr u32 answer_len = 8; // an event of this length is the answer to a command, and not a report
    const std::span<const u8> event{data, len};
    ATE_CTRL &ate = pAd->ATECtrl;
    if (len == answer_len)
        end_recal_report(&ate);
    const auto *head = wire_record_at<RF_TEST_EVENT>(event);
    if (len == answer_len || !head || !(ate.Band[0].Mode & ATE_MODE_BIT_RFTEST))
        return;
    ate.RecalFunction = head->function;
    switch (u32(head->function)) {
    case RF_RECAL:
        log_recalibration(pAd, *head, event);
        break;
    case RF_NONE:
        break;
    case RF_RDD:
        log_radar_pulses(pAd, *head, event);
        break;
    case RF_ICAP:
        complete_capture_status_query(&ate, event);
        break;
    default:
        LOG(LOG_BF, LOG_TRACE, "%s, No RF Test Event %x Dump\n", __func__, u32(head->function));
    }
}

Status QL_ATESetCapWiFiSpectrum(VSMP_ADAPTER *pAd, const ICAP_PARAM &param)
{
    LOG(LOG_BF, LOG_TRACE, "%s\n", __func__);
    return QlCmdRfTestIcapParamSet(pAd, param);
}

Status QL_ATEGetCapWiFiSpectrum(VSMP_ADAPTER *pAd, ICAP_STATUS *out)
{
    ATE_CTRL &ate = pAd->ATECtrl;
    completion_init(ate.CmdDone); // a late report of an earlier query may have completed it
    Status status = QlCmdRfTestIcapResultGet(pAd);
    if (status == STATUS_OK && !wait_for_completion_timeout(ate.CmdDone, ate.WaitTime))
        status = STATUS_FAIL;
    *out = ate.IcapStatus;
    LOG(LOG_BF, LOG_TRACE, "%s, StartAddr1:%02x StartAddr2:%02x StartAddr3:%02x EndAddr:%02x StopAddr:%02x Wrap:%02x\n",
        __func__, u32(out->StartAddr1), u32(out->StartAddr2), u32(out->StartAddr3), u32(out->EndAddr),
        u32(out->StopAddr), u32(out->Wrap));
    return status;
}
