// The firmware command channel: allocates command messages, sends them, and waits for the replies. If a command times
// out, the lengths of the channel's lists are logged.
//
// Code that only sends a command uses the functions of fw_cmd.h. A message belongs to the code that allocated it until
// that code calls DuvozSendCmdMsg(). From then on the channel frees the message, even if the send fails.
#pragma once

#include "ql_wifi/records/fw_cmd.h"

// Allocates a message with a packet for `length` bytes of payload. Returns null if there is no memory, or if the
// payload is too long for a DMA descriptor.
CMD_MSG *DuvozAllocCmdMsg(VSMP_ADAPTER *, u32 length);
void DuvozInitCmdMsg(CMD_MSG *, CMD_MSG_ATTR);
void DuvozAppendCmdMsg(CMD_MSG *, const void *data, u32 len);
void DuvozAppendHeadCmdMsg(CMD_MSG *, const void *data, u32 len); // inserts data in front of the message's earlier data
void DuvozFreeCmdMsg(CMD_MSG *);                                  // frees the message, but not its packet
void DuvozForceFreeCmdMsg(CMD_MSG *); // frees the message, and its packet if net_pkt is not null

// Sends a message. With CMD_FLAG_NEED_WAIT, also waits for the reply. Returns
// - STATUS_FAIL if the message was not sent, no usable reply came, or the firmware refused to return data
// - the firmware's status if the firmware refused to change a setting, and CMD_MSG_ATTR::returns_firmware_status is 1
// - STATUS_OK in all other cases. If returns_firmware_status is 0 and the command reads nothing, any reply is usable.
Status DuvozSendCmdMsg(VSMP_ADAPTER *, CMD_MSG *);

Status DuvozCtrlInit(VSMP_ADAPTER *);
void DuvozCtrlExit(VSMP_ADAPTER *); // closes the channel, and wakes all senders that wait for a reply

// --- lists and counters of the channel, also used by fw_hif.cpp -------------------------------------------------
// Value of VSMP_ADAPTER::infType: the chip is on an on-chip bus. The command channel treats this bus like PCI.
constexpr u32 INF_TYPE_ON_CHIP = 4;
constexpr u32 DUVOZ_CTRL_UP = 1;
inline bool is_fw_cmd_channel_up(const DUVOZ_CTRL &ctl) { return ctl.state & DUVOZ_CTRL_UP; }

void DuvozQueueTailCmdMsg(ListLink *list, CMD_MSG *, u32 state);
void DuvozQueueHeadCmdMsg(ListLink *list, CMD_MSG *, u32 state);
void DuvozUnlinkCmdMsg(CMD_MSG *, ListLink *list);
CMD_MSG *DuvozDequeueCmdMsg(DUVOZ_CTRL *, ListLink *list); // returns null if the list is empty
u32 DuvozQueueLen(DUVOZ_CTRL *, ListLink *list);
SpinLock *DuvozGetSpinLock(DUVOZ_CTRL *, ListLink *list); // returns null if `list` is not a list of DUVOZ_CTRL

enum : u32 { CMD_MSG_KICKOUT_FAIL = 0, CMD_MSG_TIMEOUT_FAIL = 1, CMD_MSG_RECEIVE_FAIL = 2 };
void DuvozIncErrorCount(DUVOZ_CTRL *, u32 type);
void DuvozBhSchedule(VSMP_ADAPTER *); // schedules the tasklet that frees completed messages, if there are such messages

// Returns the port and the queue of a command, in the format of FW_TXD::pq_id.
u16 GetRealPortQueueID(const CMD_MSG *, u8 cmd_type);

inline void IsInbandCmdProcessing() {}
inline int GetCmdRspNum() { return 0; }

// The four functions below only call the functions of the same name without "Ql".
inline CMD_MSG *QlDuvozAllocCmdMsg(VSMP_ADAPTER *pAd, u32 length) { return DuvozAllocCmdMsg(pAd, length); }
inline void QlDuvozInitCmdMsg(CMD_MSG *msg, CMD_MSG_ATTR attr) { DuvozInitCmdMsg(msg, attr); }
inline void QlDuvozAppendCmdMsg(CMD_MSG *msg, const void *data, u32 len) { DuvozAppendCmdMsg(msg, data, len); }
inline void QlDuvozFreeCmdMsg(CMD_MSG *msg) { DuvozFreeCmdMsg(msg); }
