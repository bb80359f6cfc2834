// The management task (MLME). One thread reads messages from a queue and runs the handler of the message's state
// machine. Messages are received management and EAPOL frames, and requests from the driver.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <array>

struct VSMP_ADAPTER;
struct WDEV;
struct MLME_QUEUE;
struct MLME_QUEUE_ELEM;

// --- messages. The queue keeps a copy of each. False: the message was refused -------------------------------------
// Queues a message from the driver. A caller outside the management task calls MlmeWakeUp() afterwards; otherwise the
// message may wait for up to a second.
bool MlmeEnqueue(VSMP_ADAPTER *, u32 machine, u32 msg_type, u32 len, const void *msg, u32 priv);
void MlmeWakeUp(VSMP_ADAPTER *);
// Combines the RSSI of the four receive chains with the SNR (0: unknown) and the channel (0: the current channel) for
// MlmeEnqueueForRecv().
std::array<s8, 6> pack_rx_signal(const s8 *rssi, s8 snr, u8 channel);
// Queues a received frame, which begins with its 802.11 header, for its state machine, and wakes the task. signal: the
// six values from pack_rx_signal().
bool MlmeEnqueueForRecv(VSMP_ADAPTER *, u8 wcid, const s8 *signal, u32 len, const u8 *frame, u8 op_mode, WDEV *,
                        u8 phy_mode);
bool MlmeEnqueueForWsc(VSMP_ADAPTER *, u32 event_id, u32 sender_id, u32 machine, u32 msg_type, u32 len,
                       const void *msg);

void MlmeQueueInit(VSMP_ADAPTER *, MLME_QUEUE *);
void MlmeQueueDestroy(MLME_QUEUE *);
bool MlmeQueueEmpty(const MLME_QUEUE *);
// True: the queue accepts no further message. Received frames (internal_sender 0) may fill only half of the queue.
bool MlmeQueueFull(MLME_QUEUE *, u8 internal_sender);
// Removes the oldest message from the queue, which must not be empty. The message's slot stays occupied until the
// message has been handled.
void MlmeDequeue(MLME_QUEUE *, MLME_QUEUE_ELEM **);

// --- the management task ------------------------------------------------------------------------------------------
Status MlmeInit(VSMP_ADAPTER *); // fails if the thread could not be started
void MlmeHalt(VSMP_ADAPTER *);
// Handles the queued messages. They stay in the queue while the card is gone, the driver is halting or a factory test
// is running.
void MlmeHandler(VSMP_ADAPTER *);

// VSMPSuspendMsduTransmission() stops the data transmission of an interface while its radio is on another channel.
// VSMPResumeMsduTransmission() allows it again.
void VSMPSuspendMsduTransmission(VSMP_ADAPTER *, WDEV *);
void VSMPResumeMsduTransmission(VSMP_ADAPTER *, WDEV *);
