// Wi-Fi Protected Setup of a BSS or an AP-client link.
#pragma once

#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/task.h"

enum : u32 { WSC_ENROLLEE = 1, WSC_PROXY = 2, WSC_REGISTRAR = 4 }; // WscConfMode
enum : u32 { WSC_PIN_MODE = 1, WSC_PBC_MODE = 2 };                 // WscMode
enum : u8 { WSC_CONF_STATUS_UNCONFIGURED = 1, WSC_CONF_STATUS_CONFIGURED = 2 };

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

struct WSC_REG_DATA {
    WSC_DEV_INFO SelfInfo;
    u8 EnrolleeNonce[16]; // of the exchange
    char PIN[8];
    u8 PinLen; // 4 or 8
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

struct WSC_CTRL {
    VSMP_ADAPTER *pAd;
    u32 WscConfMode; // WSC_ENROLLEE and so on; 0: off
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
    u8 HoldsLink; // a search holds its link once, and whoever ends it lets go

    // The exchange that is under way.
    u32 WscStatus, WscState;
    u32 WscActionMode; // the role taken for the current message: WSC_ENROLLEE and so on
    u8 bWscTrigger;    // started and not finished
    u8 bConfWithoutTrigger, WscPinFailed;
    u32 WscSelReg;          // an external registrar has selected this BSS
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
    VSMP_TIMER WscSetupLockTimer, WscUpdatePortCfgTimer;
    u32 WscRxBufLen, WscTxBufLen;
    u8 WscRxBuf[1600], WscTxBuf[1600]; // messages
};

inline bool wps_runs(const WSC_CTRL &wsc) { return wsc.WscConfMode && wsc.bWscTrigger; }

struct MLME_QUEUE_ELEM;

struct ProtectedSetup {
    u8 WscHdrPshBtnEn; // the card has a push button
    u8 WscHdrPshBtnCnt;
    char WscOobPassphrase[64]; // that a network has when it comes out of its box; empty: none
    MLME_QUEUE_ELEM *pWscElem; // the message that its task works on next; null: there is no task
};
