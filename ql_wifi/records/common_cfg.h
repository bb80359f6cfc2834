// Radio-wide configuration: what defaults, profile and commands set.
#pragma once

#include "ql_wifi/records/capabilities.h"
#include "ql_wifi/records/hdev.h"
#include "ql_wifi/records/rates.h"
#include "ql_wifi/records/task.h"

enum : u32 { // BACapability
    BA_CAP_RX_WINDOW = 0x000000FF,
    BA_CAP_TX_WINDOW = 0x0000FF00,
    BA_CAP_AUTO = 0x00010000,
    BA_CAP_POLICY = 0x00060000, // 1 immediate, 2 none
    BA_CAP_MPDU_DENSITY = 0x00380000,
    BA_CAP_AMSDU_ENABLE = 0x00400000,
    BA_CAP_AMSDU_SIZE = 0x00800000,
    BA_CAP_MIMO_PS = 0x03000000,
};

constexpr u32 HT_OPER_GREENFIELD = 0x00010000; // HtOperMode

enum : u8 { ICAP_NONE = 0, ICAP_RF_TEST = 1, ICAP_CAPTURE = 2 };

// How frames for all are sent, as an owner sets it.
enum : u8 { MCAST_DISABLE = 0, MCAST_CCK = 1, MCAST_OFDM = 2, MCAST_HTMIX = 3, MCAST_VHT = 4 };

struct COMMON_CONFIG {
    u8 dbdc_mode;
    u8 PhyMode, Channel, CentralChannel;
    u8 vht_cent_ch, vht_cent_ch2;
    u16 BeaconPeriod;
    u8 TxPreamble, UseBGProtection; // 0: long; 0: as stations and neighbours need it, 1: on, 2: off
    u8 bUseShortSlotTime[HDEV_BAND_NUM];
    u32 BasicRateBitmap[HDEV_BAND_NUM]; // a bit for each rate index, as configured
    u32 BACapability;                   // BA_CAP_* word
    u32 REGBACapability;                // as configured
    u8 TxStream, RxStream;
    // As configured. A BSS with a narrower channel sends them at its own width.
    TX_RATE_WORD McastTransmit2G, McastTransmit5G;
    u8 McastByCommand2G, McastByCommand5G; // 1: set by a command, and used for broadcasts, too
    u32 TxPowerPercentage[HDEV_BAND_NUM];
    u32 TxPowerConfigured[HDEV_BAND_NUM]; // as configured: the limit of the cell only lowers TxPowerPercentage
    EDCA_SET APEdcaParm[WMM_SET_NUM];
    VHT_CAPABILITY VhtCapability; // only what beamforming announces
    u8 IcapMode;                  // spectrum capture: ICAP_*
    u8 AutoTxAgc2G, AutoTxAgc5G;  // automatic TX gain control: AUTO_TX_AGC in NicConfig
    u8 EDCCACtrl[HDEV_BAND_NUM];  // energy-detect CCA on
    u8 bRXVOn;                    // "TXRX_RXV_ON"
    u16 NetTxqLen;
    u32 ETxBfEnCond, ITxBfEn;
    u32 MUTxRxEnable;                          // 0 none, 1 MU beamformer, 2 MU beamformee, 3 both
    u8 vht_bw;                                 // VHT_BW_*
    u8 bAggregationCapable, bPiggyBackCapable; // "PktAggregate"
    u8 HtRdg, GBand256Qam;                     // "HT_RDG", "G_BAND_256QAM"
    u8 CountryCodeSet;                         // "CountryCode" was applied in this run
    u8 IEEE80211H;
    u8 b80211TPC;     // stations and neighbours may ask for less power
    u8 PwrConstraint; // dB
    u8 bExtChannelSwitchAnnouncement;

    u8 CfgMode;                           // WMODE_*: as last configured
    u8 CountryRegion, CountryRegionABand; // bit 7: fixed by the EEPROM
    char CountryCode[4];
    u8 RDRegion; // RD_REGION_*
    u8 EtherTrafficBand, WfFwdDisabled;
    u8 CalCacheApply;
    u8 TxPowerSKUEn[HDEV_BAND_NUM], TxPowerPercentEn[HDEV_BAND_NUM];

    u8 DisableOLBC; // legacy BSSs beside us are not looked for
    u8 bEnableTxBurst, RaBurstMode;
    u8 AckPolicy[WMM_QUE_NUM];
    u32 ETxBfTimeout, ITxBfTimeout;
    u8 ETxBfNoncompress, ETxBfIncapable;
    u8 SpatialExtensionOff, AntennaIndex;

    u32 HtOperMode; // HT_OPER_*
    u8 TxBASize;    // frames of a transmit window - 1
    u8 BADecline, HtDisallowTKIP, HtMimoPs, HtDisabled;
    u8 bForty_Mhz_Intolerant;
    u8 bBssCoexEnable, BssCoexApCntThr;
    u8 ExtCapability; // first byte of Extended Capabilities, in probe requests
    // As in the Overlapping BSS Scan Parameters element.
    u16 Dot11OBssScanPassiveDwell, Dot11OBssScanActiveDwell, Dot11BssWidthTriggerScanInt;
    u16 Dot11OBssScanPassiveTotalPerChannel, Dot11OBssScanActiveTotalPerChannel;
    u16 Dot11BssWidthChanTranDelayFactor, Dot11OBssScanActivityThre;
    u32 Dot11BssWidthChanTranDelay; // s

    u8 vht_bw_saved; // as configured
    u8 vht_sgi;      // short guard interval at 80 and 160 MHz
    u8 vht_bw_signal, bNonVhtDisallow;

    u8 PsRetrieve;
    u32 HTC_ICV_Err_TH, DhcpUcEnable;
    u8 CNUpdate;     // "cn_update"
    u8 NdpaInterval; // of the announcements that sounding begins with
};

enum : u8 {                      // CoexFlags
    COEX_FALLBACK_RUNNING = 0x1, // the 20/40 coexistence timer is armed
    COEX_WIDTH_CHANGED = 0x2,    // the next DTIM beacon is to settle the width anew
    COEX_WIDTH_SETTLED = 0x4,    // the DTIM beacon has settled it
};
enum : u8 { COEX_INFO_REQUEST = 0x1, COEX_40M_INTOLERANT = 0x2, COEX_20M_REQUEST = 0x4 }; // BSSCoexist2040

constexpr u32 COEX_AP_MAX = 255;

struct CommonConfiguration {
    COMMON_CONFIG CommonCfg;
    u8 CurrentAddress[ADDR_LEN]; // the card's own
    u8 PermanentAddress[ADDR_LEN];
    u8 bLocalAdminMAC;
    u16 Antenna; // low nibble RX paths, next one TX paths
    u8 DbdcTxPath[HDEV_BAND_NUM], DbdcRxPath[HDEV_BAND_NUM];
    u8 RfIcType;
    u16 NicConfig; // EEPROM word 0x36
    u8 RateAlg;
    u8 RtsRate[HDEV_BAND_NUM];             // rate index of RTS frames
    u8 ExpectedACKRate[HDEV_BAND_NUM][12]; // the basic rate at which a frame is acknowledged, by rate index
    // Of frames to addresses without a station entry, as set by the band's first interface.
    TX_RATE_WORD MlmeTransmit[HDEV_BAND_NUM];
    s8 AgcBeforeScan;               // the receiver's gain, restored after a scan
    u8 IgmpSnEnable[HDEV_BAND_NUM]; // as configured; an interface takes it over when it opens
    VSMP_TIMER Bss2040CoexistTimer;
    u8 CoexFlags;                              // COEX_*
    u8 BSSCoexist2040;                         // as in the 20/40 BSS Coexistence element
    u8 bBssCoexScanning;                       // 1: a scan for BSSs that 40 MHz would disturb is running
    u8 CoexScanChannel, CoexScanSecondarySide; // primary channel, and side of the secondary one, of the last such scan
    u32 CoexScanTime;                          // ticks
    u8 CoexScanNeeds20MHz;                     // 1: it found enough BSSs that 40 MHz would disturb
    u8 BssCoexApCnt;                           // access points that it found
    u8 CoexApAddrs[COEX_AP_MAX][ADDR_LEN];     // their addresses
    u8 ForceShortGI, ForceGF, HtLinkAdapt, ShowRF; // as the commands of these names left them
    u8 MonitorAddr[ADDR_LEN];                      // "DebugMntAddr": the station that displays mark
};
