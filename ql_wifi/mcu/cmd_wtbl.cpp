#include "ql_wifi/mcu/cmd_wtbl.h"

#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/chip.h"

#include <algorithm>

namespace {

constexpr u32 ELEMENTS_MAX = 304;

struct UpdateHeader {
    u8 wlan_idx, operation;
    le16 count;
    u8 reserved4[4];
};
WIRE_SIZE(UpdateHeader, 8);

// Header of the reply to a query. The requested elements follow this header. The firmware has filled them in.
struct QueryReply {
    ExtCmdResult result;
    UpdateHeader update;
    u8 reserved16[12];
};
WIRE_SIZE(QueryReply, 28);

// --- log lines for each element -----------------------------------------------------------------------------------
// Log texts for elements whose fields are single bytes. The index is the element's tag. Null: the element has other
// fields, or no text.
constexpr const char *kByteFieldTexts[] = {
    nullptr,
    "%s(WTBL_RX), ucRcid = %d, ucRca1 = %d, ucRca2 = %d, ucRv = %d",
    "%s(WTBL_HT), ucHt = %d, ucLdpc = %d, ucAf = %d, ucMm = %d",
    "%s(WTBL_VHT), ucLdpcVht = %d, ucDynBw = %d, ucVht = %d, ucTxopPsCap = %d",
    "%s(WTBL_PEER_PS), ucDuIPsm = %d, ucIPsm = %d",
    "%s(WTBL_TX_PS), ucTxPs = %d",
    "%s(WTBL_HDR_TRANS), ucTd = %d, ucFd = %d, ucDisRhtr = %d",
    nullptr,
    nullptr,
    "%s(WTBL_RDG), ucRdgBa = %d, ucR = %d",
    "%s(WTBL_PROTECTION), ucRts = %d",
    "%s(WTBL_CLEAR), ucClear = %d",
    "%s(WTBL_BF), ucTiBf = %d, ucTeBf = %d, ucTibfVht = %d, ucTebfVht = %d, ucGid = %d, ucPfmuIdx = %d",
    "%s(WTBL_SMPS), ucSmPs = %d",
    nullptr,
    nullptr,
    "%s(WTBL_BF), ucSpeIdx = %d",
};

void log_wtbl_fields(const char *name, const WtblGeneric &e)
{
    LOG(LOG_FW, LOG_INFO,
        "%s(WTBL_GENERIC), aucPeerAddress = %pM, ucMUARIndex = %d, ucSkipTx = %d, ucCfAck = %d, ucQos = %d, ucQos = "
        "%d, ucAdm = %d, u2PartialAID = %d",
        name, e.peer_addr, e.muar_idx, e.skip_tx, e.cf_ack, e.qos, e.reserved14, e.adm, u16(e.partial_aid));
}

void log_wtbl_fields(const char *name, const WtblSecurityKey &e) // the key itself is never logged
{
    LOG(LOG_FW, LOG_INFO, "%s(WTBL_SECURITY_KEY), ucAddRemove = %d, ucAlgorithmId = %d, ucKeyId = %d, ucKeyLen = %d",
        name, e.remove, e.algorithm, e.key_id, e.key_len);
}

void log_wtbl_fields(const char *name, const WtblBa &e)
{
    if (e.session_type == BA_SESSION_RECIPIENT)
        LOG(LOG_FW, LOG_INFO,
            "%s(WTBL_BA), Recipient, ucTid = %d, ucBaSessionType = %d, aucPeerAddress = %pM, ucRstBaTid = %d, "
            "ucRstBaSel = %d, ucStartRstBaSb = %d",
            name, e.tid, e.session_type, e.peer_addr, e.reset_tid, e.reset_sel, e.start_reset);
    else
        LOG(LOG_FW, LOG_INFO,
            "%s(WTBL_BA), Originator, ucTid = %d, ucBaSessionType = %d, u2Sn = %d, ucBaEn = %d, ucBaSize = %d", name,
            e.tid, e.session_type, u16(e.sn), e.enable, e.size);
}

void log_wtbl_set_element(const char *name, u16 tag, const u8 *element)
{
    switch (tag) {
    case WtblGeneric::TAG:
        return log_wtbl_fields(name, *reinterpret_cast<const WtblGeneric *>(element));
    case WtblSecurityKey::TAG:
        return log_wtbl_fields(name, *reinterpret_cast<const WtblSecurityKey *>(element));
    case WtblBa::TAG:
        return log_wtbl_fields(name, *reinterpret_cast<const WtblBa *>(element));
    case WtblDump::TAG:
        LOG(LOG_FW, LOG_INFO, "%s(WTBL_DUMP), WTBL_BUFFER_SIZE = %d", name, sizeof(WtblDump::words));
        return;
    default:
        LOG(LOG_FW, LOG_INFO, kByteFieldTexts[tag], name, element[4], element[5], element[6], element[7], element[8],
            element[9]);
    }
}

void log_wtbl_element(const char *name, u8 operation, std::span<const u8> element)
{
    u8 shown[sizeof(WtblSecurityKey)] = {}; // a shorter element is padded with zeros
    os_move_mem(shown, element.data(), u32(std::min(element.size(), sizeof shown)));
    const u16 tag = reinterpret_cast<const TLV_HEADER *>(shown)->tag;
    LOG(LOG_FW, LOG_INFO, "%s, TLV(%d, %d)", name, tag, element.size());

    const auto &raw = *reinterpret_cast<const WtblRawDataRw *>(shown);
    if (tag == WtblRawDataRw::TAG)
        LOG(LOG_FW, LOG_INFO, "%s(WTBL_RAW_DATA_RW), ucWtblIdx = %d, ucWhichDW = %d, u4DwMask = 0x%x, u4DwValue = 0x%x",
            name, raw.segment, raw.dw, u32(raw.keep_mask), u32(raw.value));
    else if (tag >= std::size(kByteFieldTexts))
        LOG(LOG_FW, LOG_INFO, "%s, Unknown WTBL TLV Tag(%d)", name, tag);
    else if (operation == WTBL_RESET_AND_SET || operation == WTBL_SET)
        log_wtbl_set_element(name, tag, shown);
}

// --- the list of elements -----------------------------------------------------------------------------------------
struct Summary {
    u8 count;
    u32 features; // bit n is set if the list contains an element with tag n; tags above 31 have no bit
};

// Counts the elements of a list, and stores their tags in the summary. Returns false if the length of an element is
// less than its header, or more than the rest of the list.
bool parse_wtbl_elements(const char *name, std::span<const u8> list, Summary *summary)
{
    while (!list.empty()) {
        const auto *header = wire_record_at<TLV_HEADER>(list);
        const u32 tag = header ? u16(header->tag) : 0, length = header ? u16(header->length) : 0;
        if (length < sizeof(TLV_HEADER) || length > list.size()) {
            LOG(LOG_FW, LOG_ERROR, "%s, fail to handle T(%d), L(%d)", name, tag, length);
            return false;
        }
        summary->features |= tag < 32 ? 1u << tag : 0;
        summary->count++;
        list = list.subspan(length);
    }
    LOG(LOG_FW, LOG_INFO, "%s, ucTLVNumber = %d", name, summary->count);
    return true;
}

bool is_valid_wtbl_update(u8 operation, bool has_list)
{
    switch (operation) {
    case WTBL_RESET_AND_SET:
        return true;
    case WTBL_SET:
    case WTBL_QUERY:
        return has_list;
    default:
        return operation == WTBL_RESET_ALL && !has_list;
    }
}

void log_wtbl_update(const char *name, const UpdateHeader &update, u32 features, std::span<const u8> list)
{
    if (!log_wanted(LOG_FW, LOG_INFO))
        return;
    LOG(LOG_FW, LOG_INFO, "%s, ucWlanIdx = %d, ucOperation = %d, u4EnableFeature = 0x%x", name, update.wlan_idx,
        update.operation, features);
    LOG(LOG_FW, LOG_INFO, "%s, ucRemainingTLVNumber = %d, u2RemainingTLVBufLen = %d", name, u16(update.count),
        list.size());
    while (!list.empty()) {
        const u16 length = wire_record_at<TLV_HEADER>(list)->length;
        log_wtbl_element(name, update.operation, list.first(length));
        list = list.subspan(length);
    }
}

bool CmdExtWtblUpdateCb(CMD_MSG *msg, std::span<const u8> reply)
{
    if (!msg->attr.rsp_buf)
        return store_ext_result(msg, __func__, LOG_INFO, reply);
    LOG(LOG_FW, LOG_INFO, "%s: Copy query result to buffer", __func__);
    return reply.size() > sizeof(QueryReply) &&
           copy_reply_part(msg, reply, sizeof(QueryReply), u32(reply.size() - sizeof(QueryReply)));
}

} // namespace

Status CmdExtWtblUpdate(VSMP_ADAPTER *pAd, u8 wlan_idx, u8 operation, void *elements, u16 length, bool relies)
{
    const std::span<u8> list{static_cast<u8 *>(elements), elements ? length : 0u};
    Summary summary{};
    if (!elements && length)
        LOG(LOG_FW, LOG_ERROR, "%s, pWtblGenericTlv is NULL", __func__);
    if ((!elements && length) || list.size() > ELEMENTS_MAX || !parse_wtbl_elements(__func__, list, &summary)) {
        LOG(LOG_FW, LOG_INFO, "%s:(Ret = %d)", __func__, WTBL_LIST_MALFORMED);
        return WTBL_LIST_MALFORMED;
    }
    if (!is_valid_wtbl_update(operation, elements))
        return STATUS_FAIL;

    const bool query = operation == WTBL_QUERY;
    // If the firmware refuses a key, the function fails. The refusal of another change is only logged, unless `relies`
    // is true. A refused query always fails.
    const bool sets_key = !query && summary.features & 1u << WtblSecurityKey::TAG;
    const FwOp op{.ext = EXT_CMD_ID_WTBL_UPDATE,
                  .flags = 0x0F,
                  .expect = u16(query ? sizeof(QueryReply) + length : sizeof(ExtCmdResult)),
                  .rsp = CmdExtWtblUpdateCb,
                  .refusal = sets_key || relies ? Refusal::Fails : Refusal::IsLogged,
                  .result = FW_RESULT_RET};
    const UpdateHeader update{.wlan_idx = wlan_idx, .operation = operation, .count = summary.count};
    log_wtbl_update(__func__, update, summary.features, list);

    CMD_MSG *msg = alloc_cmd(pAd, op, sizeof update + ELEMENTS_MAX, query ? FwReply(list) : FwReply{});
    append_to_cmd(msg, update);
    append_to_cmd(msg, list);
    return send_built_cmd(pAd, __func__, op, msg);
}

// --- single words of an entry -------------------------------------------------------------------------------------
Status WtblDwSet(VSMP_ADAPTER *pAd, u8 wlan_idx, u8 segment, u8 dw, u32 keep_mask, u32 value)
{
    return set_wtbl_element(pAd, wlan_idx,
                            WtblRawDataRw{.segment = segment, .dw = dw, .keep_mask = keep_mask, .value = value});
}

u32 WtblDwQuery(VSMP_ADAPTER *pAd, u8 wlan_idx, u8 segment, u8 dw)
{
    WtblList<sizeof(WtblRawDataRw)> list;
    list.add(WtblRawDataRw{.segment = segment, .dw = dw});
    ignore_failure(list.send(pAd, wlan_idx, WTBL_QUERY)); // if the query fails, the word stays 0
    return wire_record_at<WtblRawDataRw>(list.bytes)->value;
}

Status WtblResetAndDWsSet(VSMP_ADAPTER *pAd, u8 wlan_idx, u8 segment, std::span<const WTBL_DW> words)
{
    Status status = STATUS_OK; // status of the first command that failed
    u8 operation = WTBL_RESET_AND_SET;
    for (const WTBL_DW &word : words) {
        WtblList<sizeof(WtblRawDataRw)> list;
        list.add(WtblRawDataRw{.segment = segment, .dw = word.dw, .keep_mask = word.keep_mask, .value = word.value});
        const Status sent = list.send(pAd, wlan_idx, operation);
        operation = WTBL_SET;
        LOG(LOG_BF, LOG_OFF,
            "%s: cmd_cnt/WlanIdx/Tag/Length/WtblIdx/WhichDW/DwMask/DwValue/ret=%d/%d/%d/%d/%d/%d/0x%x/0x%x/%d \n",
            __func__, words.size(), wlan_idx, WtblRawDataRw::TAG, sizeof(WtblRawDataRw), segment, word.dw,
            word.keep_mask, word.value, sent);
        status = first_failure(status, sent);
    }
    return status;
}
