#include "ql_wifi/mcu/fw_open.h"

#include "ql_wifi/mcu/cmd_kinds.h"
#include "ql_wifi/mcu/fw_channel.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

FwOpenWatch::FwOpenWatch(VSMP_ADAPTER *pAd) : open(pAd->FwOpen) { open.Depth++; }

FwOpenWatch::~FwOpenWatch()
{
    if (--open.Depth == 0)
        os_zero_mem(&open, sizeof open); // clears IsSilent, so that other open interfaces can send commands again
}

bool fw_open_succeeded(const VSMP_ADAPTER *pAd) { return !pAd->FwOpen.IsSilent && !pAd->FwOpen.HasFailed; }

// Sends a request for the chip's temperature. Returns false if the request was sent, but no answer came.
static bool probe_firmware(VSMP_ADAPTER *pAd)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_GET_THERMAL_SENSOR,
                      .flags = FW_READ,
                      .expect = FW_ANY_LENGTH,
                      .wait_ms = 1000,
                      .refusal = Refusal::IsLogged};
    CMD_MSG *msg = alloc_cmd(pAd, op, 4);
    if (!msg)
        return true;
    u8 unanswered = 0;
    msg->attr.unanswered = &unanswered;
    append_to_cmd(msg, le32(0));
    // Even a refusal shows that the firmware answers, so only "unanswered" counts.
    ignore_failure(send_built_cmd(pAd, __func__, op, msg));
    return !unanswered;
}

void detect_silent_firmware(VSMP_ADAPTER *pAd)
{
    FW_OPEN &open = pAd->FwOpen;
    if (!open.Depth || open.IsProbing || open.IsSilent || pAd->ctl.fw_state != FW_STATE_RUNNING ||
        flags_any(&pAd->Flags, fVSMP_ADAPTER_GONE))
        return;
    open.IsProbing = TRUE;
    if (!probe_firmware(pAd)) {
        open.IsSilent = TRUE;
        LOG(LOG_FW, LOG_ERROR, "%s: the firmware does not answer, the open ends", __func__);
    }
    open.IsProbing = FALSE;
}
