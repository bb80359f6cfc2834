// Data of the management task (MLME): its message queue, the messages and states of its state machines, and its timers.
#pragma once

#include "ql_wifi/records/state_machine.h"
#include "ql_wifi/records/task.h"

constexpr u32 MLME_QUEUE_DEPTH = 256;

struct MLME_QUEUE {
    u32 Num, Head, Tail;
    SpinLock Lock;
    MLME_QUEUE_ELEM Entry[MLME_QUEUE_DEPTH];
};

// Messages of ACTION_STATE_MACHINE. For a received action frame, the message is the frame's category, or
// ACT_MSG_MLME_INVALID for a category above 21.
enum : u32 {
    ACT_MSG_PEER_SPECTRUM = 0,
    ACT_MSG_PEER_QOS = 1,
    ACT_MSG_PEER_DLS = 2,
    ACT_MSG_PEER_BA = 3,
    ACT_MSG_PEER_PUBLIC = 4,
    ACT_MSG_PEER_RM = 5,
    ACT_MSG_PEER_HT = 7,
    ACT_MSG_PMF_PEER = 8,
    ACT_MSG_PEER_VHT = 21,
    ACT_MSG_MLME_ADDBA = 22,
    ACT_MSG_MLME_DELBA = 23,
    ACT_MSG_MLME_DELBA_2 = 24,
    ACT_MSG_MLME_QOS = 25,
    ACT_MSG_MLME_DLS = 26,
    ACT_MSG_MLME_INVALID = 27,
    ACT_MSG_NUM = 28,
};
enum : u32 { // messages of AP_ASSOC_STATE_MACHINE
    AP_ASSOC_MSG_MLME_DISASSOC_REQ = 0,
    AP_ASSOC_MSG_PEER_DISASSOC_REQ = 1,
    AP_ASSOC_MSG_PEER_ASSOC_REQ = 2,
    AP_ASSOC_MSG_PEER_REASSOC_REQ = 3,
    AP_ASSOC_MSG_NUM = 5,
};
enum : u32 { // messages of AP_AUTH_STATE_MACHINE
    AP_AUTH_MSG_MLME_DEAUTH_REQ = 0,
    AP_AUTH_MSG_PEER_DEAUTH_REQ = 2,
    AP_AUTH_MSG_PEER_AUTH_REQ = 3,
    AP_AUTH_MSG_PEER_AUTH_CONFIRM = 4,
    AP_AUTH_MSG_NUM = 5,
};
enum : u32 { // messages of AP_SYNC_STATE_MACHINE
    AP_SYNC_MSG_PEER_PROBE_REQ = 0,
    AP_SYNC_MSG_PEER_BEACON = 1,
    AP_SYNC_MSG_PEER_PROBE_RSP = 2,
    AP_SYNC_MSG_MLME_SCAN_REQ = 3,
    AP_SYNC_MSG_SCAN_TIMEOUT = 4,
    AP_SYNC_MSG_SCAN_CNCL = 5,
    AP_SYNC_MSG_NUM = 6,
};
enum : u32 { AP_SYNC_ST_IDLE = 0, AP_SYNC_ST_SCANNING = 1, AP_SYNC_ST_NUM = 2 };
enum : u32 { WPA_MSG_NUM = 5 }; // number of messages of WPA_STATE_MACHINE
enum : u32 {                    // messages of WSC_STATE_MACHINE
    WSC_MSG_FIRST = 34,
    WSC_MSG_PEER_EAP = 34,
    WSC_MSG_PEER_EAPOL_START = 35,
    WSC_MSG_UPNP_EAP = 36, // a WPS message that the daemon passes on from a registrar on the wired network
    WSC_MSG_NUM = 3,
};
// All client links and repeater clients share the APCLI_* state machines. Each link and each repeater client has its
// own states, in CLIENT_CONN.
enum : u32 { // values of CLIENT_CONN::CtrlState: the state of a client link or repeater client
    APCLI_LINK_IDLE = 0,
    APCLI_LINK_PROBING = 1,
    APCLI_LINK_AUTHENTICATING = 2,
    APCLI_LINK_AUTH_RETRY = 3, // tries open system authentication, after shared key authentication has failed
    APCLI_LINK_ASSOCIATING = 4,
    APCLI_LINK_DISASSOCIATING = 5,
    APCLI_LINK_CONNECTED = 6,
    APCLI_LINK_STATE_NUM = 7,
};
enum : u32 { // messages of APCLI_CTRL_STATE_MACHINE
    APCLI_CTRL_MSG_JOIN_REQ = 0,
    APCLI_CTRL_MSG_PROBE_RSP = 1,
    APCLI_CTRL_MSG_AUTH_RSP = 2,
    APCLI_CTRL_MSG_DISCONNECT_REQ = 3,
    APCLI_CTRL_MSG_PEER_DEASSOC_REQ = 4,
    APCLI_CTRL_MSG_ASSOC_RSP = 5,
    APCLI_CTRL_MSG_DEASSOC_RSP = 6,
    APCLI_CTRL_MSG_JOIN_REQ_TIMEOUT = 7,
    APCLI_CTRL_MSG_AUTH_REQ_TIMEOUT = 8,
    APCLI_CTRL_MSG_ASSOC_REQ_TIMEOUT = 9,
    // Connects a repeater client. The message goes to the client link. Its data, an APCLI_RESULT, contains the client's
    // index.
    APCLI_CTRL_MSG_REPT_CONNECT_REQ = 10,
    APCLI_CTRL_MSG_MIC_FAILURE_REPORT = 13,
    APCLI_CTRL_MSG_NUM = 14,
};

enum : u32 {
    APCLI_SYNC_ST_IDLE = 0,
    APCLI_SYNC_ST_WAIT_PROBE_RSP = 1,
    APCLI_SYNC_ST_NUM = 2,
    APCLI_SYNC_MSG_MLME_PROBE_REQ = 0,
    APCLI_SYNC_MSG_PEER_PROBE_RSP = 1,
    APCLI_SYNC_MSG_PEER_BEACON = 2,
    APCLI_SYNC_MSG_PROBE_TIMEOUT = 3,
    APCLI_SYNC_MSG_NUM = 4,
};

enum : u32 {
    APCLI_AUTH_ST_IDLE = 0,
    APCLI_AUTH_ST_WAIT_SEQ2 = 1,
    APCLI_AUTH_ST_WAIT_SEQ4 = 2,
    APCLI_AUTH_ST_NUM = 3,
    APCLI_AUTH_MSG_MLME_AUTH_REQ = 0,
    APCLI_AUTH_MSG_MLME_DEAUTH_REQ = 1,
    APCLI_AUTH_MSG_PEER_AUTH_RSP = 2,
    APCLI_AUTH_MSG_PEER_DEAUTH = 3,
    APCLI_AUTH_MSG_AUTH_TIMEOUT = 4,
    APCLI_AUTH_MSG_NUM = 5,
};

enum : u32 {
    APCLI_ASSOC_ST_IDLE = 0,
    APCLI_ASSOC_ST_WAIT_RSP = 1,
    APCLI_ASSOC_ST_NUM = 2,
    APCLI_ASSOC_MSG_MLME_ASSOC_REQ = 0,
    APCLI_ASSOC_MSG_MLME_DISASSOC_REQ = 1,
    APCLI_ASSOC_MSG_PEER_DISASSOC_REQ = 2,
    APCLI_ASSOC_MSG_PEER_ASSOC_RSP = 3,
    APCLI_ASSOC_MSG_TIMEOUT = 4,
    APCLI_ASSOC_MSG_NUM = 5,
};

// MLME_QUEUE_ELEM::Priv of repeater client 0. Lower values are indices of client links.
constexpr u32 REPT_PRIV_BASE = 64;

struct MLME_STRUCT {
    MLME_QUEUE Queue;
    u8 bRunning; // 1: MlmeHandler() is handling messages
    u32 ShiftReg;

    STATE_MACHINE ActMachine, ApAssocMachine, ApAuthMachine, ApSyncMachine, WpaMachine, WscMachine;
    STATE_MACHINE ApCliAuthMachine, ApCliAssocMachine, ApCliSyncMachine, ApCliCtrlMachine;
    STATE_MACHINE BgndScanMachine, DfsMachine, AutoChSelMachine; // initialised by the code in ap/channel and ap/radar
    STATE_MACHINE_FUNC ActFunc[ACT_MSG_NUM];
    STATE_MACHINE_FUNC ApAssocFunc[AP_ASSOC_MSG_NUM];
    STATE_MACHINE_FUNC ApAuthFunc[AP_AUTH_MSG_NUM];
    STATE_MACHINE_FUNC ApSyncFunc[u32(AP_SYNC_ST_NUM) * u32(AP_SYNC_MSG_NUM)];
    STATE_MACHINE_FUNC WpaFunc[WPA_MSG_NUM], WscFunc[WSC_MSG_NUM];
    STATE_MACHINE_FUNC ApCliAuthFunc[u32(APCLI_AUTH_ST_NUM) * u32(APCLI_AUTH_MSG_NUM)];
    STATE_MACHINE_FUNC ApCliAssocFunc[u32(APCLI_ASSOC_ST_NUM) * u32(APCLI_ASSOC_MSG_NUM)];
    STATE_MACHINE_FUNC ApCliSyncFunc[u32(APCLI_SYNC_ST_NUM) * u32(APCLI_SYNC_MSG_NUM)];
    STATE_MACHINE_FUNC ApCliCtrlFunc[u32(APCLI_LINK_STATE_NUM) * u32(APCLI_CTRL_MSG_NUM)];

    VSMP_TIMER PeriodicTimer;     // expires every 100 ms
    VSMP_TIMER APSDPeriodicTimer; // expires every 50 ms; the handler does nothing
    VSMP_TIMER RxAntEvalTimer;
    VSMP_TIMER QuickResponseTimer; // for the driver's own rate adaptation. No code arms this timer.
    // number of 100 ms ticks since the access point started; does not increase while all radios are off
    u32 PeriodicRound;
    // number of seconds since the access point started; does not increase while all radios are off
    u32 OneSecPeriodicRound;
    u32 Now32;
    // Receive antenna evaluation: APAsicEvaluateRxAnt() switches on all configured receive paths for a moment. This
    // never happens, because no code sets RxAntEvalEnable.
    u8 RxAntEvalEnable;
    u8 RxAntPath; // number of receive paths that are on between evaluations
    u8 RxAntLightTraffic;
};

struct ManagementCore {
    MLME_STRUCT Mlme;
};
