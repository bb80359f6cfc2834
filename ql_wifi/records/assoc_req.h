// The fields of a received association or reassociation request.
#pragma once

#include "ql_wifi/records/mac_table.h"

struct ASSOC_REQ_INFO {
    u8 Addr1[ADDR_LEN], Addr2[ADDR_LEN];
    u8 ApAddr[ADDR_LEN]; // reassociation: BSSID of the access point that the station leaves
    u16 CapabilityInfo, ListenInterval;
    u8 SsidLen;
    char Ssid[SSID_LEN_MAX];
    u8 SupportedRatesLen, SupportedRates[12];
    u8 SupportedChLen, SupportedCh[32]; // Supported Channels element: pairs of a first channel and a number of channels
    u8 RsnIe[255], RsnIeLen;            // the whole RSN or WPA element; RsnIeLen 0: the request has no such element
    // bWmmCapable: 1 if the request contains a WMM element. bWscCapable: 1 if the station may join for WPS.
    u8 bWmmCapable, bWscCapable;
    u8 WmmQosInfo; // U-APSD settings in the WMM element
    VENDOR_CAP VendorCap;
    u8 ExtCapInfo[9];
    u8 HtCapLen, HtCap[26]; // HtCapLen 0: the request has no HT Capabilities element
    u8 VhtCap[12], VhtOp[5];
    u8 VhtCapLen, VhtOpLen;
    u8 OpModeNotifyValid, OpModeNotify;
};
