#include "ql_wifi/mcu/fw_cmd.h"

#include "ql_wifi/mcu/fw_channel.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

CMD_MSG *alloc_cmd(VSMP_ADAPTER *pAd, const FwOp &op, u32 room, FwReply reply)
{
    CMD_MSG *msg = DuvozAllocCmdMsg(pAd, room);
    if (msg)
        DuvozInitCmdMsg(msg, {.mcu_dest = op.dest,
                              .cmd_type = op.cmd,
                              .ext_cmd_type = op.ext,
                              .ctrl_flags = op.flags,
                              .expect_size = op.expect,
                              .wait_time = op.wait_ms,
                              .rsp_buf = reply.buf,
                              .rsp_buf_len = reply.len,
                              .rsp_handler = op.rsp,
                              .wants_generic_result = op.wants_generic_result,
                              .returns_firmware_status = op.refusal != Refusal::IsLogged});
    return msg;
}

void append_to_cmd(CMD_MSG *msg, std::span<const u8> piece) { DuvozAppendCmdMsg(msg, piece.data(), u32(piece.size())); }

Status send_built_cmd(VSMP_ADAPTER *pAd, const char *name, const FwOp &op, CMD_MSG *msg)
{
    const Status status = msg ? pAd->chipOps.SendCmdMsg(pAd, msg) : STATUS_NO_RESOURCE;
    const u32 level = msg ? op.log : std::min<u32>(op.log, LOG_ERROR);
    if (op.result && (status != STATUS_OK || !op.quiet))
        LOG(op.category, level, op.result, name, status);
    return status;
}

Status send_cmd(VSMP_ADAPTER *pAd, const char *name, const FwOp &op, std::span<const u8> payload, FwReply reply)
{
    CMD_MSG *msg = alloc_cmd(pAd, op, u32(payload.size()), reply);
    append_to_cmd(msg, payload);
    return send_built_cmd(pAd, name, op, msg);
}

bool copy_reply_part(CMD_MSG *msg, std::span<const u8> reply, u32 from, u32 length)
{
    if (!msg->attr.rsp_buf || msg->attr.rsp_buf_len < length || reply.size() < from + length)
        return false;
    os_move_mem(msg->attr.rsp_buf, reply.data() + from, length);
    return true;
}

bool log_ext_result(const char *name, u32 level, std::span<const u8> reply)
{
    const auto *result = wire_record_at<ExtCmdResult>(reply);
    if (!result)
        return false;
    LOG(LOG_FW, level, "%s: EventExtCmdResult.ucExTenCID = 0x%x", name, result->ext_cid);
    LOG(LOG_FW, level, "%s: EventExtCmdResult.u4Status = 0x%x", name, u32(result->status));
    return true;
}

bool store_ext_result(CMD_MSG *msg, const char *name, u32 level, std::span<const u8> reply)
{
    const auto *result = wire_record_at<ExtCmdResult>(reply);
    // Only the generic result contains a command number and a status. A reply in another format has other data in these
    // bytes.
    if (result && result->ext_cid == msg->attr.ext_cmd_type)
        msg->result = result->status;
    return log_ext_result(name, level, reply);
}

bool EventExtCmdResult(CMD_MSG *msg, std::span<const u8> reply)
{
    return store_ext_result(msg, __func__, LOG_INFO, reply);
}
bool CmdExtPmMgtBitRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    return store_ext_result(msg, __func__, LOG_TRACE, reply);
}
bool CmdExtPmStateCtrlRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    return store_ext_result(msg, __func__, LOG_TRACE, reply);
}
bool CmdEfuseBufferModeRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    return store_ext_result(msg, __func__, LOG_INFO, reply);
}
