// Data of the thread that programs the chip (hw_requests/request_thread.h): its requests and their tables of handlers.
// Also the state of the recovery from chip errors (start_stop/ser.h), of interface protection and of the LEDs.
#pragma once

#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/task.h"

struct HWCTRL_REQ;

enum : u32 { // HWCTRL_REQ::CmdType: each type has its own tables of handlers
    HWCMD_TYPE_ASIC = 0,
    HWCMD_TYPE_KEY = 1,
    HWCMD_TYPE_LED = 2,
    HWCMD_TYPE_WTBL = 3,
    HWCMD_TYPE_RAW_COUNTER = 4,
    HWCMD_TYPE_WIFISYS = 5,
    HWCMD_TYPE_PBC = 6,
    HWCMD_TYPE_RTS = 7,
    HWCMD_TYPE_END = 8,
};

enum : u32 { // HWCTRL_REQ::CmdId: unique across all types
    HWCMD_ID_NOP = 0,
    HWCMD_ID_SET_LED_STATUS = 3,
    HWCMD_ID_SET_WCID_SEC_INFO = 5,
    HWCMD_ID_UPDATE_WCID_IVEIV = 6,
    HWCMD_ID_UPDATE_WCID_ATTR = 7,
    HWCMD_ID_DEL_ASIC_WCID = 8,
    HWCMD_ID_SET_ASIC_WCID_AAD_OM = 9,
    HWCMD_ID_ADDREMOVE_KEYTABLE = 10,
    HWCMD_ID_STA_ENTRY_ADD = 11,
    HWCMD_ID_TR_TABLE_INSERT = 14,
    HWCMD_ID_UPDATE_RAW_COUNTER = 15,
    HWCMD_ID_BECON_UPDATE = 16,
    HWCMD_ID_GET_TEMPERATURE = 17,
    HWCMD_ID_SET_SLOTTIME = 18,
    HWCMD_ID_SET_TX_BURST = 19,
    HWCMD_ID_APCLI_BF_CAP_CONFIG = 20,
    HWCMD_ID_APCLI_BF_REPEATER_CONFIG = 21,
    HWCMD_ID_STA_BF_SOUNDING_ADJUST = 22,
    HWCMD_ID_AP_TXBF_TX_APPLY = 23,
    HWCMD_ID_AP_ADJUST_EXP_ACK_TIME = 25,
    HWCMD_ID_AP_RECOVER_EXP_ACK_TIME = 26,
    HWCMD_ID_UPDATE_BSSINFO = 27,
    HWCMD_ID_SET_BA_REC = 28,
    HWCMD_ID_SET_STA_DWRR = 34,
    HWCMD_ID_SET_STA_DWRR_QUANTUM = 35,
    HWCMD_ID_SET_UPDATE_RSSI = 36,
    HWCMD_ID_NIC_UPDATE_RAW_COUNTERS = 37,
    HWCMD_ID_SET_BCN_OFFLOAD = 38,
    HWCMD_ID_ADD_REPT_ENTRY = 39,
    HWCMD_ID_REMOVE_REPT_ENTRY = 40,
    HWCMD_ID_WIFISYS_LINKDOWN = 41,
    HWCMD_ID_WIFISYS_LINKUP = 42,
    HWCMD_ID_WIFISYS_OPEN = 43,
    HWCMD_ID_WIFISYS_CLOSE = 44,
    HWCMD_ID_WIFISYS_PEER_LINKUP = 45,
    HWCMD_ID_WIFISYS_PEER_LINKDOWN = 46,
    HWCMD_ID_WIFISYS_PEER_UPDATE = 47,
    HWCMD_ID_SET_THERMAL_RADIO_OFF = 48,
    HWCMD_ID_GET_TX_STATISTIC = 49,
    HWCMD_ID_SET_PBC_CTRL = 50,
    HWCMD_ID_RADIO_ON_OFF_CTRL = 51,
    HWCMD_ID_GREENAP_ON_OFF_CTRL = 52,
    HWCMD_ID_SET_RTS_THLD = 54,
    HWCMD_ID_END = 55,
};

// results of HwCtrlEnqueueCmd()
constexpr Status HWCTRL_STATUS_OK = STATUS_OK, HWCTRL_STATUS_FAIL = STATUS_FAIL,
                 HWCTRL_STATUS_NO_RESOURCE = STATUS_NO_RESOURCE;
enum : u32 { HWCTRL_FLAG_UPDATE_PROTECT = 1, HWCTRL_FLAG_END = 2 };

struct HWCTRL_REQ_DESC { // parameters of HwCtrlEnqueueCmd()
    u32 CmdType, CmdId;
    u8 NeedWait;
    u32 WaitTimeMs;    // longest wait in ms; 0 stands for 100 ms
    const void *pData; // the queue copies this data
    u32 DataLen;
    void *pRspBuf;
    u32 RspBufLen;
    void (*CallbackFun)(VSMP_ADAPTER *, uptr);
    uptr CallbackArg;
};

// A queued request. It belongs first to the queue, then to the thread that runs it. When the request has ended, the
// sender frees it if the sender still waits. Otherwise, end_request() frees the request.
struct HWCTRL_REQ {
    u32 CmdType, CmdId;
    void *pData; // copy of the sender's data, stored behind this struct; or null
    u32 DataLen;
    u8 NeedWait;
    Completion CmdDone;
    void *pRspBuf;
    u32 RspBufLen;
    void (*CallbackFun)(VSMP_ADAPTER *, uptr);
    uptr CallbackArg;
    u32 Abandoned; // 1: the sender has stopped waiting, so end_request() frees the request
    u8 Ended;      // 1: CmdDone was signalled, so the sender frees the request
    u8 Ran;        // 1: the handler was called, and owns what the data points to
    u8 Reserve;    // 1: allocated in advance, for times when memory is short
    HWCTRL_REQ *next;
};

struct HWCTRL_TABLE_ROW {
    u32 CmdId;
    void (*CmdHdlr)(VSMP_ADAPTER *, HWCTRL_REQ *);
    u32 RfCnt;
    // Releases what the request's data refer to, such as allocated memory or a count of pending clients. Only called if
    // the handler never runs, for example because the queue refused the request. Null: there is nothing to release.
    void (*Release)(VSMP_ADAPTER *, const void *data);
};

struct HWCTRL_FLAG_ROW {
    u32 FlagId;
    void (*FlagHdlr)(VSMP_ADAPTER *);
    u32 RfCnt;
};

enum : u32 {
    SER_STAT_IDLE = 0,
    SER_STAT_STOP_PDMA_DONE = 1,
    SER_STAT_REINIT_PDMA_DONE = 2,
    SER_STAT_WAIT_RECOVER_DONE = 3,
    SER_STAT_REENTRY = 4,
};
enum : u32 { SER_TASK_INIT = 1, SER_TASK_RUNNING = 2 };
enum : u32 {
    SER_EVENT_STOP_PDMA = 0x04,
    SER_EVENT_REINIT_PDMA = 0x08,
    SER_EVENT_RECOVER_DONE = 0x10,
    SER_EVENT_RESUME = 0x20,
};
constexpr u32 SER_EVENT_MASK = 0x1F00003E;

struct HWCTRL_BLOCK {
    TASK_QUEUE<HWCTRL_REQ> Queue; // Queue.lock guards the queue, the reserve, the flags, and the state of each request
    HWCTRL_REQ *ReserveHead;      // requests that were allocated at start, for times when memory is short
    u8 FlagPending;
    u32 FlagBits;
    u32 TotalCnt;
    VSMP_OS_TASK SerTask;
    u32 SerTaskState;
    u32 SerEvent;
    u32 SerTime[8]; // TSF times of the recovery's steps, in us
    u32 SerStart;   // tick at which the recovery began
    // Signalled when a recovery ends, and when the card closes. Each thread that is woken signals SerDone again, to
    // wake the next waiting thread.
    Completion SerDone;
};

// --- interface protection, TX counters, LEDs -----------------------------------------------------------------------
enum : u32 { // bits of IF_HW_CTRL::ProtectModes and IF_HW_CTRL::ManualProtect
    PROTECT_OFF = 0x001,
    PROTECT_NON_MEMBER = 0x002,
    PROTECT_HT20 = 0x004,
    PROTECT_NON_HT_MIX = 0x008,
    PROTECT_UNDEFINED = 0x010,
    PROTECT_ERP = 0x020,
    PROTECT_LONG_NAV = 0x040,
    PROTECT_GF = 0x080,
    PROTECT_RIFS = 0x100,
    PROTECT_FORCE_RTS = 0x400,
};

struct STA_TX_COUNT { // transmissions to one station, counted by the firmware
    u8 ReadingNum;    // number of reports, modulo 256
    // Successful transmissions. The first report is not counted, because it covers an unknown time. Every 256th report
    // after it is not counted either, because ReadingNum is then 0 again.
    u32 SuccessCnt;
};

constexpr u8 LED_MODE_NOT_SET = 0xFF, LED_POLARITY = 0x80, LED_MODE_SIGNAL = 0x40;
constexpr u8 LED_SIGNAL_NONE = 0xFF;

struct LED_CONTROL {
    u8 Mode; // LED mode from the EEPROM, such as LED_MODE_SIGNAL, or 1 if the EEPROM has none. Bit 7 is LED_POLARITY.
    u16 Config[3];
    // last level of the signal LED, or LED_SIGNAL_NONE; has no effect, because this chip has no signal LED
    u8 SignalLevel;
    u8 Status; // last LED_STATUS_* with a value below 6; nothing reads this field
};

struct HardwareControl {
    HWCTRL_BLOCK HwCtrl;
    u32 SerCurStat; // SER_STAT_*

    STA_TX_COUNT StaTxCount[MAX_LEN_OF_MAC_TABLE];
    LED_CONTROL LedCtrl;

    u8 ExtTxBurst; // 1: TX bursts of priority 0 are longer; never set
    // for each client link: number of repeater clients whose HWCMD_ID_ADD_REPT_ENTRY is still queued
    u32 ReptInsertPending[MAX_APCLI_NUM];
};

// True: an error recovery is in progress or has failed. During this time, only the recovery itself may use the rings.
inline bool IsStopingPdma(const u32 *SerCurStat) { return *SerCurStat != SER_STAT_IDLE; }
