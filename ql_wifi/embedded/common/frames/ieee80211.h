// Constants of IEEE 802.11 for management frames: element IDs, reason and status codes, capabilities and categories of
// action frames.
#pragma once

#include "ql_wifi/os/linux/types.h"

enum : u8 { // element IDs
    IE_SSID = 0,
    IE_RATES = 1,
    IE_FH_PARM = 2,
    IE_DS_PARM = 3,
    IE_CF_PARM = 4,
    IE_TIM = 5,
    IE_IBSS_PARM = 6,
    IE_COUNTRY = 7,
    IE_BSS_LOAD = 11,
    IE_CHALLENGE = 16,
    IE_POWER_CONSTRAINT = 32,
    IE_TPC_REQUEST = 34,
    IE_TPC_REPORT = 35,
    IE_SUPPORTED_CHANNELS = 36,
    IE_CHANNEL_SWITCH = 37,
    IE_MEASURE_REQUEST = 38,
    IE_MEASURE_REPORT = 39,
    IE_ERP = 42,
    IE_HT_CAP = 45,
    IE_RSN = 48,
    IE_EXT_RATES = 50,
    IE_TIMEOUT_INTERVAL = 56,
    IE_EXT_CHANNEL_SWITCH = 60,
    IE_HT_OPERATION = 61,
    IE_SECONDARY_CHANNEL = 62,
    IE_RADIO_CAPABILITY = 70,
    IE_OBSS_SCAN = 74,
    IE_MMIE = 76,
    IE_EXT_CAPABILITY = 127,
    IE_CKIP = 133, // vendor-specific, like IE_CELL_POWER_LIMIT
    IE_CELL_POWER_LIMIT = 150,
    IE_VHT_CAP = 191,
    IE_VHT_OPERATION = 192,
    IE_WIDE_BW_CHANNEL_SWITCH = 194,
    IE_VHT_POWER_ENVELOPE = 195,
    IE_CHANNEL_SWITCH_WRAPPER = 196,
    IE_OPERATING_MODE = 199,
    IE_VENDOR = 221, // vendor element; WPA, WMM and WPS use this ID, too
};

// OUI_WPA, OUI_WPS and OUI_WMM_*: first bytes of vendor elements. OUI_RSN: first bytes of a cipher or AKM suite in an
// RSN element.
constexpr u8 OUI_RSN[3] = {0x00, 0x0F, 0xAC}, OUI_WPA[4] = {0x00, 0x50, 0xF2, 1}, OUI_WPS[4] = {0x00, 0x50, 0xF2, 4};
constexpr u8 OUI_WMM_INFO[6] = {0x00, 0x50, 0xF2, 2, 0, 1}, OUI_WMM_PARM[6] = {0x00, 0x50, 0xF2, 2, 1, 1};

enum : u16 { // reason codes of deauthentication, disassociation and DELBA frames
    REASON_UNSPECIFIED = 1,
    REASON_NO_LONGER_VALID = 2,
    REASON_LEAVING = 3,
    REASON_INACTIVITY = 4,
    REASON_CLASS_2 = 6, // class 2 frame from a station that is not authenticated
    REASON_CLASS_3 = 7, // class 3 frame from a station that is not associated
    REASON_SENDER_LEFT = 8,
    REASON_MIC_FAILURE = 14,
    REASON_HANDSHAKE_TIMEOUT = 15,
    REASON_NOT_ADMITTED = 37,
    REASON_TIMEOUT = 39,
};

enum : u16 { // status codes of authentication and association responses
    STATUS_OK_TO_JOIN = 0,
    STATUS_UNSPECIFIED = 1,
    STATUS_NO_SECURITY_ELEMENT = 12,
    STATUS_ALG_NOT_SUPPORTED = 13,
    STATUS_CHALLENGE_FAILED = 15,
    STATUS_NO_ROOM = 17,
    STATUS_RATES = 18,
    STATUS_TRY_LATER = 30, // PMF: an SA Query must first show whether the associated station sent the request itself
};

enum : u16 { // authentication algorithms
    ALG_OPEN = 0,
    ALG_SHARED = 1,
};

enum : u16 { // bits of the Capability Information field
    CAP_ESS = 0x0001,
    CAP_PRIVACY = 0x0010,
    CAP_SHORT_PREAMBLE = 0x0020,
    CAP_SPECTRUM_MGMT = 0x0100,
    CAP_SHORT_SLOT = 0x0400,
    CAP_APSD = 0x0800,
};

enum : u8 { // categories of action frames
    CATEGORY_SPECTRUM = 0,
    CATEGORY_BLOCK_ACK = 3,
    CATEGORY_PUBLIC = 4,
    CATEGORY_RADIO = 5,
    CATEGORY_HT = 7,
    CATEGORY_SA_QUERY = 8,
    CATEGORY_UNPROTECTED_WNM = 11,
};

// Byte offsets of the fields in a management frame.
constexpr u32 ADDR1_AT = 4, ADDR2_AT = 10, ADDR3_AT = 16, BODY_AT = 24;
constexpr u32 CATEGORY_AT = BODY_AT, ACTION_AT = 25, ACTION_BODY_AT = 26; // byte offsets in an action frame
