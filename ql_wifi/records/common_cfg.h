// Configuration that all interfaces of a card share. Defaults, the profile and private commands set it.
#pragma once

#include "ql_wifi/records/capabilities.h"
#include "ql_wifi/records/hdev.h"
#include "ql_wifi/records/rates.h"
#include "ql_wifi/records/task.h"

enum : u32 { // bit fields of COMMON_CONFIG::BACapability
    BA_CAP_RX_WINDOW = 0x000000FF,
    BA_CAP_TX_WINDOW = 0x0000FF00,
    BA_CAP_AUTO = 0x00010000,
    BA_CAP_POLICY = 0x00060000, // 1: immediate block ack, 2: no block ack
    BA_CAP_MPDU_DENSITY = 0x00380000,
    BA_CAP_AMSDU_ENABLE = 0x00400000,
    BA_CAP_AMSDU_SIZE = 0x00800000,
    BA_CAP_MIMO_PS = 0x03000000,
};

constexpr u32 HT_OPER_GREENFIELD = 0x00010000; // bit of HtOperMode

enum : u8 { ICAP_NONE = 0, ICAP_RF_TEST = 1, ICAP_CAPTURE = 2 };

// PHY modes for multicast frames, as the profile and private commands set them.
enum : u8 { MCAST_DISABLE = 0, MCAST_CCK = 1, MCAST_OFDM = 2, MCAST_HTMIX = 3, MCAST_VHT = 4 };

struct COMMON_CONFIG {
    u8 dbdc_mode;
    u8 PhyMode, Channel, CentralChannel;
    u8 vht_cent_ch, vht_cent_ch2;
    u16 BeaconPeriod;
    // TxPreamble: 0 selects the long preamble. Other values select the short preamble, unless a station needs the long
    // one. UseBGProtection: setting of ERP protection. 0: on if a station or a neighbouring access point needs it, 1:
    // on, 2: off.
    u8 TxPreamble, UseBGProtection;
    u8 bUseShortSlotTime[HDEV_BAND_NUM];
    u32 BasicRateBitmap[HDEV_BAND_NUM]; // bit n: rate index n is configured as a basic rate
    u32 BACapability;                   // fields BA_CAP_*
    // Copy of BACapability, from which code reads only BA_CAP_AUTO. Changes of BA_CAP_MPDU_DENSITY, BA_CAP_AMSDU_ENABLE
    // and BA_CAP_MIMO_PS are not copied.
    u32 REGBACapability;
    u8 TxStream, RxStream;
    // Configured rates of multicast frames. If the channel of a BSS is narrower than the configured width, the frames
    // have the width of the channel.
    TX_RATE_WORD McastTransmit2G, McastTransmit5G;
    // 1: a private command has set the multicast rate of the band. Broadcast frames then have the same rate
    u8 McastByCommand2G, McastByCommand5G;
    u32 TxPowerPercentage[HDEV_BAND_NUM];
    // configured power percentage; a power limit lowers TxPowerPercentage, but never this value
    u32 TxPowerConfigured[HDEV_BAND_NUM];
    EDCA_SET APEdcaParm[WMM_SET_NUM];
    VHT_CAPABILITY VhtCapability; // only the beamforming bits are used
    u8 IcapMode;                  // mode of spectrum capture: ICAP_*; takes effect when the firmware starts
    u8 AutoTxAgc2G, AutoTxAgc5G;  // 1: automatic TX gain control, from bit AUTO_TX_AGC of NicConfig; never read
    u8 EDCCACtrl[HDEV_BAND_NUM];  // 1: energy-detect CCA is on
    u8 bRXVOn;                    // profile key TXRX_RXV_ON; has no effect on this chip
    u16 NetTxqLen;
    u32 ETxBfEnCond, ITxBfEn;
    u32 MUTxRxEnable; // 0: no MU-MIMO, 1: MU beamformer, 2: MU beamformee, 3: both
    u8 vht_bw;        // VHT_BW_*
    // 1: vendor-specific aggregation and piggybacking are on; profile key PktAggregate
    u8 bAggregationCapable, bPiggyBackCapable;
    // HtRdg: 1 if reverse direction grants are on (profile key HT_RDG). GBand256Qam: 1 if 256-QAM is on at 2.4 GHz
    // (profile key G_BAND_256QAM).
    u8 HtRdg, GBand256Qam;
    u8 CountryCodeSet; // 1: the profile or a command has set a country since the card opened
    u8 IEEE80211H;
    u8 b80211TPC;     // 1: the driver answers TPC requests, and TPC reports may lower the transmit power
    u8 PwrConstraint; // power constraint that beacons announce to stations, dB
    u8 bExtChannelSwitchAnnouncement;

    u8 CfgMode;                           // WMODE_*: the wireless mode that was configured last; only logged
    u8 CountryRegion, CountryRegionABand; // bit 7 forbids commands to change the region; never set
    char CountryCode[4];
    u8 RDRegion; // RD_REGION_*
    u8 EtherTrafficBand, WfFwdDisabled;
    u8 CalCacheApply;
    u8 TxPowerSKUEn[HDEV_BAND_NUM], TxPowerPercentEn[HDEV_BAND_NUM];

    u8 DisableOLBC; // 1: neighbouring networks with 802.11b devices never make our BSSs use ERP protection
    u8 bEnableTxBurst, RaBurstMode;
    u8 AckPolicy[WMM_QUE_NUM];
    u32 ETxBfTimeout, ITxBfTimeout;
    u8 ETxBfNoncompress, ETxBfIncapable;
    u8 SpatialExtensionOff, AntennaIndex;

    u32 HtOperMode; // HT_OPER_*
    u8 TxBASize;    // configured block-ack window for sending: number of frames minus 1; never read
    u8 BADecline, HtDisallowTKIP, HtMimoPs, HtDisabled;
    u8 bForty_Mhz_Intolerant;
    u8 bBssCoexEnable, BssCoexApCntThr;
    // content of the Extended Capabilities element in probe requests; always 0, because nothing sets this field
    u8 ExtCapability;
    // Values of the Overlapping BSS Scan Parameters element.
    u16 Dot11OBssScanPassiveDwell, Dot11OBssScanActiveDwell, Dot11BssWidthTriggerScanInt;
    u16 Dot11OBssScanPassiveTotalPerChannel, Dot11OBssScanActiveTotalPerChannel;
    u16 Dot11BssWidthChanTranDelayFactor, Dot11OBssScanActivityThre;
    u32 Dot11BssWidthChanTranDelay; // s

    u8 vht_bw_saved; // the configured value of vht_bw; never read
    u8 vht_sgi;      // 1: VHT rates use the short guard interval
    u8 vht_bw_signal, bNonVhtDisallow;

    u8 PsRetrieve;
    u32 HTC_ICV_Err_TH, DhcpUcEnable;
    u8 CNUpdate;     // not used; the command cn_update has no effect on it
    u8 NdpaInterval; // not used
};

enum : u8 {                      // bits of CoexFlags
    COEX_FALLBACK_RUNNING = 0x1, // Bss2040CoexistTimer is running: 40 MHz may be used again when it expires
    COEX_WIDTH_CHANGED = 0x2,    // the channel width must be decided again at the next DTIM beacon
    COEX_WIDTH_SETTLED = 0x4,    // the channel width was decided; the stations are informed next
};
enum : u8 { COEX_INFO_REQUEST = 0x1, COEX_40M_INTOLERANT = 0x2, COEX_20M_REQUEST = 0x4 }; // bits of BSSCoexist2040

constexpr u32 COEX_AP_MAX = 255;

struct CommonConfiguration {
    COMMON_CONFIG CommonCfg;
    u8 CurrentAddress[ADDR_LEN]; // MAC address of the card
    u8 PermanentAddress[ADDR_LEN];
    u8 bLocalAdminMAC;
    u16 Antenna; // bits 0 to 3: number of receive paths, bits 4 to 7: number of transmit paths
    u8 DbdcTxPath[HDEV_BAND_NUM], DbdcRxPath[HDEV_BAND_NUM];
    u8 RfIcType;
    u16 NicConfig; // EEPROM word E2P_NIC_CONFIG (0x36); 0 if the word is 0xFFFF
    u8 RateAlg;
    u8 RtsRate[HDEV_BAND_NUM]; // index of the rate of RTS frames; only logged
    // For each rate index of a frame: index of the basic rate at which the receiver acknowledges the frame.
    u8 ExpectedACKRate[HDEV_BAND_NUM][12];
    // legacy rate of each band. Only APSsPsInquiry() reads it, and no code calls that function
    TX_RATE_WORD MlmeTransmit[HDEV_BAND_NUM];
    s8 AgcBeforeScan; // receiver gain before a scan, restored afterwards
    // 1: IGMP snooping is configured for the band. A BSS copies this value when it opens, unless a command has set IGMP
    // snooping for the BSS
    u8 IgmpSnEnable[HDEV_BAND_NUM];
    VSMP_TIMER Bss2040CoexistTimer;
    u8 CoexFlags; // COEX_FALLBACK_RUNNING, COEX_WIDTH_*
    // Reasons why the 2.4 GHz BSSs have to use 20 MHz: COEX_40M_INTOLERANT, COEX_20M_REQUEST. The value may come from a
    // station's 20/40 BSS Coexistence element. Other bits may then be set, too, but do not affect the width.
    u8 BSSCoexist2040;
    u8 bBssCoexScanning; // 1: a coexistence scan is running. It looks for BSSs that 40 MHz would disturb.
    // channel of the last coexistence scan, and the side of its secondary channel (EXT_CHA_*)
    u8 CoexScanChannel, CoexScanSecondarySide;
    u32 CoexScanTime; // time of the last coexistence scan, ticks
    // Result of the last coexistence scan. 1: 40 MHz would disturb neighbouring BSSs, and the scan found more than
    // BssCoexApCntThr access points.
    u8 CoexScanNeeds20MHz;
    // Number of access points that the last coexistence scan found; at most COEX_AP_MAX. HT access points with the same
    // primary and secondary channel as the band are not counted.
    u8 BssCoexApCnt;
    u8 CoexApAddrs[COEX_AP_MAX][ADDR_LEN];         // BSSIDs of the access points that BssCoexApCnt counts
    u8 ForceShortGI, ForceGF, HtLinkAdapt, ShowRF; // set by the private commands with these names; never read
    // MAC address of a station or host, set by the private command "DebugMntAddr". Other commands mark this device in
    // their output
    u8 MonitorAddr[ADDR_LEN];
};
