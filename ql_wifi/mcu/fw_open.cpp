#include "ql_wifi/mcu/fw_open.h"

#include "ql_wifi/mcu/cmd_kinds.h"
#include "ql_wifi/mcu/fw_channel.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

FwOpenWatch::FwOpenWatch(VSMP_ADAPTER *pAd) : open(pAd->FwOpen)
{
    if (open.Depth == 0)
        os_zero_mem(&open, sizeof open);
    open.Depth++;
}

FwOpenWatch::~FwOpenWatch()
{
    if (--open.Depth == 0)
        open.IsSilent = FALSE; // allows commands again: network interfaces that were already up continue to send them
}

// --- failed commands --------------------------------------------------------------------------------------------

void fw_open_record_cmd_result(VSMP_ADAPTER *pAd, FW_FAILED_CMD command, bool done)
{
    BhOff guard;
    FW_OPEN &open = pAd->FwOpen;
    if (open.Depth == 0)
        return;
    FW_FAILED_CMD *end = open.FailedCmds + open.FailedCmdNum;
    FW_FAILED_CMD *known = std::find_if(open.FailedCmds, end, [&](const FW_FAILED_CMD &loss) {
        return loss.ext_cmd == command.ext_cmd && loss.subject == command.subject;
    });
    if (done && known != end)
        *known = open.FailedCmds[--open.FailedCmdNum];
    // If the list is full, the command is not recorded. The open fails anyway, unless all 32 commands on the list
    // succeed later.
    else if (!done && known == end && open.FailedCmdNum < FW_FAILED_CMD_NUM)
        open.FailedCmds[open.FailedCmdNum++] = command;
}

bool fw_open_succeeded(VSMP_ADAPTER *pAd)
{
    const FW_OPEN &open = pAd->FwOpen;
    for (u32 i = 0; i < open.FailedCmdNum; i++)
        LOG(LOG_FW, LOG_ERROR, "fw_open_is_whole: the firmware did not take command %x for %x",
            open.FailedCmds[i].ext_cmd, open.FailedCmds[i].subject);
    return open.FailedCmdNum == 0 && !open.IsSilent && !open.NoTimer;
}

// --- does the firmware answer? ----------------------------------------------------------------------------------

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
    send_built_cmd(pAd, "firmware_is_there", op, msg);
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
        LOG(LOG_FW, LOG_ERROR, "%s: the firmware does not answer, the open ends", "firmware_is_there");
    }
    open.IsProbing = FALSE;
}
