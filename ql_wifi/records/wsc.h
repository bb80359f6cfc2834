// State of WPS (Wi-Fi Protected Setup). Each BSS and each client link has a WSC_CTRL record. The fields WscState and
// WscStatus of this record show how far a WPS exchange has come.
#pragma once

#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/task.h"

// bits of WscConfMode: roles in WPS
enum : u32 { WSC_ENROLLEE = 1, WSC_PROXY = 2, WSC_REGISTRAR = 4 };
enum : u32 { WSC_PIN_MODE = 1, WSC_PBC_MODE = 2 }; // values of WscMode
enum : u8 { WSC_CONF_STATUS_UNCONFIGURED = 1, WSC_CONF_STATUS_CONFIGURED = 2 };

// Values of WscState. SENT_M1 to SENT_M8 name the message that the interface has sent last. But while a BSS relays M2
// to M8 for an external registrar, the state stays WSC_STATE_SENT_M1.
enum : u32 {
    WSC_STATE_OFF = 0,
    WSC_STATE_M2D_ACKED = 1,
    // a client link searches for its WPS access point, or switches to the channel of this access point
    WSC_STATE_PBC_SCAN = 2,
    WSC_STATE_READY = 3, // no WPS exchange is running, and a new one may begin
    WSC_STATE_CONFIGURED = 4,
    WSC_STATE_LINK_UP = 5, // a client link has associated to begin WPS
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
    WSC_STATE_WAIT_EAPFAIL = 26, // a client link has received its settings, and waits for EAP-Failure
};
enum : u32 { // WscStatus: progress and result of WPS. The WPS daemon reads this number.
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
enum : u16 { WSC_DPID_PIN = 0, WSC_DPID_PBC = 4 }; // values of the WPS attribute Device Password ID

enum : u8 { // Bits of UserSetDeviceInfo. Each bit shows that the profile has set one of the device texts.
    WSC_USER_MANUFACTURER = 0x01,
    WSC_USER_MODEL_NAME = 0x02,
    WSC_USER_DEVICE_NAME = 0x04,
    WSC_USER_MODEL_NUMBER = 0x08,
    WSC_USER_SERIAL_NUMBER = 0x10,
};

constexpr u32 WSC_IE_MAX = 512;

// Device information of the interface (SelfInfo) or of its WPS peer (PeerInfo). Numbers in u8 arrays are in network
// byte order.
struct WSC_DEV_INFO {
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
    u16 ConfigError; // SelfInfo: in host byte order. PeerInfo: as received
    u8 Ssid[32];
};

constexpr u32 WSC_NONCE_LEN = 16, WSC_PUBLIC_KEY_LEN = 192;

struct WSC_MSG_BUF {
    u32 Length;
    u8 Data[2048];
};

struct WSC_REG_DATA { // Data of one WPS exchange: device information, nonces, keys and hashes.
    WSC_DEV_INFO SelfInfo, PeerInfo;
    u8 DhRandom[WSC_PUBLIC_KEY_LEN];
    u8 ReComputePke; // 1: the next M1 is sent with a new key pair
    u8 Pke[WSC_PUBLIC_KEY_LEN], Pkr[WSC_PUBLIC_KEY_LEN];
    u8 SecretKey[WSC_PUBLIC_KEY_LEN];
    u8 ApEncrSettings[1024]; // Encrypted Settings of the last received message (M4 to M8), decrypted
    // The last WPS messages that were sent and received. The driver needs them because the authenticator of a message
    // also covers the message before it.
    WSC_MSG_BUF LastTx, LastRx;
    char PIN[8];
    u8 PinLen; // number of digits: 4 or 8
    u8 AuthKey[32], KeyWrapKey[16], Emsk[32];
    u8 EnrolleeNonce[WSC_NONCE_LEN], RegistrarNonce[WSC_NONCE_LEN], SelfNonce[WSC_NONCE_LEN];
    u8 Psk1[16], Psk2[16];
    u8 EHash1[32], EHash2[32];
    u8 Es1[WSC_NONCE_LEN], Es2[WSC_NONCE_LEN]; // our own secret nonces
    u8 RHash1[32], RHash2[32];
};

struct NDIS_802_11_SSID {
    u32 SsidLength;
    char Ssid[SSID_LEN_MAX];
};

struct WSC_CREDENTIAL { // Settings of one network. The layout is fixed, because queries copy this record to user space.
    u32 SsidLength;
    char Ssid[SSID_LEN_MAX];
    u16 AuthType, EncrType; // values of the WPS attributes for authentication and encryption, see wsc_types.cpp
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

struct WSC_PEER_INFO { // Device texts and MAC address of the last WPS peer. Queries copy this record to user space.
    char DeviceName[32], Manufacturer[64], ModelName[32], ModelNumber[32], SerialNumber[32];
    u8 MacAddr[ADDR_LEN];
};
static_assert(sizeof(WSC_PEER_INFO) == 198);

struct WSC_ELEMENT {
    u16 ValueLen; // length of the WPS element in Value, in bytes. 0: there is no element
    u8 Value[WSC_IE_MAX];
};

struct WSC_PEER_ENTRY {
    u8 MacAddr[ADDR_LEN];
    u32 Time; // ticks; time of the station's last request
};
struct WSC_PEER_LIST { // Stations that request WPS. New entries are added at the end.
    u8 Num;
    WSC_PEER_ENTRY Entry[32];
};

struct WSC_SELECTED { // The selected registrar, as beacons and probe responses announce it.
    u16 DevPwdId, ConfigMethods;
    u8 AddrNum; // number of stations in Addr that may begin WPS. 0: any station may begin
    u8 Addr[5][ADDR_LEN];
};

struct WSC_CTRL {
    VSMP_ADAPTER *pAd;
    u32 WscConfMode; // roles (WSC_ENROLLEE, WSC_PROXY, WSC_REGISTRAR). 0: WPS is off
    u32 WscMode;
    u8 WscConfStatus;
    u16 WscConfigMethods;
    u32 WscPinCode; // the enrollee's PIN, as the user has entered it. 0: none
    u8 WscPinCodeLen;
    u8 Wsc4digitPinCode;
    u32 WscEnrolleePinCode; // the interface's own PIN, which a registrar has to know
    u8 WscEnrolleePinCodeLen;
    // The last PIN that the user has entered. WscPinFailed is 1 if a device may have found out this PIN in an
    // unfinished WPS exchange. The driver then refuses the PIN.
    u32 WscLastPinCode;
    WSC_REG_DATA RegData;
    WSC_PROFILE WscProfile; // credentials that were received, or built from a BSS's settings
    WSC_PEER_INFO WscPeerInfo;
    // The network that a client link joins for WPS. Without an SSID here, the link joins its configured network. A
    // BSSID of zeros stands for any access point with this SSID.
    NDIS_802_11_SSID WscSsid;
    u8 WscBssid[ADDR_LEN];
    // Number of access points that offered WPS by push button in the last scan, at most 8. The driver doesn't read this
    // field.
    u8 WscPBCBssCount;
    // The preferred band if an access point offers WPS by push button on both bands. 0: 2.4 GHz, 1: 5 GHz, any other
    // value: the band that was found first. The driver never sets this field, so the link prefers 2.4 GHz.
    u8 WscPBCBandPref;
    // WPS by PIN: number of join requests to skip before the next scan, so that other links can join meanwhile.
    u8 ScanPause;
    // 1: WPS has raised the link's Holds by 1, so that the link joins no network during the scan for a push button
    u8 HasLinkHold;
    // WPS has switched the link's band from HomeChannel to WpsChannel. The band returns to HomeChannel if WPS ends
    // without a network. HomeChannel is 0 if WPS has not switched the channel.
    u8 HomeChannel, WpsChannel;

    // State of the WPS window and of the current WPS exchange.
    u32 WscStatus, WscState;
    // Our role in the current WPS exchange: WSC_ENROLLEE, WSC_PROXY or WSC_REGISTRAR. 0: there is no exchange, or the
    // peer has not sent its identity yet.
    u32 WscActionMode;
    u8 bWscTrigger; // 1: the WPS window is open, unless WscConfMode is 0
    u8 bConfWithoutTrigger, WscPinFailed;
    u32 WscSelReg; // 1: an external registrar is selected. SelectedByDaemon describes it.
    WSC_SELECTED SelectedByDaemon;
    u8 EntryIfIdx; // index of the BSS, or WSC_ENTRY_APCLI | index of the client link
    // MAC address of the peer in the WPS exchange. Before an exchange, this may be the station that an external
    // registrar waits for. Zeros: there is no peer.
    u8 EntryAddr[ADDR_LEN];
    // WscUseUPnP: 1 if the registrar sends its messages through the WPS daemon, 0 if it is a station. Only valid while
    // WscActionMode is WSC_ENROLLEE.
    u8 EapId, WscUseUPnP, EapMsgRunning, EapolRetryCount;
    u8 bUPnPExchangeActive, bUPnPMsgTimerRunning, bUPnPMsgTimerPending;
    u32 RegistrarID;
    u8 RelayedMsgType; // type of the last message that an external registrar has sent to the station. 0: none yet
    VSMP_TIMER UPnPMsgTimer;
    u8 EapolTimerRunning, EapolTimerPending;
    VSMP_TIMER EapolTimer;
    u8 Wsc2MinsTimerRunning;
    VSMP_TIMER Wsc2MinsTimer;
    // Only client links use WscPBCTimer, WscScanTimer and WscProfileRetryTimer.
    u8 WscPBCTimerRunning;
    VSMP_TIMER WscPBCTimer;
    u8 WscScanTimerRunning, WscProfileRetryTimerRunning;
    VSMP_TIMER WscScanTimer, WscProfileRetryTimer;
    // Stations that have requested WPS from this BSS, and the station that an external registrar waits for.
    WSC_PEER_LIST WscPeerList;
    u8 M2DTimerRunning;
    s32 M2DAckBalance;
    VSMP_TIMER M2DTimer;
    // The WPS elements in the BSS's beacons and probe responses, including their element headers.
    WSC_ELEMENT WscIEBeacon, WscIEProbeResp;

    char WpaPsk[64]; // passphrase or PSK that WPS sends to stations and registrars
    u32 WpaPskLen;
    // The format of a generated passphrase. 0: 64 hexadecimal digits, 1: a random length, 8 to 63: this length.
    u32 WscKeyASCII;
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
    u8 ExtraType; // format of the argument of "WscExtraTlvData". 0: text, else hexadecimal bytes
    // ExtraData: value of the user-defined attribute, which the private command "WscExtraTlvData" sets. A WPS element
    // has no room for a value of more than 247 bytes.
    u8 ExtraData[247], ExtraLen;
    u8 bSetupLock, PinAttackCount;
    u8 WscSetupLockTimerRunning, WscUpdatePortCfgTimerRunning;
    u8 NeedsRestart; // 1: the BSS has new settings, but the restart that applies them could not be queued yet
    VSMP_TIMER WscSetupLockTimer, WscUpdatePortCfgTimer;
    // WscRxBufLen: bytes that were received so far of a message in fragments. WscTxBufLen: length of the message that
    // is sent in fragments. 0: there is no such message.
    u32 WscRxBufLen, WscTxBufLen;
    u32 WscTxPos; // offset of the next fragment in WscTxBuf
    u8 WscTxOpCode;
    u8 WscRxBuf[1600], WscTxBuf[1600];
};

inline bool is_wps_window_open(const WSC_CTRL &wsc) { return wsc.WscConfMode && wsc.bWscTrigger; }

struct MLME_QUEUE_ELEM;

struct WSC_CARD_STATE {
    u8 WscHdrPshBtnEn; // 1: the card has a push button. The driver never sets this field
    u8 WscHdrPshBtnCnt;
    // Passphrase that a BSS gets with its factory settings. Empty: the factory settings can't be applied.
    char WscOobPassphrase[64];
    // A bit for each BSS and client link whose settings the WPS task still has to write to the profile. The bits of
    // client links begin at WSC_PROFILE_FIRST_LINK.
    u32 WriteWscCfgToDatFile;
    WSC_PEER_LIST WscPBCStations; // stations that request WPS by push button, 4 at most
    u32 DisclosedPins[8]; // PINs of earlier WPS windows that a device may have found out, newest first. 0: no PIN
    // 1: at the last check, several stations had requested WPS by push button, so none of them may begin
    u8 WscPBCOverlap;
    // pWscElem[0]: message that waits for the WPS task. pWscElem[1]: message that the task handles. Null: WPS messages
    // are dropped.
    MLME_QUEUE_ELEM *pWscElem;
};
