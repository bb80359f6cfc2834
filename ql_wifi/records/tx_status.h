// TX status: which code asked whether a frame was sent, and the packet ids that match the chip's reports to frames.
#pragma once

#include "ql_wifi/records/lists.h"

struct VSMP_ADAPTER;
struct TXS_ENTRY;

using TxsHandler = int (*)(VSMP_ADAPTER *, const TXS_ENTRY *, u32 priv);

enum : u8 { TXS_PER_PKT = 0, TXS_PER_PKT_TYPE = 1 }; // asked for by packet id, or by frame type

struct TXS_TYPE { // one registration
    ListLink list;
    u8 kind; // TXS_PER_*
    u8 PktPID;
    u8 PktType, PktSubType;
    u8 Format; // 0 time stamps, 1 noise and signal
    TxsHandler handler;
    u32 dump;
    s32 dump_count; // -1: without end
};

struct TXS_STATUS {
    u8 pid; // the record's own index
    u8 in_use;
    u8 kind;
    u8 PktPID, PktType, PktSubType;
    u16 tx_rate;
    u32 priv;
};

struct TXS_CTL { // bits by packet id, or by subtype
    u32 to_mcu, to_host, format1;
};

constexpr u32 TXS_STATUS_NUM = 128;
constexpr u8 TXS_PID_DEFAULT = 127; // when every record is in use
constexpr u32 TXS_PID_LISTS = 16, TXS_SUBTYPE_LISTS = 8;
constexpr u32 TXS_CTL_PIDS = 32;   // packet ids that a control bit exists for
constexpr u32 TXS_FRAME_TYPES = 3; // management, control, data

struct TxStatusTables {
    ListLink TxSTypePerPkt[TXS_PID_LISTS];
    SpinLock TxSTypePerPktLock; // bottom halves
    ListLink TxSTypePerPktType[TXS_FRAME_TYPES][TXS_SUBTYPE_LISTS];
    SpinLock TxSTypePerPktTypeLock; // bottom halves
    TXS_CTL TxSCtlPerPkt;
    TXS_CTL TxSCtlPerPktType[TXS_FRAME_TYPES];
    u32 TxSCtlPerWcid[4]; // stations whose frames are reported by type
    TXS_STATUS TxSStatus[TXS_STATUS_NUM];
    u8 TxSLastPid;
    u32 TxSNoPidCnt; // requests that found no free record
};
