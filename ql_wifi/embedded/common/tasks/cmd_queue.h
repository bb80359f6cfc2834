// The internal command queue: work that may sleep or restart interfaces, asked for from any context and done by a
// thread.
#pragma once

#include "ql_wifi/records/task.h"

// Data of CMDTHREAD_APCLI_PBC_TIMEOUT, by which the band of any interface moves (queue_channel_switch).
struct PBC_TIMEOUT_CMD {
    u8 wdev_idx, channel;
};

// Copies the data. 0: queued, or dropped by a queue that is stopping; 1: the card is gone; 3: no memory.
int VSEnqueueInternalCmd(VSMP_ADAPTER *, u32 command, const void *data, u32 data_len);
void CMDHandler(VSMP_ADAPTER *); // runs every queued command now; may sleep

int VsmpMgmtTaskInit(VSMP_ADAPTER *); // 0, or 1 when there is no thread
void VsmpMgmtTaskExit(VSMP_ADAPTER *);

void VSInitializeCmdQ(CMD_QUEUE *);
u32 VSThreadDequeueCmd(CMD_QUEUE *, CMDQ_ELEM **); // the caller holds the lock; returns how many are left
