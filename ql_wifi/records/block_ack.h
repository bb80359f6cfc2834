// Block-ack agreements: one for each station, TID and direction.
#pragma once

#include "ql_wifi/records/task.h"

struct REORDERING_MPDU;

constexpr u32 BA_ENTRY_NUM = 512; // index 0 means "none" and is never used

enum : u32 { ORI_BA_NONE = 0, ORI_BA_ALLOCATED = 1, ORI_BA_WAIT_RSP = 2, ORI_BA_DONE = 3 };
enum : u32 { REC_BA_NONE = 0, REC_BA_ALLOCATED = 1, REC_BA_SETTING_UP = 2, REC_BA_ACCEPTED = 3, REC_BA_ACTIVE = 4 };

struct BAOriEntry {
    u8 Wcid, TID, BAWinSize;
    u8 Token;    // dialog token of the next request
    u8 AMSDUCap; // A-MSDUs may travel in it
    u16 Sequence, TimeOutValue;
    u32 ORI_BA_Status; // ORI_BA_*
    VSMP_TIMER SetupTimer;
    VSMP_ADAPTER *pAdapter;
};

struct BARecEntry {
    u8 Wcid, TID, BAWinSize;
    u16 LastIndSeq, TimeOutValue;
    VSMP_TIMER IdleTimer;
    u32 LastIndTime, DropCount;
    u32 REC_BA_Status; // REC_BA_*
    VSMP_ADAPTER *pAdapter;
    struct {
        REORDERING_MPDU *next, *tail;
        s32 qlen;
    } list; // frames that wait, by sequence number
    REORDERING_MPDU *AmsduBlock;
    u8 PrevAmsduState;
    u16 PrevSN, LastCheck;
    u8 MissCheck;
};

struct BA_TABLE {
    u32 numAsRecipient, numAsOriginator, numDoneOriginator;
    ::BAOriEntry BAOriEntry[BA_ENTRY_NUM];
    ::BARecEntry BARecEntry[BA_ENTRY_NUM];
    u32 timeoutBitmap[BA_ENTRY_NUM / 32];
};

struct BlockAck {
    BA_TABLE BATable;
};
