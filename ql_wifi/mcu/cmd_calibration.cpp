#include "ql_wifi/mcu/cmd_calibration.h"

#include "ql_wifi/hw_ctrl/access/chip_setup.h"
#include "ql_wifi/hw_ctrl/radio/cal_cache.h"
#include "ql_wifi/mcu/cmd_kinds.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>

// --- one result of the cache ------------------------------------------------------------------------------------

// First bytes of each calibration result that the firmware has reported.
struct RestoreHead {
    u8 to_flash, valid;
    le16 group_map;
    le32 next; // temperature in a TX LPF result, channel group in an RX FD result, data in all other results
};

static constexpr FwOp cal_item_op(u8 ext, const char *result = FwOp{}.result)
{
    return {.ext = ext, .flags = CMD_FLAG_SET | CMD_FLAG_RESERVED_02, .log = LOG_OFF, .result = result};
}

// Sends one calibration result of the cache to the firmware. If this fails, the firmware calibrates again. Alloc:
// function that copies the result. line: format of a log line with the values in RestoreHead; null: nothing is logged.
// Last: type to which RestoreHead::next is converted for the log line. A temperature (s8) may be negative.
template <auto Alloc, class Last = s32, class... Group>
static void send_cal_item(VSMP_ADAPTER *pAd, const char *name, const FwOp &op, const char *line,
                          const RLM_CAL_CACHE *cache, Group... group)
{
    void *payload;
    const u32 length = Alloc(pAd, cache, &payload, group...);
    if (length == 0)
        return;
    const std::span bytes(static_cast<const u8 *>(payload), length);
    if (const auto *head = line ? wire_record_at<RestoreHead>(bytes) : nullptr)
        LOG(LOG_ANY, LOG_TRACE, line, name, length, head->to_flash, head->valid, u16(head->group_map),
            s32(Last(head->next)));
    ignore_failure(send_cmd(pAd, name, op, bytes));
    os_free_mem(payload);
}

#define CAL_LINE "\33[35m%s: size %d, ucDataToFromFlash %d, ucDataValid %d, u2BitMap %x"

void QlCmdSetTxLpfCal(VSMP_ADAPTER *pAd, const RLM_CAL_CACHE *cache)
{
    send_cal_item<TxLpfCalInfoAlloc, s8>(pAd, __func__, cal_item_op(EXT_CMD_ID_TXLPF_CAL_INFO),
                                         CAL_LINE ", cPreCalTemp %d\33[m", cache);
}
void QlCmdSetTxIqCal(VSMP_ADAPTER *pAd, const RLM_CAL_CACHE *cache)
{
    send_cal_item<TxIqCalInfoAlloc>(pAd, __func__, cal_item_op(EXT_CMD_ID_TXIQ_CAL_INFO), CAL_LINE "\33[m", cache);
}
void QlCmdSetTxDcCal(VSMP_ADAPTER *pAd, const RLM_CAL_CACHE *cache)
{
    send_cal_item<TxDcCalInfoAlloc>(pAd, __func__, cal_item_op(EXT_CMD_ID_TXDC_CAL_INFO), CAL_LINE "\33[m", cache);
}
void QlCmdSetRxFiCal(VSMP_ADAPTER *pAd, const RLM_CAL_CACHE *cache)
{
    send_cal_item<RxFiCalInfoAlloc>(pAd, __func__, cal_item_op(EXT_CMD_ID_RXFI_CAL_INFO), CAL_LINE "\33[m", cache);
}
void QlCmdSetRxFdCal(VSMP_ADAPTER *pAd, const RLM_CAL_CACHE *cache, u32 channel_group)
{
    send_cal_item<RxFdCalInfoAlloc>(pAd, __func__, cal_item_op(EXT_CMD_ID_RXFD_CAL_INFO),
                                    CAL_LINE ", u4ChGroupId %d\33[m", cache, channel_group);
}

// Reports a cold boot to the firmware, which then calibrates everything for which it has received no result.
void QlCmdSetRlmPorCal(VSMP_ADAPTER *pAd)
{
    constexpr FwOp op = cal_item_op(EXT_CMD_ID_POR_CAL_INFO, "\33[41m %s: (ret = %d)\33[m ");
    send_cal_item<RlmPorCalInfoAlloc>(pAd, __func__, op, nullptr, pAd->rlmCalCache);
}

// --- all results of the cache -----------------------------------------------------------------------------------

static void send_all_cal_items(VSMP_ADAPTER *pAd, const RLM_CAL_CACHE *cache)
{
    QlCmdSetTxLpfCal(pAd, cache);
    QlCmdSetTxIqCal(pAd, cache);
    QlCmdSetTxDcCal(pAd, cache);
    QlCmdSetRxFiCal(pAd, cache);
    for (u32 group = 0; group < CAL_GROUP_NUM; group++)
        QlCmdSetRxFdCal(pAd, cache, group);
}

void rlmCalCacheApply(VSMP_ADAPTER *pAd, const RLM_CAL_CACHE *cache)
{
    if (!pAd->CommonCfg.CalCacheApply && !pAd->CommonCfg.dbdc_mode)
        return;
    if (rlmCalCacheDone(cache))
        send_all_cal_items(pAd, cache);
    QlCmdSetRlmPorCal(pAd);
}

// --- results of a stored factory run ----------------------------------------------------------------------------

struct StoredItem {
    const char *banner, *title;
    u32 item;
    u32 at, size, done;
    u8 header;
    u16 block; // length in bytes of the results for one channel group
};
#define STORED(member) offsetof(RLM_CAL_CACHE, member), sizeof(RLM_CAL_CACHE::member)
#define BANNER(name) "\33[41m %s " name " ------------>\33[m"
static constexpr StoredItem kTransmit[] = {
    {BANNER("PRECAL_TXLPF"), "PRECAL_TXLPF: ", PRE_CAL_TXLPF, STORED(txlpf), CAL_DONE_TXLPF, 8, 24},
    {BANNER("PRECAL_TXIQ"), "PRECAL_TXIQ: ", PRE_CAL_TXIQ, STORED(txiq), CAL_DONE_TXIQ, 4, 144},
    {BANNER("PRECAL_TXDC"), "PRECAL_TXDC: ", PRE_CAL_TXDC, STORED(txdc), CAL_DONE_TXDC, 4, 144},
};
static constexpr StoredItem kRxFi{
    BANNER("PRECAL_RXFI"), "PRECAL_RXFI: ", PRE_CAL_RXFI, STORED(rxfi), CAL_DONE_RXFI, 4, 96};

// Takes the next record from the front of the stored results, and returns its header and channel groups. Takes nothing,
// and returns an empty span, if this record belongs to another item or is longer than the rest of the image.
static std::span<const u8> take_cal_record(std::span<const u8> &image, u32 item)
{
    const auto *head = wire_record_at<PRE_CAL_RECORD>(image);
    if (!head || head->item != item || head->length < sizeof(head->length) ||
        head->length > image.size() - sizeof(head->item))
        return {};
    const auto record = image.first(sizeof(head->item) + head->length);
    image = image.subspan(record.size());
    return record.subspan(sizeof(PRE_CAL_RECORD));
}

// Copies the next record of the stored results into the cache. The record's group_map has a bit for each channel group
// with results. If the record is too short for a group's results, clears the group's bit in the cache: otherwise, the
// firmware would use zeros for this group.
static void load_cal_item(const char *name, std::span<const u8> &image, const StoredItem &row, RLM_CAL_CACHE *cache)
{
    std::span<const u8> record = take_cal_record(image, row.item);
    if (record.size() < row.header)
        return;
    LOG(LOG_CFG, LOG_TRACE, row.banner, name);
    u8 *to = reinterpret_cast<u8 *>(cache) + row.at;
    os_move_mem(to, record.data(), row.header);
    le16 &groups = reinterpret_cast<RestoreHead *>(to)->group_map;
    record = record.subspan(row.header);
    for (u32 group = 0; group < CAL_GROUP_NUM; group++) {
        if (!(groups >> group & 1))
            continue;
        if (record.size() < row.block) {
            groups = u16(groups & ~(1u << group));
            continue;
        }
        os_move_mem(to + row.header + group * row.block, record.data(), row.block);
        record = record.subspan(row.block);
    }
    cache->done |= row.done;
    hex_dump(row.title, to, row.size);
}

static void load_rx_fd_cal_items(const char *name, std::span<const u8> &image, RLM_CAL_CACHE *cache)
{
    constexpr u32 header = offsetof(RXFD_CAL_INFO_T, data);
    for (u32 slot = 0; slot < CAL_GROUP_NUM; slot++) {
        const std::span<const u8> record = take_cal_record(image, PRE_CAL_RXFD);
        const auto *head = wire_record_at<RestoreHead>(record);
        if (!head)
            return;
        if (head->next >= CAL_GROUP_NUM)
            continue;
        const bool has_data = head->group_map >> head->next & 1;
        if (has_data && record.size() < sizeof(RXFD_CAL_INFO_T))
            continue;
        LOG(LOG_CFG, LOG_TRACE, BANNER("PRECAL_RXFD"), name);
        RXFD_CAL_INFO_T &to = cache->rxfd[slot];
        os_move_mem(&to, record.data(), header);
        if (has_data)
            os_move_mem(to.data, record.data() + header, sizeof to.data);
        cache->done |= CAL_DONE_RXFD << slot;
        hex_dump("PRECAL_RXFD: ", &to, sizeof to);
    }
}

Status QlCmdPreCalReStoreProc(VSMP_ADAPTER *pAd, std::span<const u8> image)
{
    LOG(LOG_CFG, LOG_TRACE, "%s----------------->", __func__);
    auto *cache = os_alloc_zeroed<RLM_CAL_CACHE>(pAd);
    if (!cache) {
        LOG(LOG_CFG, LOG_OFF, "\33[41m %s: Not enough memory for dynamic allocating !!!! \33[m", __func__);
        return STATUS_FAIL;
    }
    for (const StoredItem &row : kTransmit)
        load_cal_item(__func__, image, row, cache);
    load_rx_fd_cal_items(__func__, image, cache);
    load_cal_item(__func__, image, kRxFi, cache);
    send_all_cal_items(pAd, cache);
    os_free_mem(cache);
    LOG(LOG_CFG, LOG_TRACE, "%s<-----------------", __func__);
    return STATUS_OK;
}

// --- trim of the power amplifiers -------------------------------------------------------------------------------

static constexpr FwOp long_wait_set_op(u8 ext)
{
    return {.ext = ext, .flags = FW_SET, .expect = FW_ANY_LENGTH, .rsp = EventExtCmdResult, .wait_ms = 60000};
}

struct PaTrim {
    le32 item, length;
    le16 value[8];
};
WIRE_SIZE(PaTrim, 24);

Status QlCmdPATrimReStoreProc(VSMP_ADAPTER *pAd)
{
    constexpr u16 offsets[] = {0x338, 0x33A, 0x33C, 0x33E, 0x3B3, 0x3B5, 0x3B7, 0x3B9};
    PaTrim cmd{.item = 0, .length = sizeof cmd.value};
    for (u32 i = 0; i < std::size(offsets); i++) {
        u16 value = 0;
        vs54xx_eeprom_read16(pAd, offsets[i], &value);
        cmd.value[i] = value;
    }
    for (u32 wf = 0; wf < std::size(offsets) / 2; wf++)
        LOG(LOG_FW, LOG_OFF, "\33[32m%s: WF%d = 0x%08x \33[m", __func__, wf,
            cmd.value[2 * wf] | u32(cmd.value[2 * wf + 1]) << 16);
    FwOp op = long_wait_set_op(EXT_CMD_ID_PA_TRIM_RESTORE);
    op.log = LOG_ERROR;
    op.result = "%s:(Status = %d)";
    return send_cmd(pAd, __func__, op, cmd);
}

Status QlCmdCalReStoreFromFileProc(VSMP_ADAPTER *pAd, u32 item)
{
    if (item == 0)
        return QlCmdPATrimReStoreProc(pAd);
    LOG(LOG_CFG, LOG_OFF, "\33[41m%s : Not support for restoring this item !!\33[m", __func__);
    return STATUS_FAIL;
}

// --- results of one channel -------------------------------------------------------------------------------------

struct ChannelCal {
    u8 direction, is_sec_bw80, reserved2[2];
    le16 freq;
    u8 central_channel, bw, is_5g, online, dbdc_mode, reserved11;
};
WIRE_SIZE(ChannelCal, 12);

struct ChannelCalAnswer {
    u8 direction, reserved1[3];
    le16 freq; // the CAL_RESULT begins at this field
    u8 bw, reserved7[2], valid;
};

template <class Result>
static bool handle_cal_result_reply(const char *name, CMD_MSG *msg, std::span<const u8> reply)
{
    constexpr u32 result_at = offsetof(ChannelCalAnswer, freq);
    const auto *answer = wire_record_at<ChannelCalAnswer>(reply);
    if (!answer)
        return false;
    const bool to_chip = answer->direction == CAL_TO_CHIP;
    if (!answer->valid)
        LOG(LOG_CFG, LOG_ERROR,
            to_chip ? "%s:(ret = %d) write CR for CH %d ,BW %d FAILED!"
                    : "%s:(ret = %d) calibration for CH %d ,BW %d FAILED!",
            name, 0, u16(answer->freq), answer->bw);
    if (to_chip || !answer->valid)
        return answer->valid;
    LOG(LOG_CFG, LOG_ERROR, "========== %s GOT result ========", name);
    return copy_reply_part(msg, reply, result_at, sizeof(Result));
}
static bool QlCmdGetRXDCOCCalResultRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    return handle_cal_result_reply<DCOC_RESULT>(__func__, msg, reply);
}
static bool QlCmdGetTXDPDCalResultRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    return handle_cal_result_reply<DPD_RESULT>(__func__, msg, reply);
}

template <class Result>
static Status transfer_channel_cal_result(VSMP_ADAPTER *pAd, const char *name, u8 ext, RspHandler rsp, u8 direction,
                                          CAL_TARGET target, Result *result)
{
    struct Command {
        ChannelCal head;
        u8 data[sizeof(Result::data)];
    };
    if (pAd->E2pAccessMode != E2P_FLASH_MODE && pAd->E2pAccessMode != E2P_BIN_MODE) {
        LOG(LOG_CFG, LOG_ERROR, "%s : Currently not in FLASH or BIN MODE,return. ", name);
        return STATUS_OK;
    }
    LOG(LOG_CFG, LOG_TRACE, "%s: send cmd Direction[%s] Freq [%d] Input Cent[%d] BW[%d] Band[%d] SecBW80[%d]", name,
        direction == CAL_TO_CHIP ? "ToCR" : "FromCR", target.Freq, target.CentralChannel, target.Bw, target.Is5G,
        target.IsSecBW80);
    Command cmd{.head = {.direction = direction,
                         .is_sec_bw80 = target.IsSecBW80,
                         .freq = target.Freq,
                         .central_channel = target.CentralChannel,
                         .bw = target.Bw,
                         .is_5g = target.Is5G,
                         .online = target.Online,
                         .dbdc_mode = pAd->CommonCfg.dbdc_mode}};
    if (direction == CAL_TO_CHIP)
        os_move_mem(cmd.data, result->data, sizeof cmd.data);
    return send_cmd(pAd, name, fw_read_op(ext, sizeof cmd, rsp), cmd, result);
}

Status QlCmdGetRXDCOCCalResult(VSMP_ADAPTER *pAd, u8 direction, CAL_TARGET target, DCOC_RESULT *result)
{
    return transfer_channel_cal_result(pAd, __func__, EXT_CMD_ID_RXDCOC_CAL_RESULT, QlCmdGetRXDCOCCalResultRsp,
                                       direction, target, result);
}
Status QlCmdGetTXDPDCalResult(VSMP_ADAPTER *pAd, u8 direction, CAL_TARGET target, DPD_RESULT *result)
{
    return transfer_channel_cal_result(pAd, __func__, EXT_CMD_ID_TXDPD_CAL_RESULT, QlCmdGetTXDPDCalResultRsp, direction,
                                       target, result);
}

// --- calibration runs and modes ---------------------------------------------------------------------------------

struct PreCalRun {
    le16 groups;
    u8 items, reserved3;
};

Status QlCmdGetPreCalResult(VSMP_ADAPTER *pAd, u8 items, u16 groups)
{
    LOG(LOG_CFG, LOG_TRACE, "%s----------------->", __func__);
    const Status ret =
        send_cmd(pAd, __func__, long_wait_set_op(EXT_CMD_ID_GET_PRECAL_RESULT), PreCalRun{groups, items});
    LOG(LOG_CFG, LOG_TRACE, "%s<-----------------", __func__);
    return ret;
}

Status QlCmdThermalReCalMode(VSMP_ADAPTER *pAd, u8 mode)
{
    return send_cmd(pAd, __func__, long_wait_set_op(EXT_CMD_ID_THERMAL_RECAL_MODE), std::array<u8, 4>{mode});
}

static bool QlCmdRDCERsp(CMD_MSG *, std::span<const u8> reply)
{
    if (reply.empty())
        return false;
    LOG(LOG_ANY, LOG_ERROR, reply[0] ? "%s:(ret = %d) RDCE VERIFY [PASS]" : "%s:(ret = %d) RDCE VERIFY [FAIL]",
        __func__, reply[0]);
    return true;
}

Status QlCmdRDCE(VSMP_ADAPTER *pAd, u8 type, u8 value1, u8 value2)
{
    const FwOp op = fw_read_op(EXT_CMD_ID_RDCE, 4, QlCmdRDCERsp);
    return send_cmd(pAd, __func__, op, std::array<u8, 4>{0, type, value1, value2});
}

struct ThermoCal {
    u8 enable, source_mode, rf_diff_temp, value3, value4, value5, value6, reserved7;
    struct ImageByte {
        le16 offset;
        u8 value, reserved3;
    } image[3];
};
WIRE_SIZE(ThermoCal, 20);

Status QlCmdThermoCal(VSMP_ADAPTER *pAd, const THERMO_CFG &cfg)
{
    constexpr u16 first_offset = 0x53;
    LOG(LOG_FW, LOG_TRACE, "%s: IsEnable = %d, SourceMode = %d, RFDiffTemp = %d", __func__, cfg.Enable, cfg.SourceMode,
        cfg.RFDiffTemp);
    ThermoCal cmd{.enable = cfg.Enable,
                  .source_mode = cfg.SourceMode,
                  .rf_diff_temp = cfg.RFDiffTemp,
                  .value3 = cfg.Value3,
                  .value4 = cfg.Value4,
                  .value5 = u8(cfg.Value5),
                  .value6 = u8(cfg.Value6)};
    for (u16 i = 0; i < std::size(cmd.image); i++)
        cmd.image[i] = {u16(first_offset + i), pAd->e2p_buffer[first_offset + i]};
    LOG(LOG_FW, LOG_TRACE, "%s: sizeof(Thermo) = %lu", __func__, sizeof cmd);
    return send_cmd(pAd, __func__, fw_set_op(EXT_CMD_ID_THERMO_CAL), cmd);
}
