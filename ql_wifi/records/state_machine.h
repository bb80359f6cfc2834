// State machines of the management task (MLME), and the messages in its queue. A machine is a table with one handler
// for each state and message.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MLME_QUEUE_ELEM;

enum : u32 { // values of MLME_QUEUE_ELEM::Machine
    ACTION_STATE_MACHINE = 9,
    AP_ASSOC_STATE_MACHINE = 11,
    AP_AUTH_STATE_MACHINE = 12,
    AP_SYNC_STATE_MACHINE = 14,
    WSC_STATE_MACHINE = 17, // handled by the WPS task, not by the management task
    APCLI_AUTH_STATE_MACHINE = 19,
    APCLI_ASSOC_STATE_MACHINE = 20,
    APCLI_SYNC_STATE_MACHINE = 21,
    APCLI_CTRL_STATE_MACHINE = 22,
    WPA_STATE_MACHINE = 23,
    BGND_SCAN_STATE_MACHINE = 43,
    DFS_STATE_MACHINE = 44,
    AUTO_CH_SEL_STATE_MACHINE = 46,
};

using STATE_MACHINE_FUNC = void (*)(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);

struct STATE_MACHINE {
    u32 Base; // number of the machine's first message, which has column 0 in TransFunc
    u32 NrState, NrMsg;
    // The current state. The APCLI_* machines don't use this field: each client link and repeater client has its own
    // states, in CLIENT_CONN.
    u32 CurrState;
    // Handlers: NrState rows of NrMsg cells. Null: the machine is not initialised, and ignores all messages.
    STATE_MACHINE_FUNC *TransFunc;
};

constexpr u32 MLME_MSG_MAX_LEN = 1600;

struct MLME_QUEUE_ELEM {
    u8 Msg[MLME_MSG_MAX_LEN]; // a received frame, which begins with its 802.11 header, or the data of a driver message
    u32 Machine, MsgType, MsgLen;
    u64 TimeStamp;
    // [0] to [3]: RSSI of the four receive chains. [4]: SNR, the smaller value of two chains, or 0 for an EAPOL frame.
    // [5]: channel, or 0 if unknown.
    s8 RxSignal[6];
    u8 Signal, Channel;
    u8 Wcid; // WCID of the sender, or WCID_NONE
    u8 Occupied;
    u8 IsReceived; // 1: a received frame, which any device may have sent. 0: a message from the driver.
    u8 OpMode;
    // What the message is about:
    // - received frame, or message to an APCLI_* machine: index of the client link, or REPT_PRIV_BASE + index of the
    //   repeater client. A received frame that belongs to no link has 0, like a frame of link 0.
    // - message from the driver to AP_SYNC_STATE_MACHINE: index of the interface that scans
    // - message to BGND_SCAN_STATE_MACHINE: type of the scan
    u32 Priv;
    u8 RxPhyMode;
};
