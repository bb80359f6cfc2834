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
    WSC_STATE_PBC_SCAN = 2, // a link searches for an access point whose button was pushed
    WSC_STATE_READY = 3,    // armed, and no exchange runs
    WSC_STATE_CONFIGURED = 4,
    WSC_STATE_LINK_UP = 5, // a link is associated for the setup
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
    WSC_STATE_WAIT_EAPFAIL = 26, // a link has received its settings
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

struct WSC_DEV_INFO { // one side of an exchange. Arrays are in network order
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
    WSC_MSG_BUF LastTx, LastRx; // each message authenticates the one before it
    char PIN[8];
    u8 PinLen; // 4 or 8
    u8 AuthKey[32], KeyWrapKey[16], Emsk[32];
    u8 EnrolleeNonce[WSC_NONCE_LEN], RegistrarNonce[WSC_NONCE_LEN], SelfNonce[WSC_NONCE_LEN];
    u8 Psk1[16], Psk2[16];
    u8 EHash1[32], EHash2[32];
    // Our secret nonces. A registrar's are replaced by the enrollee's when these arrive.
    u8 Es1[WSC_NONCE_LEN], Es2[WSC_NONCE_LEN];
    u8 RHash1[32], RHash2[32];
    u8 Rs1[WSC_NONCE_LEN], Rs2[WSC_NONCE_LEN];
};

struct NDIS_802_11_SSID {
    u32 SsidLength;
    char Ssid[SSID_LEN_MAX];
};

struct WSC_CREDENTIAL { // a query copies it to the caller: the layout is fixed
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

struct WSC_PEER_INFO { // texts of the peer with which the exchange runs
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
    u8 Uuid[16]; // of a station whose button was pushed; zeros: it sent none
    u32 Time;    // jiffies, when it was heard last
};
struct WSC_PEER_LIST { // in the order in which they asked
    u8 Num;
    WSC_PEER_ENTRY Entry[32];
};

struct WSC_SELECTED { // what beacons and probe responses say of the registrar that is ready
    u16 DevPwdId, ConfigMethods;
    u8 AddrNum; // stations that it waits for; 0: any station
    u8 Addr[5][ADDR_LEN];
};

struct WSC_CTRL {
    VSMP_ADAPTER *pAd;
    u32 WscConfMode;       // WSC_ENROLLEE and so on; 0: off
    u32 SuspendedConfMode; // WscConfMode as configured, while setup is off: the network is hidden, or its cipher weak
    u32 WscMode;
    u8 WscConfStatus;
    u16 WscConfigMethods;
    u32 WscPinCode; // the peer's, for this run
    u8 WscPinCodeLen;
    u8 Wsc4digitPinCode;
    u32 WscEnrolleePinCode; // the interface's own
    u8 WscEnrolleePinCodeLen;
    u32 WscLastPinCode; // the PIN to which WscPinFailed refers
    WSC_REG_DATA RegData;
    WSC_PROFILE WscProfile; // received by a link, or made for a BSS
    WSC_PEER_INFO WscPeerInfo;
    // The network that a link looks for during a run, instead of the configured one. No SSID: the configured one. BSSID
    // zeros: any.
    NDIS_802_11_SSID WscSsid;
    u8 WscBssid[ADDR_LEN];
    u8 WscPBCBssCount; // networks with a pushed button that its search found
    u8 WscPBCBandPref; // which one to take if both bands have one. 0: 2.4 GHz, 1: 5 GHz, else the first found
    u8 ScanPause;      // joins that a PIN run skips before its next scan, so that other links can join
    u8 HasLinkHold;    // 1: a search for a button has added 1 to the link's Holds, and its end takes that back
    // A setup moved the band from HomeChannel to WpsChannel. It returns when the setup ends without a network.
    // HomeChannel 0: it did not move.
    u8 HomeChannel, WpsChannel;

    // The exchange that is under way.
    u32 WscStatus, WscState;
    u32 WscActionMode; // the role taken for the current message: WSC_ENROLLEE and so on
    u8 bWscTrigger;    // 1: a run is on
    u8 bConfWithoutTrigger, WscPinFailed;
    u32 WscSelReg; // a registrar on the network is ready, as SelectedByDaemon says
    WSC_SELECTED SelectedByDaemon;
    WSC_PEER_ENTRY ReservedStation; // the only station that may begin an exchange, and since when; zeros: any may
    u8 EntryIfIdx;                  // the BSS, or 0x20 | the link
    u8 EntryAddr[ADDR_LEN];         // of the peer; zeros: none
    u8 EapId, WscUseUPnP, EapMsgRunning, EapolRetryCount;
    u8 bUPnPExchangeActive, bUPnPMsgTimerRunning, bUPnPMsgTimerPending;
    u32 RegistrarID;
    VSMP_TIMER UPnPMsgTimer;
    u8 EapolTimerRunning, EapolTimerPending;
    VSMP_TIMER EapolTimer;
    u8 Wsc2MinsTimerRunning;
    VSMP_TIMER Wsc2MinsTimer;
    u8 WscPBCTimerRunning; // of a client link, like the next two timers
    VSMP_TIMER WscPBCTimer;
    u8 WscScanTimerRunning, WscProfileRetryTimerRunning;
    VSMP_TIMER WscScanTimer, WscProfileRetryTimer;
    WSC_PEER_LIST WscPeerList; // stations that want to be set up
    u8 M2DTimerRunning;
    s32 M2DAckBalance;
    VSMP_TIMER M2DTimer;
    WSC_ELEMENT WscIEBeacon, WscIEProbeResp; // bodies, ready for the frames

    char WpaPsk[64]; // the passphrase that stations get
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
    u8 ExtraData[247], ExtraLen; // as much as fits into an element
    u8 bSetupLock, PinAttackCount;
    u8 WscSetupLockTimerRunning, WscUpdatePortCfgTimerRunning;
    u8 NeedsRestart; // 1: the BSS has new settings, and still has to restart with them
    VSMP_TIMER WscSetupLockTimer, WscUpdatePortCfgTimer;
    u32 WscRxBufLen, WscTxBufLen; // 0: no message is being received or sent in fragments
    u32 WscTxPos;                 // where the next fragment begins
    u8 WscTxOpCode;
    u8 WscRxBuf[1600], WscTxBuf[1600];
};

inline bool is_wps_window_open(const WSC_CTRL &wsc) { return wsc.WscConfMode && wsc.bWscTrigger; }

struct MLME_QUEUE_ELEM;

struct WSC_CARD_STATE {
    u8 WscHdrPshBtnEn; // the card has a push button
    u8 WscHdrPshBtnCnt;
    char WscOobPassphrase[64]; // the passphrase of a network with factory settings; empty: none
    u32 WriteWscCfgToDatFile;  // a bit for each BSS and link whose settings the setup task has to write to the profile
    WSC_PEER_LIST WscPBCStations; // stations whose button was pushed, four at most
    u8 WscPBCOverlap;             // 1: there are two or more of these, and no setup by button begins
    MLME_QUEUE_ELEM *pWscElem;    // the setup task's messages: the waiting one, the one in work. Null: there is no task
};
