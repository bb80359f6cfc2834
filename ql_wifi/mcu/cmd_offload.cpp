#include "ql_wifi/mcu/cmd_offload.h"

#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/mcu/cmd_kinds.h"

// --- templates of beacons and TIM frames ------------------------------------------------------------------------

void VS54xx_UpdateBcnAndTimToMcu(VSMP_ADAPTER *pAd, WDEV *wdev, u32 frame_len, u32, u8 is_tim)
{
    if (!wdev) {
        LOG(LOG_FW, LOG_ERROR, "%s(): wdev is NULL!", __func__);
        return;
    }
    if (is_tim && pAd->OpMode != OPMODE_AP) {
        LOG(LOG_FW, LOG_ERROR, "%s(): tim_buf is NULL!", __func__);
        return;
    }
    BCN_BUF &buf = wdev->bcn_buf;
    if (is_tim ? !buf.tim_buf.TimPkt : !buf.BeaconPkt) {
        LOG(LOG_FW, LOG_ERROR, "%s(): BeaconPkt is NULL!", __func__);
        return;
    }
    const u32 descriptor = pAd->chipCap.tx_hw_hdr_len;
    const u8 enable = is_tim ? buf.tim_buf.bTimSntReq : buf.bBcnSntReq;
    const u32 tim_pos = is_tim ? buf.tim_buf.TimIELocation : buf.TimIELocationInBeacon;
    HW_SET_BCN_OFFLOAD(pAd, u8(wdev->wdev_idx), frame_len + descriptor, enable, is_tim, tim_pos + descriptor,
                       buf.CsaIELocationInBeacon + descriptor);
}

Status QlCmdBcnOffloadSet(VSMP_ADAPTER *pAd, const BCN_OFFLOAD &offload)
{
    constexpr FwOp op{
        .ext = EXT_CMD_ID_BCN_OFFLOAD, .flags = FW_SET, .expect = FW_ANY_LENGTH, .rsp = EventExtCmdResult};
    LOG(LOG_ANY, LOG_INFO, "%s(): Enable = %d, OwnMacIdx = %d, WlanIdx = %d, Band = %d, Len = %d", __func__,
        offload.enable, offload.omac_idx, offload.wlan_idx, offload.band, u16(offload.len));
    return send_cmd(pAd, __func__, op, offload);
}

// --- LEDs -------------------------------------------------------------------------------------------------------

struct LedCtrl {
    le32 led;
    u8 command, value1, value2;
    u8 mode_and_flags; // mode in bits 0 and 1; flags 1, 2 and 3 in bits 7, 6 and 5
};
WIRE_SIZE(LedCtrl, 8);

Status DuvozLedEnhanceOP(VSMP_ADAPTER *pAd, u8 led, u8 flag1, u8 flag2, u8 flag3, u8 mode, u8 value1, u8 value2,
                         u8 command)
{
    const LedCtrl cmd{
        .led = led,
        .command = command,
        .value1 = value1,
        .value2 = value2,
        .mode_and_flags = u8((mode & 3) | (flag3 != 0) << 5 | (flag2 != 0) << 6 | (flag1 != 0) << 7),
    };
    hex_dump("DuvozLedOPEnhance: ", &cmd, sizeof cmd);
    FwOp op = fw_send_only_op(EXT_CMD_ID_LED_CTRL);
    op.result = nullptr;
    const Status ret = send_cmd(pAd, __func__, op, cmd);
    LOG(LOG_FW, ret != STATUS_OK ? LOG_ERROR : LOG_INFO, ret != STATUS_OK ? "%s: Fail!" : "%s: Success!", __func__);
    LOG(LOG_FW, LOG_INFO, "%s:(ret = %d)", __func__, ret);
    return ret;
}

struct LedBehaviour {
    le32 led, behaviour;
};

Status QlCmdLEDCtrl(VSMP_ADAPTER *pAd, u32 led, u32 behaviour)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_LED_CTRL, .flags = 0};
    LOG(LOG_FW, LOG_INFO, "%s: --> LEDNumber: %x, LEDBehavior: %d", __func__, led, behaviour);
    return send_cmd(pAd, __func__, op, LedBehaviour{led, behaviour});
}
