#include "ql_wifi/mcu/cmd_register.h"

#include "ql_wifi/mcu/cmd_kinds.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

// --- RF registers -----------------------------------------------------------------------------------------------

struct RfRegister {
    le32 rf_idx, offset, value;
};
WIRE_SIZE(RfRegister, 12);

Status QlCmdRFRegAccessRead(VSMP_ADAPTER *pAd, u32 rf_idx, u32 offset, u32 *value)
{
    return send_cmd(pAd, __func__, fw_read_op(EXT_CMD_ID_RF_REG_ACCESS, sizeof(RfRegister), copy_reply<8, 4>),
                    RfRegister{rf_idx, offset}, value);
}

Status QlCmdRFRegAccessWrite(VSMP_ADAPTER *pAd, u32 rf_idx, u32 offset, u32 value)
{
    return send_cmd(pAd, __func__, fw_send_only_op(EXT_CMD_ID_RF_REG_ACCESS), RfRegister{rf_idx, offset, value});
}

// --- several registers with one command -------------------------------------------------------------------------

struct RegisterEntry {
    le32 kind, address, value; // kind: 0 for a MAC register, 1 | rf_idx << 8 for an RF register
};
struct RegisterList {
    u8 reserved0[20];
    RegisterEntry entry[1];
};

static bool CmdMultipleMacRegAccessReadCb(CMD_MSG *msg, std::span<const u8> reply)
{
    if (reply.size() < offsetof(RegisterList, entry))
        return false;
    auto *list = static_cast<REG_ACCESS *>(msg->attr.rsp_buf);
    const std::size_t answered = (reply.size() - offsetof(RegisterList, entry)) / sizeof(RegisterEntry);
    const std::size_t num = std::min(answered, msg->attr.rsp_buf_len / sizeof(REG_ACCESS));
    for (u32 i = 0; i < num; i++) {
        const auto &entry =
            *wire_record_at<RegisterEntry>(reply, offsetof(RegisterList, entry) + i * sizeof(RegisterEntry));
        list[i] = {entry.address, entry.value};
        LOG(LOG_ANY, LOG_TRACE, "0x%08x=0x%08x ", list[i].Address, list[i].Value);
    }
    return true;
}

static bool log_register_write_result(const char *name, std::span<const u8> reply)
{
    const auto *status = wire_record_at<le32>(reply, offsetof(RegisterList, entry));
    if (!status || *status)
        LOG(LOG_FW, LOG_ERROR, "%s: fail", name);
    return status != nullptr;
}
static bool CmdMultipleMacRegAccessWriteCb(CMD_MSG *, std::span<const u8> reply)
{
    return log_register_write_result(__func__, reply);
}
static bool CmdMultipleRfRegAccessWriteCb(CMD_MSG *, std::span<const u8> reply)
{
    return log_register_write_result(__func__, reply);
}

template <class Entry>
static Status send_register_list(VSMP_ADAPTER *pAd, const char *name, const FwOp &op, u32 num, FwReply reply,
                                 Entry entry)
{
    CMD_MSG *msg = alloc_cmd(pAd, op, num * sizeof(RegisterEntry), reply);
    for (u32 i = 0; msg && i < num; i++)
        append_to_cmd(msg, entry(i));
    return send_built_cmd(pAd, name, op, msg);
}

Status QlCmdMultipleMacRegAccessRead(VSMP_ADAPTER *pAd, REG_ACCESS *list, u32 num)
{
    const FwOp op =
        fw_read_op(EXT_CMD_ID_MULTIPLE_REG_ACCESS, u16(offsetof(RegisterList, entry) + num * sizeof(RegisterEntry)),
                   CmdMultipleMacRegAccessReadCb);
    return send_register_list(pAd, __func__, op, num, std::span(list, num),
                              [list](u32 i) { return RegisterEntry{.address = list[i].Address}; });
}

static constexpr FwOp register_list_write_op(RspHandler rsp)
{
    return {.ext = EXT_CMD_ID_MULTIPLE_REG_ACCESS, .flags = FW_SET, .expect = sizeof(RegisterList), .rsp = rsp};
}

Status QlCmdMultipleMacRegAccessWrite(VSMP_ADAPTER *pAd, const REG_ACCESS *list, u32 num)
{
    return send_register_list(
        pAd, __func__, register_list_write_op(CmdMultipleMacRegAccessWriteCb), num, {}, [list](u32 i) {
            LOG(LOG_FW, LOG_TRACE, "%s: offset: = %x", "QlCmdMultipleMacRegAccessWrite", list[i].Address);
            return RegisterEntry{.address = list[i].Address, .value = list[i].Value};
        });
}

Status QlCmdMultipleRfRegAccessWrite(VSMP_ADAPTER *pAd, u8 rf_idx, const REG_ACCESS *list, u32 num)
{
    return send_register_list(
        pAd, __func__, register_list_write_op(CmdMultipleRfRegAccessWriteCb), num, {}, [rf_idx, list](u32 i) {
            return RegisterEntry{.kind = 1u | rf_idx << 8, .address = list[i].Address, .value = list[i].Value};
        });
}

// --- one register, also while the firmware is not running -------------------------------------------------------

Status CmdIOWrite32(VSMP_ADAPTER *pAd, u32 address, u32 value)
{
    if (pAd->ctl.fw_state != FW_STATE_RUNNING)
        return CmdInitAccessRegWrite(pAd, address, value);
    const REG_ACCESS access{address, value};
    return QlCmdMultipleMacRegAccessWrite(pAd, &access, 1);
}

u32 CmdIORead32(VSMP_ADAPTER *pAd, u32 address, u32 *value)
{
    if (pAd->ctl.fw_state != FW_STATE_RUNNING)
        return u32(CmdInitAccessRegRead(pAd, address, value));
    REG_ACCESS access{address, 0};
    ignore_failure(QlCmdMultipleMacRegAccessRead(pAd, &access, 1)); // if this read fails, the caller gets the value 0
    return *value = access.Value;
}

struct InitRegister {
    u8 write, reserved1[3];
    le32 address, value;
};
WIRE_SIZE(InitRegister, 12);

Status CmdInitAccessRegWrite(VSMP_ADAPTER *pAd, u32 address, u32 value)
{
    constexpr FwOp op{.flags = FW_SEND_ONLY, .cmd = CMD_ID_INIT_ACCESS_REG, .result = FW_RESULT_RET};
    return send_cmd(pAd, __func__, op, InitRegister{.write = 1, .address = address, .value = value});
}

Status CmdInitAccessRegRead(VSMP_ADAPTER *pAd, u32 address, u32 *value)
{
    constexpr FwOp op{
        .flags = FW_READ, .expect = 8, .rsp = copy_reply<4, 4>, .cmd = CMD_ID_INIT_ACCESS_REG, .result = FW_RESULT_RET};
    return send_cmd(pAd, __func__, op, InitRegister{.address = address}, value);
}

struct Register {
    le32 address, value;
};

Status CmdAccessRegWrite(VSMP_ADAPTER *pAd, u32 address, u32 value)
{
    constexpr FwOp op{.flags = FW_SEND_ONLY, .cmd = CMD_ID_ACCESS_REG, .result = FW_RESULT_RET};
    return send_cmd(pAd, __func__, op, Register{address, value});
}

static bool CmdAccessRegReadCb(CMD_MSG *msg, std::span<const u8> reply)
{
    const auto *answer = wire_record_at<Register>(reply);
    if (answer)
        LOG(LOG_FW, LOG_INFO, "%s: address = %x, value = %x", __func__, u32(answer->address), u32(answer->value));
    return copy_reply_part(msg, reply, 4, 4);
}

// Reads a register while the firmware is running. The reply is not an extended event. Without CMD_FLAG_RSP_LEN_GE, the
// driver would refuse such a reply, see is_expected_reply_len().
Status CmdAccessRegRead(VSMP_ADAPTER *pAd, u32 address, u32 *value)
{
    constexpr FwOp op{.flags = u8(FW_READ) | CMD_FLAG_RSP_LEN_GE,
                      .expect = 8,
                      .rsp = CmdAccessRegReadCb,
                      .cmd = CMD_ID_ACCESS_REG,
                      .result = FW_RESULT_RET};
    return send_cmd(pAd, __func__, op, Register{address}, value);
}

// --- memory -----------------------------------------------------------------------------------------------------

struct MemDump {
    le32 address;
    u8 data[MEM_DUMP_SIZE];
};
WIRE_SIZE(MemDump, 68);

Status QlCmdMemDump(VSMP_ADAPTER *pAd, u32 address, u8 data[MEM_DUMP_SIZE])
{
    constexpr FwOp op{.ext = EXT_CMD_ID_MEM_DUMP,
                      .flags = CMD_FLAG_NEED_RSP | CMD_FLAG_NEED_WAIT | CMD_FLAG_SET,
                      .expect = sizeof(MemDump),
                      .rsp = copy_reply<4, MEM_DUMP_SIZE>,
                      .category = LOG_BF};
    return send_cmd(pAd, __func__, op, MemDump{.address = address}, std::span(data, MEM_DUMP_SIZE));
}
