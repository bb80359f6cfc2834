// TX status reports, in which the chip tells whether a frame was sent. The packet id in a report shows which frame this
// is. The driver only logs reports of failures. Handlers for reports can be registered, but are never called.
#pragma once

#include "ql_wifi/records/lists.h"

struct VSMP_ADAPTER;
struct TXS_ENTRY;

using TxsHandler = int (*)(VSMP_ADAPTER *, const TXS_ENTRY *, u32 priv);

enum : u8 { TXS_PER_PKT = 0, TXS_PER_PKT_TYPE = 1 }; // a record is for one packet id, or for one frame type

struct TXS_TYPE { // a handler that was registered for reports on some frames; the driver never calls it
    ListLink list;
    u8 kind; // TXS_PER_*
    u8 PktPID;
    u8 PktType, PktSubType;
    u8 Format; // format of the report: 0 time stamps, 1 noise and signal
    TxsHandler handler;
    u32 dump;
    s32 dump_count; // number of reports to log, or -1 for no limit; not used
};

struct TXS_STATUS {
    u8 pid; // index of this record in TxSStatus
    u8 in_use;
    u8 kind;
    u8 PktPID, PktType, PktSubType;
    u16 tx_rate;
    u32 priv;
};

// Selects frames for which the chip sends a report. For a selection by packet id (TxSCtlPerPkt below), bit n of each
// word stands for packet id n. For a selection by frame type (TxSCtlPerPktType), it stands for frame subtype n.
struct TXS_CTL {
    u32 to_mcu, to_host, format1;
};

constexpr u32 TXS_STATUS_NUM = 128;
constexpr u8 TXS_PID_DEFAULT = 127; // packet id of a frame if all records are in use
constexpr u32 TXS_PID_LISTS = 16, TXS_SUBTYPE_LISTS = 8;
constexpr u32 TXS_CTL_PIDS = 32;   // number of packet ids that have a bit in TXS_CTL
constexpr u32 TXS_FRAME_TYPES = 3; // management, control and data frames

struct TxStatusTables {
    ListLink TxSTypePerPkt[TXS_PID_LISTS];
    SpinLock TxSTypePerPktLock; // taken with BhLock
    ListLink TxSTypePerPktType[TXS_FRAME_TYPES][TXS_SUBTYPE_LISTS];
    SpinLock TxSTypePerPktTypeLock; // taken with BhLock
    TXS_CTL TxSCtlPerPkt;
    TXS_CTL TxSCtlPerPktType[TXS_FRAME_TYPES];
    u32 TxSCtlPerWcid[4]; // bit n: the chip reports frames to WCID n, if TxSCtlPerPktType selects their type
    TXS_STATUS TxSStatus[TXS_STATUS_NUM];
    u8 TxSLastPid;
    u32 TxSNoPidCnt; // frames for which no record was free
};
