// Block-ack agreements: one for each station, TID and direction.
#pragma once

#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/task.h"

struct REORDERING_MPDU { // a frame that waits for those before it
    REORDERING_MPDU *next;
    struct {
        REORDERING_MPDU *head, *tail;
        u32 count;
    } AmsduList; // the rest of its A-MSDU, as it came
    NDIS_PACKET *pPacket;
    u32 Sequence;
    u32 HeldSinceTick; // tick
    u8 IsAmsdu, OpMode;
};

struct REORDER_POOL {
    REORDERING_MPDU *mem; // one allocation
    u32 total;            // blocks in it
    struct {
        REORDERING_MPDU *head;
        u32 count;
    } freelist;
};

constexpr u32 BA_ENTRY_NUM = 8 * MAX_LEN_OF_MAC_TABLE; // eight TIDs for each station. Index 0 means "none"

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

struct BARecEntry {    // fields that the data path reads for each frame come first
    u32 REC_BA_Status; // REC_BA_*
    u16 LastIndSeq;    // the last frame that went up
    u16 PrevSN;        // of the frame before. Until the first frame: one less than the announced start
    u16 LastCheck;
    u8 PrevAmsduState, MissCheck, BAWinSize;
    // 1: the peer announced that it goes on with AnnouncedStart. That holds while LastIndSeq is AnnouncedAfterSeq.
    u8 HasAnnouncedStart;
    u16 AnnouncedStart, AnnouncedAfterSeq;
    u8 Wcid, TID;
    struct {
        REORDERING_MPDU *next, *tail;
        s32 qlen;
    } list;                      // frames that wait, by sequence number
    REORDERING_MPDU *AmsduBlock; // collects the A-MSDU that is coming in
    u32 LastIndTime;             // since when the first of them waits
    u32 DropCount;
    u16 TimeOutValue;
    VSMP_ADAPTER *pAdapter;
};

struct ADDBA_REQ_MSG { // ACT_MSG_MLME_ADDBA
    u8 Wcid, Addr[ADDR_LEN], BaBufSize;
    u16 TimeOutValue;
    u8 TID, Token;
    u16 BaStartSeq;
};
static_assert(sizeof(ADDBA_REQ_MSG) == 14);

struct DELBA_REQ_MSG { // ACT_MSG_MLME_DELBA
    u8 Wcid, Addr[ADDR_LEN];
    u8 TID, Initiator; // 1: the sender was the originator
};
static_assert(sizeof(DELBA_REQ_MSG) == 9);

struct BA_TABLE {
    u32 numAsRecipient, numAsOriginator, numDoneOriginator;
    ::BAOriEntry BAOriEntry[BA_ENTRY_NUM];
    ::BARecEntry BARecEntry[BA_ENTRY_NUM];
    u32 timeoutBitmap[BA_ENTRY_NUM / 32];
};

struct BlockAck {
    BA_TABLE BATable;
    REORDER_POOL ReorderPool;
    // Taken in this order, and kept outside the tables, which are cleared whole.
    SpinLock BATableLock, ReorderListLock, ReorderPoolLock;
};
