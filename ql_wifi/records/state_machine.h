// State machines as tables: a cell for each state and message, and messages as they wait for the management task.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MLME_QUEUE_ELEM;

enum : u32 { // Machine
    ACTION_STATE_MACHINE = 9,
    AP_ASSOC_STATE_MACHINE = 11,
    AP_AUTH_STATE_MACHINE = 12,
    AP_SYNC_STATE_MACHINE = 14,
    WSC_STATE_MACHINE = 17, // runs on a task of its own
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
    u32 Base; // its first message
    u32 NrState, NrMsg;
    u32 CurrState;                 // client links have a state each, in CLIENT_CONN
    STATE_MACHINE_FUNC *TransFunc; // NrState rows of NrMsg cells. Null: the machine takes no messages yet
};

constexpr u32 MLME_MSG_MAX_LEN = 1600;

struct MLME_QUEUE_ELEM {
    u8 Msg[MLME_MSG_MAX_LEN]; // a received frame from its header on, or a request
    u32 Machine, MsgType, MsgLen;
    u64 TimeStamp;
    s8 RxSignal[6]; // RSSI of four chains, the smaller SNR of two, the channel (0: not known)
    u8 Signal, Channel;
    u8 Wcid; // of the sender; WCID_NONE: not known
    u8 Occupied;
    u8 IsReceived; // 1: a frame from the air, which any device may have sent. 0: a message of the driver
    u8 OpMode;
    u32 Priv; // a link's index, or 64 + that of a repeater client
    u8 RxPhyMode;
};
