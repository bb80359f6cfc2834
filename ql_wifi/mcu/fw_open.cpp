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
        open.Deaf = FALSE; // interfaces that were up before go on sending commands
}

// --- what is missing --------------------------------------------------------------------------------------------

void fw_open_note(VSMP_ADAPTER *pAd, FW_LOSS command, bool done)
{
    BhOff guard;
    FW_OPEN &open = pAd->FwOpen;
    if (open.Depth == 0)
        return;
    FW_LOSS *end = open.Loss + open.LossNum;
    FW_LOSS *known = std::find_if(open.Loss, end, [&](const FW_LOSS &loss) {
        return loss.ext_cmd == command.ext_cmd && loss.subject == command.subject;
    });
    if (done && known != end)
        *known = open.Loss[--open.LossNum];
    else if (!done && known == end && open.LossNum < FW_LOSS_NUM) // a full list fails the open, too
        open.Loss[open.LossNum++] = command;
}

bool fw_open_is_whole(VSMP_ADAPTER *pAd)
{
    const FW_OPEN &open = pAd->FwOpen;
    for (u32 i = 0; i < open.LossNum; i++)
        LOG(LOG_FW, LOG_ERROR, "%s: the firmware did not take command %x for %x", __func__, open.Loss[i].ext_cmd,
            open.Loss[i].subject);
    return open.LossNum == 0 && !open.Deaf && !open.NoTimer;
}

// --- does the firmware answer? ----------------------------------------------------------------------------------

// Asks for the temperature. True: an answer came, whatever it says, or there was no memory to ask.
static bool firmware_answers(VSMP_ADAPTER *pAd)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_GET_THERMAL_SENSOR,
                      .flags = FW_READ,
                      .expect = FW_ANY_LENGTH,
                      .wait_ms = 1000,
                      .refusal = Refusal::IsLogged};
    CMD_MSG *msg = start_cmd(pAd, op, 4);
    if (!msg)
        return true;
    u8 unanswered = 0;
    msg->attr.unanswered = &unanswered;
    append_cmd(msg, le32(0));
    finish_cmd(pAd, "firmware_is_there", op, msg);
    return !unanswered;
}

void mark_if_firmware_is_deaf(VSMP_ADAPTER *pAd)
{
    FW_OPEN &open = pAd->FwOpen;
    if (!open.Depth || open.Asking || open.Deaf || pAd->ctl.fw_state != FW_STATE_RUNNING ||
        flags_any(&pAd->Flags, fVSMP_ADAPTER_GONE))
        return;
    open.Asking = TRUE;
    if (!firmware_answers(pAd)) {
        open.Deaf = TRUE;
        LOG(LOG_FW, LOG_ERROR, "%s: the firmware does not answer, the open ends", "firmware_is_there");
    }
    open.Asking = FALSE;
}
