// What a beacon or probe response contains (BCN_IE_LIST), and the table of access points that scans have found
// (BSS_TABLE).
#pragma once

#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/hdev.h"
#include "ql_wifi/records/mac_table.h"

constexpr u32 MAX_LEN_OF_SUPPORTED_RATES = 12;
constexpr u32 MAX_VIE_LEN = 1024;
constexpr s8 RSSI_NOT_MEASURED = -127;
constexpr u8 EXT_CHANNEL_OFFSET_NONE = 0xFF;

struct CF_PARM {
    u8 bValid, CfpCount, CfpPeriod;
    u16 CfpMaxDuration, CfpDurRemaining;
};

struct QBSS_LOAD_PARM {
    u8 bValid;
    u16 StaNum;
    u8 ChannelUtilization;
    u16 RemainingAdmissionControl;
};

struct BCN_IE_LIST {
    u8 Addr2[ADDR_LEN], Bssid[ADDR_LEN];
    char Ssid[SSID_LEN_MAX];
    u8 SsidLen;
    u8 BssType; // 1: infrastructure BSS, 0: independent BSS
    u16 BeaconPeriod;
    u8 Channel, NewChannel; // NewChannel: channel that a channel switch announcement (CSA) names; 0: none
    u16 AtimWin, CapabilityInfo;
    u8 Erp;
    u8 SupRate[MAX_LEN_OF_SUPPORTED_RATES], SupRateLen;
    u8 ExtRate[MAX_LEN_OF_SUPPORTED_RATES], ExtRateLen;
    u8 CkipFlag, AironetCellPowerLimit;
    u8 TimeStamp[8];
    CF_PARM CfParm;
    EDCA_SET EdcaParm;
    QBSS_LOAD_PARM QbssLoad;
    VENDOR_CAP vendor_ie;
    u8 ExtCapInfo[9];
    u8 HtCapability[26], HtCapabilityLen;
    u8 AddHtInfo[22], AddHtInfoLen;
    // side of the secondary channel after an announced channel switch (EXT_CHA_*), or EXT_CHANNEL_OFFSET_NONE
    u8 NewExtChannelOffset;
    u8 vht_cap_ie[12], vht_op_ie[5], vht_cap_len, vht_op_len;
    u8 wb_info[3], wb_info_len; // Wide Bandwidth Channel Switch element: width and both centre channels
};

struct BSS_ENTRY {
    u8 Bssid[ADDR_LEN];
    u8 Channel, CentralChannel;
    u8 BssType;
    u16 AtimWin, BeaconPeriod;
    u8 SupRate[MAX_LEN_OF_SUPPORTED_RATES], SupRateLen;
    u8 ExtRate[MAX_LEN_OF_SUPPORTED_RATES], ExtRateLen;
    u8 Erp;
    u8 HtCapability[26], HtCapabilityLen;
    u8 AddHtInfo[22], AddHtInfoLen;
    // side of the secondary channel after an announced channel switch (EXT_CHA_*), or EXT_CHANNEL_OFFSET_NONE
    u8 NewExtChanOffset;
    s8 Rssi; // dBm, or RSSI_NOT_MEASURED
    u8 VhtCapLen, VhtOpLen, VhtCap[12], VhtOp[5];
    u8 Privacy, Hidden;
    u16 CapabilityInfo;
    u8 CfpCount, CfpPeriod;
    u16 CfpMaxDuration, CfpDurRemaining;
    u8 SsidLen;
    char Ssid[SSID_LEN_MAX];
    u32 LastBeaconRxTime; // time of the last beacon or probe response, in ticks
    u8 bSES;
    u32 AKMMap, PairwiseCipher, GroupCipher; // AKM_*, CIPHER_*
    u16 RsnCapability;
    struct {
        u8 TimeStamp[8];
        u16 BeaconPeriod, CapabilityInfo;
    } FixIEs;
    u16 VarIELen;
    u8 VarIEs[MAX_VIE_LEN];
    u8 IsSupportSHA256KeyDerivation;
    u8 CkipFlag;
    EDCA_SET EdcaParm;
    QBSS_LOAD_PARM QbssLoad;
    u16 WpsAP;            // bit 0: the access point sends a WPS element
    u16 WscDPIDFromWpsAP; // device password ID from the WPS element, or 0xFFFF
    // TimeStampLow: low 32 bits of the TSF time in the latest beacon. LocalTimeLow: always 0, because the driver has no
    // receive time for the beacon.
    u32 TimeStampLow, LocalTimeLow;
};

struct BSS_TABLE {
    u8 BssNr; // number of used entries of BssEntry, from index 0 without gaps
    BSS_ENTRY BssEntry[MAX_LEN_OF_BSS_TABLE];
};
