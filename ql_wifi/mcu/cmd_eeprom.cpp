#include "ql_wifi/mcu/cmd_eeprom.h"

#include "ql_wifi/mcu/cmd_kinds.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

// --- the EEPROM image -------------------------------------------------------------------------------------------

Status QlCmdEfusBufferModeSet(VSMP_ADAPTER *pAd, u8 mode)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_EFUSE_BUFFER_MODE,
                      .flags = CMD_FLAG_NEED_RSP | CMD_FLAG_NEED_WAIT | CMD_FLAG_SET,
                      .expect = sizeof(ExtCmdResult),
                      .rsp = CmdEfuseBufferModeRsp,
                      .wait_ms = 60000};
    if (mode != EFUSE_MODE_OWN && mode != EFUSE_MODE_BUFFER)
        return STATUS_FAIL;
    auto *cmd = os_alloc_zeroed<CMD_EFUSE_BUFFER_MODE>(pAd);
    if (!cmd)
        return send_built_cmd(pAd, __func__, op, nullptr);
    if (mode == EFUSE_MODE_BUFFER && pAd->chipOps.FillEfuseBufferMode) {
        cmd->from_host = 1;
        pAd->chipOps.FillEfuseBufferMode(pAd, cmd);
    }
    const Status status = send_cmd(pAd, __func__, op, *cmd);
    os_free_mem(cmd);
    return status;
}

// --- the eFuse, the chip's one-time programmable memory ---------------------------------------------------------

struct EfuseBlock {
    le32 address, valid;
    u8 data[EFUSE_BLOCK_SIZE];
};
WIRE_SIZE(EfuseBlock, 24);

static EfuseBlock make_empty_efuse_block(u16 offset) { return {.address = u32(offset & ~(EFUSE_BLOCK_SIZE - 1))}; }

static bool log_efuse_block(const char *name, std::span<const u8> reply)
{
    const auto *block = wire_record_at<EfuseBlock>(reply);
    if (!block)
        return false;
    LOG(LOG_FW, LOG_INFO, "%s", name);
    LOG(LOG_FW, LOG_INFO, "Address:%x,IsValied:%x", u32(block->address), u32(block->valid));
    return true;
}
static bool CmdEfuseAccessReadCb(CMD_MSG *msg, std::span<const u8> reply)
{
    return log_efuse_block(__func__, reply) && copy_reply_part(msg, reply, 0, sizeof(EfuseBlock));
}
static bool CmdEfuseAccessWriteCb(CMD_MSG *, std::span<const u8> reply) { return log_efuse_block(__func__, reply); }

Status QlCmdEfuseAccessRead(VSMP_ADAPTER *pAd, u16 offset, u8 data[EFUSE_BLOCK_SIZE], u32 *valid)
{
    constexpr FwOp op = fw_read_op(EXT_CMD_ID_EFUSE_ACCESS, sizeof(EfuseBlock), CmdEfuseAccessReadCb);
    EfuseBlock block = make_empty_efuse_block(offset);
    const Status status = send_cmd(pAd, __func__, op, block, &block);
    if (status == STATUS_OK) {
        *valid = block.valid;
        os_move_mem(data, block.data, EFUSE_BLOCK_SIZE);
    }
    return status;
}

Status QlCmdEfuseAccessWrite(VSMP_ADAPTER *pAd, u16 offset, const u8 data[EFUSE_BLOCK_SIZE])
{
    constexpr FwOp op{
        .ext = EXT_CMD_ID_EFUSE_ACCESS, .flags = FW_SET, .expect = sizeof(EfuseBlock), .rsp = CmdEfuseAccessWriteCb};
    EfuseBlock block = make_empty_efuse_block(offset);
    os_move_mem(block.data, data, EFUSE_BLOCK_SIZE);
    return send_cmd(pAd, __func__, op, block);
}

Status QlCmdEfuseFreeBlockCount(VSMP_ADAPTER *pAd, u32 request, u32 *count)
{
    constexpr FwOp op = fw_read_op(EXT_CMD_ID_EFUSE_FREE_BLOCK, 8, copy_reply<4, 4>);
    LOG(LOG_FW, LOG_INFO, "%s: GetFreeBlock = %x", __func__, request);
    return send_cmd(pAd, __func__, op, le32(request), count);
}
