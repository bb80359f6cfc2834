// The management task: one thread runs every management message, received or asked for, through its state machine.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;
struct MLME_QUEUE;
struct MLME_QUEUE_ELEM;

// --- messages. The queue keeps a copy; FALSE: refused -------------------------------------------------------------
// From actions, timers and commands. Outside the task wake it afterwards, or the message waits up to a second.
int MlmeEnqueue(VSMP_ADAPTER *, u32 machine, u32 msg_type, u32 len, const void *msg, u32 priv);
void MlmeWakeUp(VSMP_ADAPTER *);
// A received frame from its 802.11 header on: finds its machine and wakes the task. The signal is four RSSI, the SNR
// and the channel.
int MlmeEnqueueForRecv(VSMP_ADAPTER *, u8 wcid, const s8 *signal, u32 len, const u8 *frame, u8 op_mode, WDEV *,
                       u8 phy_mode);
int MlmeEnqueueForWsc(VSMP_ADAPTER *, u32 event_id, u32 sender_id, u32 machine, u32 msg_type, u32 len, const void *msg);

int MlmeQueueInit(VSMP_ADAPTER *, MLME_QUEUE *); // 0
void MlmeQueueDestroy(MLME_QUEUE *);
int MlmeQueueEmpty(const MLME_QUEUE *);
int MlmeQueueFull(MLME_QUEUE *, u8 internal_sender); // received frames may fill half of it
int MlmeDequeue(MLME_QUEUE *, MLME_QUEUE_ELEM **);   // of a queue that isn't empty; its slot stays occupied

// --- the task -----------------------------------------------------------------------------------------------------
int MlmeInit(VSMP_ADAPTER *); // 0, or 1 when there is no thread
void MlmeHalt(VSMP_ADAPTER *);
void MlmeHandler(VSMP_ADAPTER *); // runs what is queued

// Data rests while the radio is on another channel.
void VSMPSuspendMsduTransmission(VSMP_ADAPTER *, WDEV *);
void VSMPResumeMsduTransmission(VSMP_ADAPTER *, WDEV *);
