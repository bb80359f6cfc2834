// Wi-Fi Protected Setup of a BSS or an AP-client link.
#pragma once

#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/task.h"

enum : u32 { WSC_ENROLLEE = 1, WSC_PROXY = 2, WSC_REGISTRAR = 4 }; // WscConfMode
enum : u32 { WSC_PIN_MODE = 1, WSC_PBC_MODE = 2 };                 // WscMode
enum : u8 { WSC_CONF_STATUS_UNCONFIGURED = 1, WSC_CONF_STATUS_CONFIGURED = 2 };

enum : u32 { // WscState: a message's name stands for the one that was sent last
    WSC_STATE_OFF = 0,
    WSC_STATE_M2D_ACKED = 1,
    WSC_STATE_PBC_SCAN = 2, // a link looks for a pushed button
    WSC_STATE_READY = 3,    // armed, and nobody is served
    WSC_STATE_CONFIGURED = 4,
    WSC_STATE_LINK_UP = 5, // a link has its setup association
    WSC_STATE_SENT_EAPOL_START = 9,
    WSC_STATE_WAIT_START = 11,
    WSC_STATE_WAIT_M1 = 12,
    WSC_STATE_SENT_M1 = 13,
    WSC_STATE_SENT_M2D = 14,
    WSC_STATE_RX_M2D = 16,
    WSC_STATE_SENT_M2 = 18,
    WSC_STATE_SENT_M3 = 19,
    WSC_STATE_SENT_M4 = 20,
    WSC_STATE_SENT_M5 = 21,
    WSC_STATE_SENT_M6 = 22,
    WSC_STATE_SENT_M7 = 23,
    WSC_STATE_SENT_M8 = 24,
    WSC_STATE_SENT_DONE = 25,
    WSC_STATE_WAIT_EAPFAIL = 26, // a link has all it needs
};
enum : u32 { // WscStatus, as the daemon reads it
    WSC_STATUS_NONE = 0,
    WSC_STATUS_IDLE = 1,
    WSC_STATUS_FAIL = 2,
    WSC_STATUS_TRIGGERED = 3,
    WSC_STATUS_LINK_UP = 5,
    WSC_STATUS_SENT_M1 = 10,
    WSC_STATUS_PROC_M1 = 11,
    WSC_STATUS_SENT_M2 = 12,
    WSC_STATUS_PROC_M2 = 13,
    WSC_STATUS_PROC_M2D = 14,
    WSC_STATUS_SENT_M3 = 15,
    WSC_STATUS_PROC_M3 = 16,
    WSC_STATUS_SENT_M4 = 17,
    WSC_STATUS_PROC_M4 = 18,
    WSC_STATUS_SENT_M5 = 19,
    WSC_STATUS_PROC_M5 = 20,
    WSC_STATUS_SENT_M6 = 21,
    WSC_STATUS_PROC_M6 = 22,
    WSC_STATUS_SENT_M7 = 23,
    WSC_STATUS_PROC_M7 = 24,
    WSC_STATUS_SENT_M8 = 25,
    WSC_STATUS_PROC_M8 = 26,
    WSC_STATUS_RX_ACK = 27,
    WSC_STATUS_RX_DONE = 29,
    WSC_STATUS_ERR_EHASH = 31,
    WSC_STATUS_ERR_AUTHENTICATOR = 32,
    WSC_STATUS_ERR_RHASH = 33,
    WSC_STATUS_CONFIGURED = 34,
    WSC_STATUS_PBC_SCAN = 35,
    WSC_STATUS_SENT_EAPOL_START = 36,
    WSC_STATUS_PBC_TOO_MANY_AP = 0x101,
    WSC_STATUS_PBC_NO_AP = 0x102,
    WSC_STATUS_PBC_SESSION_OVERLAP = 0x109,
};
enum : u16 { WSC_DPID_PIN = 0, WSC_DPID_PBC = 4 }; // device password identifiers

enum : u8 { // UserSetDeviceInfo: texts that the profile gives
    WSC_USER_MANUFACTURER = 0x01,
    WSC_USER_MODEL_NAME = 0x02,
    WSC_USER_DEVICE_NAME = 0x04,
    WSC_USER_MODEL_NUMBER = 0x08,
    WSC_USER_SERIAL_NUMBER = 0x10,
};

constexpr u32 WSC_IE_MAX = 512;

struct WSC_DEV_INFO { // one side of an exchange; 16- and 32-bit fields as they travel
    u8 Version, Version2;
    u8 Uuid[16];
    u8 MacAddr[ADDR_LEN];
    char DeviceName[32];
    u8 PriDeviceType[8];
    u8 AuthTypeFlags[2], EncrTypeFlags[2];
    u8 ConnTypeFlags;
    u8 ConfigMethods[2];
    u8 ScState;
    char Manufacturer[64], ModelName[32], ModelNumber[32], SerialNumber[32];
    u8 RfBand;
    u8 OsVersion[4];
    u8 AssocState[2], DevPwdId[2];
    u16 ConfigError; // host order
    u8 Ssid[32];
};

constexpr u32 WSC_NONCE_LEN = 16, WSC_PUBLIC_KEY_LEN = 192;

struct WSC_MSG_BUF {
    u32 Length;
    u8 Data[2048];
};

struct WSC_REG_DATA { // of one exchange
    WSC_DEV_INFO SelfInfo, PeerInfo;
    u8 DhRandom[WSC_PUBLIC_KEY_LEN];
    u8 ReComputePke; // the next M1 needs a new key pair
    u8 Pke[WSC_PUBLIC_KEY_LEN], Pkr[WSC_PUBLIC_KEY_LEN];
    u8 SecretKey[WSC_PUBLIC_KEY_LEN];
    u8 ApEncrSettings[1024];    // deciphered
    WSC_MSG_BUF LastTx, LastRx; // each message vouches for the one before it
    char PIN[8];
    u8 PinLen; // 4 or 8
    u8 AuthKey[32], KeyWrapKey[16], Emsk[32];
    u8 EnrolleeNonce[WSC_NONCE_LEN], RegistrarNonce[WSC_NONCE_LEN], SelfNonce[WSC_NONCE_LEN];
    u8 Psk1[16], Psk2[16];
    u8 EHash1[32], EHash2[32];
    u8 Es1[WSC_NONCE_LEN], Es2[WSC_NONCE_LEN]; // our own secret nonces. A registrar's give way to the enrollee's
    u8 RHash1[32], RHash2[32];
    u8 Rs1[WSC_NONCE_LEN], Rs2[WSC_NONCE_LEN];
};

struct NDIS_802_11_SSID {
    u32 SsidLength;
    char Ssid[SSID_LEN_MAX];
};

struct WSC_CREDENTIAL { // a query hands it out as it stands
    u32 SsidLength;
    char Ssid[SSID_LEN_MAX];
    u16 AuthType, EncrType; // as protected setup numbers them
    u8 Key[64];
    u16 KeyLength;
    u8 MacAddr[ADDR_LEN];
    u8 KeyIndex;
};
struct WSC_PROFILE {
    u32 ProfileCnt, ApplyProfileIdx;
    WSC_CREDENTIAL Profile[8];
};
static_assert(sizeof(WSC_CREDENTIAL) == 116 && sizeof(WSC_PROFILE) == 936);

struct WSC_PEER_INFO { // texts of the peer that is being served
    char DeviceName[32], Manufacturer[64], ModelName[32], ModelNumber[32], SerialNumber[32];
    u8 MacAddr[ADDR_LEN];
};
static_assert(sizeof(WSC_PEER_INFO) == 198);

struct WSC_ELEMENT {
    u16 ValueLen; // 0: none
    u8 Value[WSC_IE_MAX];
};

struct WSC_PEER_ENTRY {
    u8 MacAddr[ADDR_LEN];
    u8 Uuid[16]; // of who pushed a button; zeros: it told none
    u32 Time;    // jiffies, when it was heard last
};
struct WSC_PEER_LIST { // who asked first stands first
    u8 Num;
    WSC_PEER_ENTRY Entry[32];
};

struct WSC_SELECTED { // what elements say of the registrar that is ready
    u16 DevPwdId, ConfigMethods;
    u8 AddrNum; // whom it waits for; 0: anybody
    u8 Addr[5][ADDR_LEN];
};

struct WSC_CTRL {
    VSMP_ADAPTER *pAd;
    u32 WscConfMode;     // WSC_ENROLLEE and so on; 0: off
    u32 RestingConfMode; // the owner's, while the network can't be set up: it hides, or its cipher is weak
    u32 WscMode;
    u8 WscConfStatus;
    u16 WscConfigMethods;
    u32 WscPinCode; // the peer's, for this run
    u8 WscPinCodeLen;
    u8 Wsc4digitPinCode;
    u32 WscEnrolleePinCode; // the interface's own
    u8 WscEnrolleePinCodeLen;
    u32 WscLastPinCode; // the one that WscPinFailed is about
    WSC_REG_DATA RegData;
    WSC_PROFILE WscProfile; // received by a link, or made for a BSS
    WSC_PEER_INFO WscPeerInfo;
    // The network that a link looks for during a run, in place of its own names. Empty: its own; BSSID zeros: any.
    NDIS_802_11_SSID WscSsid;
    u8 WscBssid[ADDR_LEN];
    u8 WscPBCBssCount; // networks with a pushed button that its search found
    u8 WscPBCBandPref; // where one is on both bands. 0: 2.4 GHz, 1: 5 GHz, else the first one
    u8 SurveyPause;    // attempts to join that a PIN run skips until it looks around again
    u8 HoldsLink;      // a search holds its link once, and whoever ends it lets go
    u8 HomeChannel,
        SearchedChannel; // the band left one for the other, and returns if nothing comes of it. 0: it didn't

    // The exchange that is under way.
    u32 WscStatus, WscState;
    u32 WscActionMode; // the role taken for the current message: WSC_ENROLLEE and so on
    u8 bWscTrigger;    // started and not finished
    u8 bConfWithoutTrigger, WscPinFailed;
    u32 WscSelReg; // a registrar on the network is ready, as SelectedByDaemon says
    WSC_SELECTED SelectedByDaemon;
    WSC_PEER_ENTRY Awaited; // the one station that it waits for, and since when; zeros: none
    u8 EntryIfIdx;          // the BSS, or 0x20 | the link
    u8 EntryAddr[ADDR_LEN]; // of the peer; zeros: none
    u8 EapId, WscUseUPnP, EapMsgRunning, EapolRetryCount;
    u8 bUPnPExchangeActive, bUPnPMsgTimerRunning, bUPnPMsgTimerPending;
    u32 RegistrarID;
    VSMP_TIMER UPnPMsgTimer;
    u8 EapolTimerRunning, EapolTimerPending;
    VSMP_TIMER EapolTimer;
    u8 Wsc2MinsTimerRunning;
    VSMP_TIMER Wsc2MinsTimer;
    u8 WscPBCTimerRunning; // of a client link, as are those that search
    VSMP_TIMER WscPBCTimer;
    u8 WscScanTimerRunning, WscProfileRetryTimerRunning;
    VSMP_TIMER WscScanTimer, WscProfileRetryTimer;
    WSC_PEER_LIST WscPeerList; // stations that want to be set up
    u8 M2DTimerRunning;
    s32 M2DAckBalance;
    VSMP_TIMER M2DTimer;
    WSC_ELEMENT WscIEBeacon, WscIEProbeResp; // bodies, ready for the frames

    char WpaPsk[64]; // the passphrase to hand on
    u32 WpaPskLen;
    u32 WscKeyASCII; // form of a generated one: 0 hexadecimal, 1 of any length, else the length
    NDIS_802_11_SSID WscDefaultSSID;
    u8 WscSecurityMode;
    u8 Wsc_Uuid_E[16];
    char Wsc_Uuid_Str[39];
    u8 UserSetDeviceInfo; // WSC_USER_*
    u8 bWpsEnable, bWCNTest, bWscAutoTriggerDisable, bCheckMultiByte;
    u8 WscApCliScanMode;

    u8 bEnableWpsV2;
    u8 MaxPinAttack;
    u32 SetupLockTime; // minutes
    u8 bWscFragment;
    u16 WscFragSize;
    u16 ExtraTag;
    u8 ExtraType;                // of WscExtraTlvData: 0 a text, else bytes
    u8 ExtraData[247], ExtraLen; // as much as an element has room for
    u8 bSetupLock, PinAttackCount;
    u8 WscSetupLockTimerRunning, WscUpdatePortCfgTimerRunning;
    u8 OwesRestart; // new settings are in place, and the BSS has still to start with them
    VSMP_TIMER WscSetupLockTimer, WscUpdatePortCfgTimer;
    u32 WscRxBufLen, WscTxBufLen; // 0: nothing is under way in pieces
    u32 WscTxPos;                 // where the next piece begins
    u8 WscTxOpCode;
    u8 WscRxBuf[1600], WscTxBuf[1600];
};

inline bool wps_runs(const WSC_CTRL &wsc) { return wsc.WscConfMode && wsc.bWscTrigger; }

struct MLME_QUEUE_ELEM;

struct ProtectedSetup {
    u8 WscHdrPshBtnEn; // the card has a push button
    u8 WscHdrPshBtnCnt;
    char WscOobPassphrase[64];    // that a network has when it comes out of its box; empty: none
    u32 WriteWscCfgToDatFile;     // BSSs, and links, whose settings its task writes to the profile: a bit for each
    WSC_PEER_LIST WscPBCStations; // who pushed a button, four at most
    u8 WscPBCOverlap;             // more than one of them
    MLME_QUEUE_ELEM *pWscElem;    // the message that its task works on next; null: there is no task
};
