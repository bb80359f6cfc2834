#include "ql_wifi/mcu/fw_event.h"

#include "ql_wifi/entry/fw_event_handlers.h"
#include "ql_wifi/entry/fw_event_payload.h"
#include "ql_wifi/mcu/fw_channel.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"

static constexpr const std::span<const FW_EVENT_ROW> *kEventRows[] = {&fw_event_rows, &fw_event_payload_rows};

// --- log lines for the status of a command ----------------------------------------------------------------------

struct CmdResult { // payload of EVENT_ID_CMD_RESULT
    u8 status, cid;
};
WIRE_SIZE(CmdResult, 2);

static void log_cmd_result(const char *name, u32 level, u32 status, const char *failure)
{
    if (status == STATUS_OK)
        LOG(LOG_FW, level, "%s: CMD Success", name);
    else if (status == FW_STATUS_UNSUPPORTED)
        LOG(LOG_FW, level, "%s: CMD Non-Support", name);
    else
        LOG(LOG_FW, level, failure, name, status);
}

static void EventGenericEventHandler(std::span<const u8> payload)
{
    const auto *result = wire_record_at<CmdResult>(payload);
    if (!result)
        return;
    LOG(LOG_FW, LOG_INFO, "%s: EventCmdResult.ucCID = 0x%x", __func__, result->cid);
    log_cmd_result(__func__, LOG_OFF, result->status, "%s: CMD Fail!, EventCmdResult.ucStatus = 0x%x");
}

static void EventExtGenericEventHandler(std::span<const u8> payload)
{
    const auto *result = wire_record_at<ExtCmdResult>(payload);
    if (!result)
        return;
    LOG(LOG_FW, LOG_INFO, "%s: EventExtCmdResult.ucExTenCID = 0x%x", __func__, result->ext_cid);
    log_cmd_result(__func__, LOG_INFO, result->status, "%s: CMD Fail!, EventExtCmdResult.u4Status = 0x%x");
}

void GenericEventHandler(u8 event_id, std::span<const u8> payload)
{
    if (event_id == EVENT_ID_CMD_RESULT)
        EventGenericEventHandler(payload);
    else if (event_id == EVENT_ID_EXT_EVENT)
        EventExtGenericEventHandler(payload);
    else
        LOG(LOG_FW, LOG_OFF, "%s: Unknown Event(%x)", __func__, event_id);
}

// --- replies to commands ----------------------------------------------------------------------------------------

static bool is_rom_code_reply(u8 eid)
{
    return eid == EVENT_ID_DL_RSP_2 || eid == EVENT_ID_DL_RSP_4 || eid == EVENT_ID_DL_RSP_EF;
}

static void FillRspPayloadLenAndDumpExpectLenAndRspLenInfo(const FW_EVENT &event, CMD_MSG *msg)
{
    CMD_MSG_ATTR &attr = msg->attr;
    LOG(LOG_FW, LOG_ERROR, "expect response len(%d), command response len(%zd) invalid", attr.expect_size,
        event.payload.size());
    LOG(LOG_FW, LOG_ERROR, "%s:cmd_type = 0x%x, ext_cmd_type = 0x%x, FW_RXD_EXT_EID = 0x%x", __func__, attr.cmd_type,
        attr.ext_cmd_type, event.ext_eid);
    attr.expect_size = u16(event.payload.size());
}

static void CallEventHookHandlerOrDumpErrorMsg(const FW_EVENT &event, CMD_MSG *msg)
{
    const CMD_MSG_ATTR &attr = msg->attr;
    if (attr.rsp_handler) {
        msg->answered = attr.rsp_handler(msg, event.payload);
        return;
    }
    LOG(LOG_FW, LOG_ERROR, "%s(): rsp_handler is NULL!!!!(cmd_type = 0x%x, ext_cmd_type = 0x%x, FW_RXD_EXT_EID = 0x%x)",
        __func__, attr.cmd_type, attr.ext_cmd_type, event.ext_eid);
    if (event.ext_eid == EXT_EVENT_ID_CMD_RESULT)
        GenericEventHandler(event.eid, event.payload);
}

// Returns the event's payload if it is the generic result, else null.
static const ExtCmdResult *parse_generic_result(const FW_EVENT &event)
{
    const bool is_one = event.eid == EVENT_ID_EXT_EVENT && event.ext_eid == EXT_EVENT_ID_CMD_RESULT &&
                        event.payload.size() == sizeof(ExtCmdResult);
    return is_one ? wire_record_at<ExtCmdResult>(event.payload) : nullptr;
}

// True: the firmware refused a read, and sent the generic result in place of the value. The length of the reply can't
// show this, since a value may be as long as the generic result.
static bool is_refused_read(const FW_EVENT &event, const CMD_MSG_ATTR &attr)
{
    return attr.rsp_buf && !attr.wants_generic_result && parse_generic_result(event);
}

// Handles the reply EVENT_ID_CMD_RESULT, which contains only a status. The command's reply handler does not run.
// Commands with CMD_FLAG_NA, such as those of the firmware download, get the status in their reply buffer. For others,
// the status becomes the result, but a command that reads a value still counts as unanswered.
static void store_short_cmd_result(const FW_EVENT &event, CMD_MSG *msg)
{
    GenericEventHandler(event.eid, event.payload);
    const auto *result = wire_record_at<CmdResult>(event.payload);
    if (msg->attr.ctrl_flags & CMD_FLAG_NA && msg->attr.rsp_buf) {
        msg->answered = copy_reply_part(msg, event.payload, offsetof(CmdResult, status), sizeof(CmdResult::status));
    } else if (result) {
        msg->result = result->status;
        msg->answered = !msg->attr.rsp_buf;
    }
}

static void handle_cmd_reply(const FW_EVENT &event, CMD_MSG *msg)
{
    // Any event answers a command that expects no payload. For EVENT_ID_CMD_RESULT and replies of the ROM code, the
    // branches below overwrite this value.
    msg->answered = msg->attr.expect_size == 0;
    if (const ExtCmdResult *result = parse_generic_result(event))
        msg->result = result->status;
    if (event.eid == EVENT_ID_CMD_RESULT)
        store_short_cmd_result(event, msg);
    else if (is_refused_read(event, msg->attr))
        GenericEventHandler(event.eid, event.payload);
    else if (is_rom_code_reply(event.eid))
        msg->answered = msg->attr.rsp_handler && msg->attr.rsp_handler(msg, event.payload);
    else if (is_expected_reply_len(event.eid, u32(event.payload.size()), msg->attr))
        CallEventHookHandlerOrDumpErrorMsg(event, msg);
    else
        FillRspPayloadLenAndDumpExpectLenAndRspLenInfo(event, msg);
}

// Returns the command that waits for the event, or null. A command that already has its answer does not count: the
// firmware may first send a value, and then confirm the command.
static CMD_MSG *find_waiting_cmd(DUVOZ_CTRL &ctl, const FW_EVENT &event)
{
    BhLock guard{ctl.lock};
    for (CMD_MSG &msg : ListEach<&CMD_MSG::list>(&ctl.ackq)) {
        LOG(LOG_FW, LOG_INFO, "%s: msg->seq=%x, field.seq_num=%x, msg->attr.ctrl.expect_size=%d",
            "HandleSeqNonZeroNormalEvents", msg.seq, event.seq, msg.attr.expect_size);
        if (msg.seq == event.seq)
            return msg.answered ? nullptr : &msg;
    }
    return nullptr;
}

// Passes a reply to the command that waits for it, and wakes the command's sender. The sender then removes the message
// from the list ackq. If no command waits for the reply, drops the reply.
static void HandleSeqNonZeroNormalEvents(VSMP_ADAPTER *pAd, const FW_EVENT &event)
{
    CMD_MSG *msg = find_waiting_cmd(pAd->ctl, event);
    if (!msg)
        return;

    LOG(LOG_FW, LOG_INFO, "%s (seq=%d)", __func__, msg->seq);
    VSMP_GetCurrentSystemTime(&msg->receive_time);
    LOG(LOG_FW, LOG_INFO, "%s: CMD_ID(0x%x 0x%x),total spent %ld ms", __func__, msg->attr.cmd_type,
        msg->attr.ext_cmd_type, (msg->receive_time - msg->send_time) * 1000 / OS_HZ);
    handle_cmd_reply(event, msg);
    LOG(LOG_FW, LOG_INFO, "%s: need_wait=%d", __func__, msg->attr.ctrl_flags & CMD_FLAG_NEED_WAIT ? 1 : 0);
    complete(msg->ack_done);
}

// --- events that answer no command ------------------------------------------------------------------------------

static const FW_EVENT_ROW *find_event_row(u8 ext_eid)
{
    for (const auto *rows : kEventRows)
        for (const FW_EVENT_ROW &row : *rows)
            if (row.ext_eid == ext_eid)
                return &row;
    return nullptr;
}

static void EventExtEventHandler(VSMP_ADAPTER *pAd, const FW_EVENT &event)
{
    const FW_EVENT_ROW *row = find_event_row(event.ext_eid);
    if (!row)
        LOG(LOG_FW, LOG_OFF, "%s: Unknown Ext Event(%x)", __func__, event.ext_eid);
    else if (event.payload.size() < row->min_len)
        LOG(LOG_FW, LOG_ERROR, "%s: Ext Event(%x) of %d bytes is too short", __func__, event.ext_eid,
            event.payload.size());
    else
        row->handler(pAd, event);
}

static void UnsolicitedEventHandler(VSMP_ADAPTER *pAd, const FW_EVENT &event)
{
    if (event.eid == EVENT_ID_EXT_EVENT)
        EventExtEventHandler(pAd, event);
    else if (event.eid == EVENT_ID_CH_PRIVILEGE)
        LOG(LOG_FW, LOG_INFO, "%s", "EventChPrivilegeHandler");
    else
        LOG(LOG_FW, LOG_OFF, "%s: Unknown Event(%x)", __func__, event.eid);
}

// --- reception of events ----------------------------------------------------------------------------------------

static constexpr u32 SHORT_HEADER = offsetof(FW_RXD, ext_eid);
static u32 event_header_len(u8 eid)
{
    return eid == EVENT_ID_CMD_RESULT || is_rom_code_reply(eid) ? SHORT_HEADER : sizeof(FW_RXD);
}

// Cuts the received bytes to the length in the event's header. Returns an empty span if this length is impossible:
// shorter than the header, or longer than the received bytes.
static std::span<const u8> trim_event(std::span<const u8> received)
{
    if (received.size() < SHORT_HEADER)
        return {};
    const auto *rxd = reinterpret_cast<const FW_RXD *>(received.data());
    const u32 length = rxd->length;
    return length >= event_header_len(rxd->eid) && length <= received.size() ? received.first(length)
                                                                             : std::span<const u8>{};
}

static FW_EVENT parse_event_header(std::span<const u8> event)
{
    const auto byte = [event](std::size_t at) { return at < event.size() ? event[at] : u8(0); };
    const u8 eid = byte(offsetof(FW_RXD, eid));
    return {.eid = eid,
            .seq = byte(offsetof(FW_RXD, seq_num)),
            .ext_eid = byte(offsetof(FW_RXD, ext_eid)), // an event with a short header has payload in this byte
            .s2d_index = byte(offsetof(FW_RXD, s2d_index)),
            .payload = event.subspan(event_header_len(eid))};
}

static bool is_cmd_reply(const FW_EVENT &event)
{
    return event.seq != 0 && event.ext_eid != EXT_EVENT_ID_FW_LOG_2_HOST &&
           event.ext_eid != EXT_EVENT_ID_FW_TEXT_DUMP && event.ext_eid != EXT_EVENT_ID_THERMAL_PROTECT;
}

void DuvozQLRxEventHandler(VSMP_ADAPTER *pAd, const u8 *data, NDIS_PACKET *pkt)
{
    if (!is_fw_cmd_channel_up(pAd->ctl))
        return;
    const std::span<const u8> received = trim_event({data, pkt->data + pkt->len});
    if (received.empty()) {
        LOG(LOG_FW, LOG_ERROR, "%s: an event's length does not fit its buffer", "DuvozQLRxProcessEvent");
        return;
    }
    // The handlers read a copy of the event. A zero byte behind the copy ends the text of a text event.
    const u32 length = u32(received.size());
    CMD_MSG *copy = DuvozAllocCmdMsg(pAd, length + 1);
    if (!copy)
        return;
    DuvozAppendCmdMsg(copy, received.data(), length);
    DuvozAppendCmdMsg(copy, "", 1);

    const FW_EVENT event = parse_event_header({copy->net_pkt->data, length});
    LOG(LOG_FW, LOG_INFO, "%s: seq_num=%d, ext_eid=%x", "DuvozQLRxProcessEvent", event.seq, event.ext_eid);
    if (is_cmd_reply(event))
        HandleSeqNonZeroNormalEvents(pAd, event);
    else
        UnsolicitedEventHandler(pAd, event);
    DuvozForceFreeCmdMsg(copy);
}
