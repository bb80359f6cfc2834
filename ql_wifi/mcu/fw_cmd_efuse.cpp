#include "ql_wifi/mcu/fw_cmd_efuse.h"

#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

// --- one block ---------------------------------------------------------------------------------------------------
struct EfuseAccess {
    le32 address, valid; // the firmware tells whether a block holds the address
    u8 block[EFUSE_BLOCK_SIZE];
};
WIRE_SIZE(EfuseAccess, 24);

static bool CmdEfuseAccessReadCb(CMD_MSG *msg, std::span<const u8> reply)
{
    return copy_reply<0, sizeof(EfuseAccess)>(msg, reply);
}

static bool CmdEfuseAccessWriteCb(CMD_MSG *, std::span<const u8> reply)
{
    const auto *written = reply_at<EfuseAccess>(reply);
    if (!written)
        return false;
    LOG(LOG_FW, LOG_INFO, "%s: address = %x, valid = %x", __func__, u32(written->address), u32(written->valid));
    return true;
}

int QlCmdEfuseAccessRead(VSMP_ADAPTER *pAd, u16 offset, u8 *block, u32 *valid)
{
    constexpr FwOp op{
        .ext = EXT_CMD_ID_EFUSE_ACCESS, .flags = 0x07, .expect = sizeof(EfuseAccess), .rsp = CmdEfuseAccessReadCb};
    EfuseAccess reply;
    const int status = send_cmd(pAd, __func__, op, EfuseAccess{.address = offset & 0xFFF0u}, &reply);
    if (status != STATUS_OK)
        return status;
    os_move_mem(block, reply.block, sizeof reply.block);
    *valid = reply.valid;
    return STATUS_OK;
}

int QlCmdEfuseAccessWrite(VSMP_ADAPTER *pAd, u16 offset, const u8 *block)
{
    constexpr FwOp op{
        .ext = EXT_CMD_ID_EFUSE_ACCESS, .flags = 0x0F, .expect = sizeof(EfuseAccess), .rsp = CmdEfuseAccessWriteCb};
    EfuseAccess access{.address = offset & 0xFFF0u};
    os_move_mem(access.block, block, sizeof access.block);
    return send_cmd(pAd, __func__, op, access);
}

// --- the free blocks ---------------------------------------------------------------------------------------------
static bool take_free_blocks(CMD_MSG *msg, std::span<const u8> reply) { return copy_reply<4, 4>(msg, reply); }

int QlCmdEfuseFreeBlockCount(VSMP_ADAPTER *pAd, u32 request, u32 *count)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_EFUSE_FREE_BLOCK, .flags = 0x07, .expect = 8, .rsp = take_free_blocks};
    le32 free_blocks;
    LOG(LOG_FW, LOG_INFO, "%s: GetFreeBlock = %x", __func__, request);
    const int status = send_cmd(pAd, __func__, op, le32(request), &free_blocks);
    if (status == STATUS_OK)
        *count = free_blocks;
    return status;
}

// --- the image ---------------------------------------------------------------------------------------------------
int QlCmdEfusBufferModeSet(VSMP_ADAPTER *pAd, u8 mode)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_EFUSE_BUFFER_MODE,
                      .flags = 0x0D,
                      .expect = 8,
                      .rsp = CmdEfuseBufferModeRsp,
                      .wait_ms = 60000};
    if (mode != EFUSE_MODE_OWN && mode != EFUSE_MODE_BUFFER)
        return STATUS_FAIL;
    CMD_EFUSE_BUFFER_MODE *payload = os_alloc_zeroed<CMD_EFUSE_BUFFER_MODE>(pAd);
    if (!payload)
        return STATUS_NO_RESOURCE;

    if (mode == EFUSE_MODE_BUFFER && pAd->chipOps.FillEfuseBufferMode) {
        payload->from_host = 1;
        pAd->chipOps.FillEfuseBufferMode(pAd, payload);
    }
    const int status = send_cmd(pAd, __func__, op, *payload);
    os_free_mem(payload);
    return status;
}
