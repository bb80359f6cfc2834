// The internal command queue. Code in any context queues a command (CMDTHREAD_*). A thread runs the command's handler,
// which may sleep and restart interfaces.
#pragma once

#include "ql_wifi/records/task.h"

// Data of CMDTHREAD_APCLI_PBC_TIMEOUT, which switches the interface's band to the channel. Not only WPS uses this
// command, but all callers of queue_channel_switch().
struct PBC_TIMEOUT_CMD {
    u8 wdev_idx, channel;
};

// Queues a command with a copy of its data. If the queue is closed, the command is dropped, and the result is
// STATUS_OK. STATUS_FAIL: the card is gone. STATUS_NO_RESOURCE: there is no memory.
Status VSEnqueueInternalCmd(VSMP_ADAPTER *, u32 command, const void *data, u32 data_len);
// Runs the handlers of all queued commands; may sleep. If the card is gone or the driver is halting, only frees the
// commands.
void CMDHandler(VSMP_ADAPTER *);

Status VsmpMgmtTaskInit(VSMP_ADAPTER *); // fails if the command thread could not be started
void VsmpMgmtTaskExit(VSMP_ADAPTER *);

void VSInitializeCmdQ(CMD_QUEUE *);
// Removes the oldest command from the queue, or sets the pointer to null if the queue is empty. Returns the number of
// commands that are left. The caller holds the queue's lock. No code calls this function.
u32 VSThreadDequeueCmd(CMD_QUEUE *, CMDQ_ELEM **);
