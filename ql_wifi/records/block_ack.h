// Block-ack sessions, which the peers agree on by ADDBA frames: one for each peer, TID and direction. Also the buffer
// in which received frames wait until their order is restored.
#pragma once

#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/task.h"

struct REORDERING_MPDU { // a received frame in the reorder buffer: frames with lower sequence numbers are still missing
    REORDERING_MPDU *next;
    struct {
        REORDERING_MPDU *head, *tail;
        u32 count;
    } AmsduList; // further subframes of the same A-MSDU, in the order of their arrival
    NDIS_PACKET *pPacket;
    u32 Sequence;
    u32 HeldSinceTick; // tick at which the frame arrived
    u8 IsAmsdu, OpMode;
};

struct REORDER_POOL {
    REORDERING_MPDU *mem; // array of all entries, used and free
    u32 total;            // number of entries in mem
    struct {
        REORDERING_MPDU *head;
        u32 count;
    } freelist;
};

// Number of entries in each table of block-ack sessions: 8 TIDs for each peer. Entry 0 is unused, because the index 0
// means "no session".
constexpr u32 BA_ENTRY_NUM = 8 * MAX_LEN_OF_MAC_TABLE;

enum : u32 { ORI_BA_NONE = 0, ORI_BA_ALLOCATED = 1, ORI_BA_WAIT_RSP = 2, ORI_BA_DONE = 3 };
enum : u32 { REC_BA_NONE = 0, REC_BA_ALLOCATED = 1, REC_BA_SETTING_UP = 2, REC_BA_ACCEPTED = 3, REC_BA_ACTIVE = 4 };

struct BAOriEntry {
    u8 Wcid, TID, BAWinSize;
    u8 Token;    // dialog token of the next request
    u8 AMSDUCap; // 1: the session may carry A-MSDUs
    u16 Sequence, TimeOutValue;
    u32 ORI_BA_Status; // ORI_BA_*
    VSMP_TIMER SetupTimer;
    VSMP_ADAPTER *pAdapter;
};

// A block-ack session in which the peer sends and we receive. Most fields that the receive path reads for each frame
// come first.
struct BARecEntry {
    u32 REC_BA_Status; // REC_BA_*
    u16 LastIndSeq;    // frames up to this sequence number were delivered, or are no longer expected
    u16 NewestSN;      // highest sequence number of the frames received so far
    u16 LastCheck;
    u8 PrevAmsduState, MissCheck, BAWinSize;
    u8 Wcid, TID;
    struct {
        REORDERING_MPDU *next, *tail;
        s32 qlen;
    } list;                      // waiting frames, sorted by sequence number
    REORDERING_MPDU *AmsduBlock; // waiting A-MSDU to which further subframes are added, or null
    u32 LastIndTime;             // tick at which the timeout for the first missing frame began
    u32 DropCount;
    u16 TimeOutValue;
    // Sequence number of the last frame that reorder_frame() has handled. Before the session's first frame: one less
    // than the start sequence number in the peer's ADDBA request.
    u16 PrevSN;
    VSMP_ADAPTER *pAdapter;
};

struct ADDBA_REQ_MSG { // data of ACT_MSG_MLME_ADDBA, with which the management task sends an ADDBA request
    u8 Wcid, Addr[ADDR_LEN], BaBufSize;
    u16 TimeOutValue;
    u8 TID, Token;
    u16 BaStartSeq;
};
static_assert(sizeof(ADDBA_REQ_MSG) == 14);

struct DELBA_REQ_MSG { // data of ACT_MSG_MLME_DELBA, with which the management task sends a DELBA frame
    u8 Wcid, Addr[ADDR_LEN];
    u8 TID, Initiator; // Initiator: 1 if we are the originator of the session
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
    // The locks for BATable, for the lists of waiting frames, and for ReorderPool. A caller that needs several of them
    // takes them in this order. They are outside BATable because BATableInit() clears the whole table.
    SpinLock BATableLock, ReorderListLock, ReorderPoolLock;
};
