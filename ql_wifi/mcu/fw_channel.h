// The firmware command channel: messages from their allocation to the reply.
//
// The code that allocates a message owns it until the send, which takes it in every case. Builders use fw_cmd.h.
#pragma once

#include "ql_wifi/records/fw_cmd.h"

CMD_MSG *DuvozAllocCmdMsg(VSMP_ADAPTER *, u32 length); // null: no memory, or a payload that no descriptor can hold
void DuvozInitCmdMsg(CMD_MSG *, CMD_MSG_ATTR);
void DuvozAppendCmdMsg(CMD_MSG *, const void *data, u32 len);
void DuvozAppendHeadCmdMsg(CMD_MSG *, const void *data, u32 len); // in front of what was appended
void DuvozFreeCmdMsg(CMD_MSG *);                                  // the record alone: its packet has another owner
void DuvozForceFreeCmdMsg(CMD_MSG *);                             // with the packet, if it still has one

// 0: sent and, where it waits, answered. 1: refused, not placed, or no usable reply. The station-record update
// returns the firmware's status.
int DuvozSendCmdMsg(VSMP_ADAPTER *, CMD_MSG *);

int DuvozCtrlInit(VSMP_ADAPTER *);
void DuvozCtrlExit(VSMP_ADAPTER *); // wakes all senders that wait for a reply

// --- between the channel and its ring ---------------------------------------------------------------------------
constexpr u32 INF_TYPE_ON_CHIP = 4; // a bus like the PCI ones
constexpr u32 DUVOZ_CTRL_UP = 1;
inline bool is_fw_cmd_channel_up(const DUVOZ_CTRL &ctl) { return ctl.state & DUVOZ_CTRL_UP; }

void DuvozQueueTailCmdMsg(ListLink *list, CMD_MSG *, u32 state);
void DuvozQueueHeadCmdMsg(ListLink *list, CMD_MSG *, u32 state);
void DuvozUnlinkCmdMsg(CMD_MSG *, ListLink *list);
CMD_MSG *DuvozDequeueCmdMsg(DUVOZ_CTRL *, ListLink *list); // null when empty
u32 DuvozQueueLen(DUVOZ_CTRL *, ListLink *list);
SpinLock *DuvozGetSpinLock(DUVOZ_CTRL *, ListLink *list); // null: not one of the six

enum : u32 { CMD_MSG_KICKOUT_FAIL = 0, CMD_MSG_TIMEOUT_FAIL = 1, CMD_MSG_RECEIVE_FAIL = 2 };
void DuvozIncErrorCount(DUVOZ_CTRL *, u32 type);
void DuvozBhSchedule(VSMP_ADAPTER *); // frees what is done

// Port and queue that the firmware's descriptor names.
u16 GetRealPortQueueID(const CMD_MSG *, u8 cmd_type);

inline int IsInbandCmdProcessing() { return 0; }
inline int GetCmdRspNum() { return 0; }

// The same by their other names.
inline CMD_MSG *QlDuvozAllocCmdMsg(VSMP_ADAPTER *pAd, u32 length) { return DuvozAllocCmdMsg(pAd, length); }
inline void QlDuvozInitCmdMsg(CMD_MSG *msg, CMD_MSG_ATTR attr) { DuvozInitCmdMsg(msg, attr); }
inline void QlDuvozAppendCmdMsg(CMD_MSG *msg, const void *data, u32 len) { DuvozAppendCmdMsg(msg, data, len); }
inline void QlDuvozFreeCmdMsg(CMD_MSG *msg) { DuvozFreeCmdMsg(msg); }
