// Commands that download, start and stop the firmware, and the answers to them. The chip's ROM code receives the
// commands of the download.
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/mcu/fw_download.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

static constexpr u8 ROM_FLAGS = CMD_FLAG_NEED_RSP | CMD_FLAG_RESERVED_02 | CMD_FLAG_NEED_WAIT | CMD_FLAG_NA;
static constexpr u32 SCATTER_PACKET = 4096; // maximum length of a download packet in bytes, including its headers

// --- answers, which consist of one status byte ------------------------------------------------------------------

static bool CmdAddrellLenRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    if (!copy_reply<0, 1>(msg, reply))
        return false;
    if (reply[0] == 0)
        LOG(LOG_FW, LOG_INFO, "%s: Request target address and length success", __func__);
    else
        LOG(LOG_FW, LOG_ERROR, "%s: Unknow Status(%d)", __func__, reply[0]);
    return true;
}

static bool CmdStartDLRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    constexpr const char *outcomes[] = {
        "%s: WiFI FW Download Success",     "%s: WiFi FW Download Invalid Parameter",
        "%s: WiFi FW Download Invalid CRC", "%s: WiFi FW Download Decryption Fail",
        "%s: WiFi FW Download Unknown CMD", "%s: WiFi FW Download Timeout",
    };
    if (!copy_reply<0, 1>(msg, reply))
        return false;
    const u8 status = reply[0];
    LOG(LOG_FW, LOG_OFF, status < std::size(outcomes) ? outcomes[status] : "%s: Unknow Status(%d)", __func__, status);
    return true;
}

static bool CmdPatchFinishRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    if (!copy_reply<0, 1>(msg, reply))
        return false;
    LOG(LOG_FW, LOG_OFF, reply[0] ? "%s: WiFi ROM Patch Fail (%d)" : "%s: WiFI ROM Patch Download Success", __func__,
        reply[0]);
    return true;
}

static bool CmdPatchSemRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    if (reply.empty())
        return false;
    msg->pAd->ctl.patch_sem_status = reply[0];
    LOG(LOG_FW, LOG_OFF, "Patch SEM Status=%d", reply[0]);
    return true;
}

static bool CmdReStartDLRsp(CMD_MSG *, std::span<const u8> reply)
{
    constexpr const char *outcomes[] = {"%s: Status Success!, Status(0)", "%s: Status fail!, Status(1)"};
    if (reply.empty())
        return false;
    const u8 status = reply[0];
    LOG(LOG_FW, LOG_OFF, status < std::size(outcomes) ? outcomes[status] : "%s: Unknow Status(%d)", __func__, status);
    return true;
}

// --- commands to the ROM code -----------------------------------------------------------------------------------

// Sends a command of the download, and waits for the answer. Also fails if the ROM code answers that it refused the
// command.
static Status send_download_step(VSMP_ADAPTER *pAd, const char *name, const FwOp &op, std::span<const u8> payload)
{
    u8 refused = 0;
    const Status status = send_cmd(pAd, name, op, payload, &refused);
    return status == STATUS_OK && refused ? STATUS_FAIL : status;
}
template <Wire P>
static Status send_download_step(VSMP_ADAPTER *pAd, const char *name, const FwOp &op, const P &payload)
{
    return send_download_step(pAd, name, op, std::span(reinterpret_cast<const u8 *>(&payload), sizeof payload));
}

struct AddressLen {
    le32 address, length, data_mode;
};
WIRE_SIZE(AddressLen, 12);

Status QlCmdAddressLenReq(VSMP_ADAPTER *pAd, u32 address, u32 length, u32 data_mode)
{
    LOG(LOG_FW, LOG_TRACE, "Start address = %x, DL length = %d, Data mode = %x", address, length, data_mode);
    const bool patch = address == pAd->chipCap.rom_patch_addr;
    const FwOp op{.flags = ROM_FLAGS,
                  .rsp = CmdAddrellLenRsp,
                  .cmd = patch ? CMD_ID_PATCH_ADDRESS_LEN_REQ : CMD_ID_ADDRESS_LEN_REQ,
                  .log = LOG_OFF};
    return send_download_step(pAd, __func__, op, AddressLen{address, length, data_mode});
}

Status QlCmdFwScatter(VSMP_ADAPTER *pAd, std::span<const u8> data, u32 index)
{
    constexpr FwOp op{.flags = CMD_FLAG_NA, .cmd = CMD_ID_FW_SCATTER, .result = nullptr};
    const Status ret = send_cmd(pAd, __func__, op, data);
    LOG(LOG_FW, LOG_INFO, "%s:(scatter = %d, ret = %d)", __func__, index, ret);
    return ret;
}

// Waits up to 100 ms for a free slot in the download ring. The interrupt that frees the slots may come only after the
// ring is full.
static void wait_for_free_download_slot(VSMP_ADAPTER *pAd)
{
    constexpr u32 longest_ms = 100;
    const CTRL_RING &ring = pAd->FwDwloRing;
    poll_until(longest_ms, [&] { return num_free_ring_slots(ring.TxCpuIdx, ring.TxSwFreeIdx, CTRL_RING_SIZE) != 0; });
}

Status QlCmdFwScatters(VSMP_ADAPTER *pAd, std::span<const u8> data)
{
    const std::size_t piece = SCATTER_PACKET - pAd->chipCap.cmd_header_len;
    Status ret = STATUS_OK;
    for (u32 index = 0; ret == STATUS_OK && !data.empty(); index++) {
        const std::size_t len = std::min(piece, data.size());
        wait_for_free_download_slot(pAd);
        ret = QlCmdFwScatter(pAd, data.first(len), index);
        data = data.subspan(len);
    }
    LOG(LOG_FW, LOG_INFO, "%s:(ret = %d)", __func__, ret);
    return ret;
}

struct FwStart {
    le32 override_option, address;
};
WIRE_SIZE(FwStart, 8);

Status QlCmdFwStartReq(VSMP_ADAPTER *pAd, u32 override_option, u32 address)
{
    constexpr FwOp op{.flags = ROM_FLAGS, .rsp = CmdStartDLRsp, .cmd = CMD_ID_FW_START_REQ};
    LOG(LOG_FW, LOG_OFF, "%s: override = %d, address = %d", __func__, override_option, address);
    return send_download_step(pAd, __func__, op, FwStart{override_option, address});
}

Status QlCmdPatchSemGet(VSMP_ADAPTER *pAd, u32 get)
{
    constexpr FwOp op{.flags = ROM_FLAGS, .rsp = CmdPatchSemRsp, .cmd = CMD_ID_PATCH_SEM_CONTROL, .log = LOG_OFF};
    pAd->ctl.patch_sem_status = PATCH_SEM_GET_FAIL; // patch_sem_status keeps this value if no answer comes
    return send_cmd(pAd, __func__, op, le32(get));
}

Status QlCmdPatchFinishReq(VSMP_ADAPTER *pAd)
{
    constexpr FwOp op{.flags = ROM_FLAGS, .rsp = CmdPatchFinishRsp, .cmd = CMD_ID_PATCH_FINISH_REQ};
    LOG(LOG_FW, LOG_OFF, "%s", __func__);
    return send_download_step(pAd, __func__, op, {});
}

Status QlCmdRestartDLReq(VSMP_ADAPTER *pAd)
{
    constexpr FwOp op{.flags = ROM_FLAGS, .rsp = CmdReStartDLRsp, .wait_ms = 7000, .cmd = CMD_ID_RESTART_DL_REQ};
    return send_cmd(pAd, __func__, op);
}

struct HifLoopBack {
    le16 start, flag;
};
WIRE_SIZE(HifLoopBack, 4);

Status QlCmdHIFLoopBackTest(VSMP_ADAPTER *pAd, u16 start, u16 flag)
{
    constexpr FwOp op{.flags = ROM_FLAGS, .rsp = copy_reply<0, 1>, .cmd = CMD_ID_CH_PRIVILEGE};
    return send_download_step(pAd, __func__, op, HifLoopBack{start, flag});
}
