// An association request, taken apart.
#pragma once

#include "ql_wifi/records/mac_table.h"

struct ASSOC_REQ_INFO {
    u8 Addr1[ADDR_LEN], Addr2[ADDR_LEN];
    u8 ApAddr[ADDR_LEN]; // of a reassociation: where the station is now
    u16 CapabilityInfo, ListenInterval;
    u8 SsidLen;
    char Ssid[SSID_LEN_MAX];
    u8 SupportedRatesLen, SupportedRates[12];
    u8 SupportedChLen, SupportedCh[32]; // pairs: first channel, how many
    u8 RsnIe[255], RsnIeLen;            // the whole element; 0: none
    u8 bWmmCapable, bWscCapable;        // it carried these elements
    u8 WmmQosInfo;                      // its U-APSD settings
    VENDOR_CAP VendorCap;
    u8 ExtCapInfo[9];
    u8 HtCapLen, HtCap[26]; // 0: none
    u8 VhtCap[12], VhtOp[5];
    u8 VhtCapLen, VhtOpLen;
    u8 OpModeNotifyValid, OpModeNotify;
};
