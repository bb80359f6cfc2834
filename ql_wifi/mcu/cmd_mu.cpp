#include "ql_wifi/mcu/cmd_mu.h"

#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/txbf/mu_reply.h"
#include "ql_wifi/txbf/mura.h"

Status send_mu_mimo_cmd(VSMP_ADAPTER *pAd, const char *name, const MU_REQUEST &request, std::span<const u8> payload,
                        std::span<u8> values)
{
    const bool is_mura = request.ext == EXT_CMD_ID_MURA_CTRL;
    FwOp op{.ext = request.ext,
            .flags = CMD_FLAG_SET | CMD_FLAG_RESERVED_02,
            .category = LOG_BF,
            .result = is_mura ? "%s:(Ret = %d_" : "%s:(Ret = %d"};
    MU_ANSWER answer{request.event, values};
    FwReply memory;
    if (request.reply) {
        op.flags = CMD_FLAG_NEED_RSP | CMD_FLAG_NEED_WAIT;
        op.expect = request.reply;
        op.rsp = is_mura ? MuraEventDispatcher : eventDispatcher;
        memory = &answer;
    }
    CMD_MSG *msg = alloc_cmd(pAd, op, u32(sizeof(le32) + payload.size()), memory);
    append_to_cmd(msg, le32(request.id));
    append_to_cmd(msg, payload);
    return send_built_cmd(pAd, name, op, msg);
}

bool copy_mu_reply_values(const char *name, CMD_MSG *msg, std::span<const u8> reply)
{
    if (reply.size() <= sizeof(le32)) {
        LOG(LOG_BF, LOG_ERROR, "%s: error !! event fill null!!", name);
        return false;
    }
    const auto *answer = static_cast<const MU_ANSWER *>(msg->attr.rsp_buf);
    if (!answer) {
        LOG(LOG_BF, LOG_ERROR, "%s: error !! buffer not specific by cmd", name);
        return false;
    }
    const std::span<const u8> values = reply.subspan(sizeof(le32));
    if (*wire_record_at<le32>(reply) != answer->event || values.size() < answer->values.size())
        return false;
    if (!answer->values.empty())
        os_move_mem(answer->values.data(), values.data(), u32(answer->values.size()));
    return true;
}
