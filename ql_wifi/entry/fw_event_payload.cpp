#include "ql_wifi/entry/fw_event_payload.h"

#include "ql_wifi/embedded/common/eeprom/eeprom.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_bin.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_flash.h"
#include "ql_wifi/mcu/cmd_spectrum.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/mcu/tx_power_report.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/cal_cache.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/txbf/cmm_txbf_ql.h"
#include "ql_wifi/txbf/pfmu.h"
#include "ql_wifi/txbf/phase_cal.h"

#include <algorithm>

// --- results of a factory calibration run -----------------------------------------------------------------------

struct PreCalItem {
    u8 header;
    u16 block; // length in bytes of the results for one channel group
};
// The index of a row is PRE_CAL_*.
static constexpr PreCalItem kPreCalItems[] = {{8, 24}, {4, 144}, {4, 144}, {4, 96}, {8, 1344}};

struct PreCalHead {
    u8 reserved0[2];
    le16 groups; // bit n is set if the firmware has results for channel group n
    u8 group;    // channel group of this event's results; only PRE_CAL_RXFD events have this field
};

// Returns which result blocks of an event the driver stores: bit n for the block of channel group n. A PRE_CAL_RXFD
// event has a single block, for the channel group `head.group`, and bit 0 stands for it. For each item, the driver
// stores at most six channel groups, or nine if PreCalGroupMask is PRE_CAL_ALL_GROUPS.
static u32 cal_blocks_to_store(VSMP_ADAPTER *pAd, u32 item, const PreCalHead &head)
{
    const u32 limit = pAd->PreCalGroupMask == PRE_CAL_ALL_GROUPS ? CAL_GROUP_NUM : 6;
    if (item == PRE_CAL_RXFD)
        return pAd->PreCalRxFdCount < limit && head.group < CAL_GROUP_NUM && head.groups >> head.group & 1;
    u32 keep = 0;
    for (u32 group = 0, kept = 0; group < CAL_GROUP_NUM && kept < limit; group++)
        if (head.groups >> group & 1) {
            keep |= 1u << group;
            kept++;
        }
    return keep;
}

// Appends a result to PreCalStoreBuffer. Returns false, and writes nothing, if the event is too short or the buffer is
// full.
static bool append_cal_record(VSMP_ADAPTER *pAd, u32 item, std::span<const u8> payload)
{
    const PreCalItem form = item < std::size(kPreCalItems) ? kPreCalItems[item] : PreCalItem{};
    const auto *head = wire_record_at<PreCalHead>(payload);
    const u32 blocks = item == PRE_CAL_RXFD ? 1 : CAL_GROUP_NUM;
    if (!head || payload.size() < form.header + blocks * form.block)
        return false;

    if (pAd->PreCalWriteOffset == 0) // a new run begins: if the previous run was not completed, its count is still here
        pAd->PreCalRxFdCount = 0;
    const u32 keep = form.header ? cal_blocks_to_store(pAd, item, *head) : 0;
    const u32 data_len = form.header + hweight32(keep) * form.block;
    if (pAd->PreCalWriteOffset + sizeof(PRE_CAL_RECORD) + data_len > CAL_PRECAL_SIZE)
        return false;

    u8 *to = pAd->PreCalStoreBuffer + pAd->PreCalWriteOffset;
    const auto put = [&to](const void *data, u32 length) {
        os_move_mem(to, data, length);
        to += length;
    };
    const PRE_CAL_RECORD record{.item = item, .length = u32(sizeof(PRE_CAL_RECORD::length)) + data_len};
    put(&record, sizeof record);
    put(payload.data(), form.header);
    for (u32 block = 0; block < blocks; block++)
        if (keep >> block & 1)
            put(payload.data() + form.header + block * form.block, form.block);
    pAd->PreCalWriteOffset = u16(to - pAd->PreCalStoreBuffer);
    pAd->PreCalRxFdCount += item == PRE_CAL_RXFD && keep;
    return true;
}

// If the EEPROM image comes from a file, stores the results of a calibration run in the calibration file, and then sets
// the flag E2P_CAL_PRECAL in the image. If the image comes from flash, only sets the flag, because the test-mode daemon
// writes the flash: flash_bin_write() just logs a line. With any other image, the results are dropped.
static void store_pre_cal_results(VSMP_ADAPTER *pAd)
{
    if (pAd->E2pAccessMode == E2P_FLASH_MODE)
        flash_bin_write(pAd->PreCalStoreBuffer, pAd->flash_offset + CAL_PRECAL_OFFSET, pAd->PreCalWriteOffset);
    const bool stored =
        pAd->E2pAccessMode == E2P_FLASH_MODE ||
        (pAd->E2pAccessMode == E2P_BIN_MODE &&
         vsmp_cal_write_to_bin(pAd, pAd->PreCalStoreBuffer, CAL_PRECAL_OFFSET, pAd->PreCalWriteOffset) == STATUS_OK);
    if (!stored || add_eeprom_calibration_flags(pAd, E2P_CAL_PRECAL) != STATUS_OK)
        LOG(LOG_ANY, LOG_ERROR, "%s: the store did not take it\n", __func__);
    pAd->PreCalWriteOffset = 0;
    pAd->PreCalRxFdCount = 0;
    LOG(LOG_ANY, LOG_OFF, "Pre-calibration done !!");
}

static void handle_pre_cal_result(VSMP_ADAPTER *pAd, const char *name, u32 item, std::span<const u8> payload)
{
    if (item >= std::size(kPreCalItems))
        LOG(LOG_CFG, LOG_ERROR, "\33[41mNot support this calibration item !!!!\33[m");
    if (!pAd->PreCalStoreBuffer) {
        LOG(LOG_ANY, LOG_ERROR, "\33[41mPreCalStoreBuffer is NULL !!\33[m");
        return;
    }
    if (!append_cal_record(pAd, item, payload)) {
        LOG(LOG_ANY, LOG_ERROR, "\33[41m%s: item %d of %d bytes does not fit !!\33[m", name, item, payload.size());
        return;
    }
    const auto &head = *wire_record_at<PreCalHead>(payload);
    LOG(LOG_ANY, LOG_TRACE, "\33[33m%s: EventID = %d, Bitmp = %x\33[m", name, item, u16(head.groups));
    if (item == PRE_CAL_RXFD)
        LOG(LOG_ANY, LOG_TRACE, "\33[33m%s: RXFD ChGroupId %d\33[m", name, head.group);
    if (item == PRE_CAL_RXFI)
        store_pre_cal_results(pAd);
}

void ExtEventPreCalStoreProc(VSMP_ADAPTER *pAd, u32 item, std::span<const u8> payload)
{
    LOG(LOG_ANY, LOG_TRACE, "\33[41m%s----------------->\33[m", __func__);
    handle_pre_cal_result(pAd, __func__, item, payload);
    LOG(LOG_ANY, LOG_TRACE, "\33[41m%s<-----------------\33[m", __func__);
}

// --- handlers in the internal command thread --------------------------------------------------------------------

template <u32 Item>
static void handle_pre_cal_cmd(VSMP_ADAPTER *pAd, CMDQ_ELEM *cmd)
{
    ExtEventPreCalStoreProc(pAd, Item, {cmd->data, cmd->data_len});
}

static void WifiSpectrumRawDataDumpHandler(VSMP_ADAPTER *pAd, CMDQ_ELEM *cmd)
{
    ExtEventWifiSpectrumRawDataDumpHandler(pAd, {cmd->data, cmd->data_len});
}

const CMD_HDLR_ROW event_payload_commands[] = {
    {CMDTHREAD_WIFI_SPECTRUM_RAW_DATA_DUMP, WifiSpectrumRawDataDumpHandler},
    {CMDTHREAD_PRECAL_TXLPF, handle_pre_cal_cmd<PRE_CAL_TXLPF>},
    {CMDTHREAD_PRECAL_TXIQ, handle_pre_cal_cmd<PRE_CAL_TXIQ>},
    {CMDTHREAD_PRECAL_TXDC, handle_pre_cal_cmd<PRE_CAL_TXDC>},
    {CMDTHREAD_PRECAL_RXFI, handle_pre_cal_cmd<PRE_CAL_RXFI>},
    {CMDTHREAD_PRECAL_RXFD, handle_pre_cal_cmd<PRE_CAL_RXFD>},
    {CMDTHREAD_END},
};

// --- beamforming reports ----------------------------------------------------------------------------------------

enum : u8 { // kinds of beamforming reports; the first byte of a report is its kind
    BF_TAG = 16,
    BF_DATA = 17,
    BF_PN = 18,
    BF_MEMORY = 19,
    BF_STATION = 20,
    BF_PHASES = 21,
};

// Returns the length of the record that follows the first 8 bytes of a beamforming report, or 0 for an unknown kind.
// pn_bw: the channel width (BW_*), used only for BF_PN.
static u32 bf_record_len(u8 kind, u8 pn_bw)
{
    constexpr u16 lengths[] = {28, 20, 20, 768, sizeof(TXBF_STAREC), 42};
    constexpr u32 pn_of_160 = 8;
    if (kind == BF_PN && pn_bw == BW_160)
        return pn_of_160;
    return kind >= BF_TAG && kind <= BF_PHASES ? lengths[kind - BF_TAG] : 0;
}

static void ExtEventBfStatusRead(VSMP_ADAPTER *pAd, const FW_EVENT &event)
{
    const std::span<const u8> payload = event.payload;
    LOG(LOG_FW, LOG_TRACE, "%s: EXT_EVENT_ID_BF_STATUS_READ", "EventExtEventHandler");

    const u8 *head = payload.data(), *record = head + 8;
    if (payload.size() < 8 + bf_record_len(head[0], head[1])) {
        LOG(LOG_FW, LOG_ERROR, "%s: kind %d of %d bytes is too short", __func__, head[0], payload.size());
        return;
    }
    if (ate_running(pAd))
        PQT_BF_INFO_CB(pAd, head, u32(payload.size()));
    switch (head[0]) {
    case BF_TAG:
        return TxBfProfileTagPrint(pAd, head[4], record);
    case BF_DATA:
        return TxBfProfileDataPrint(pAd, u16(head[2] | head[3] << 8), record);
    case BF_PN:
        return TxBfProfilePnPrint(head[1], record);
    case BF_MEMORY:
        return TxBfProfileMemAllocMap(record);
    case BF_STATION:
        return StaRecBfRead(pAd, record);
    case BF_PHASES:
        return iBFPhaseCalReport(pAd, head[1], head[2], head[3], head[4], head[5], record);
    }
}

static void EventTxPowerHandler(VSMP_ADAPTER *pAd, const FW_EVENT &event)
{
    handle_tx_power_report(pAd, event.payload);
}

static constexpr FW_EVENT_ROW kRows[] = {
    {EXT_EVENT_ID_BF_STATUS_READ, 8, ExtEventBfStatusRead},
    {EXT_EVENT_ID_TX_POWER_FEATURE_CTRL, 2, EventTxPowerHandler},
};
constinit const std::span<const FW_EVENT_ROW> fw_event_payload_rows = kRows;
