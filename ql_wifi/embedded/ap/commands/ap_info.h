// OID requests: ioctls with a 16-bit code, by which daemons and tools query values, set values or start an action.
// Codes without OID_SET_FLAG are listed in ap_query.cpp, codes with this flag in ap_set_info.cpp.
#pragma once

#include "ql_wifi/embedded/common/commands/reply_text.h"
#include "ql_wifi/records/adapter.h"

constexpr u16 OID_SET_FLAG = 0x8000; // bit of an OID code; marks requests that set a value, and a few others

struct INFO_REQUEST {
    VSMP_ADAPTER *pAd;
    IOCTL_REQ_DATA *req;
    WDEV *wdev; // the BSS or client link for which the request was sent
    WSC_CTRL *wsc;
    MBSS_ENTRY *bss;   // null: the request is for a client link
    APCLI_ENTRY *link; // null: the request is for a BSS
};
struct INFO_ROW {
    u16 code;
    int (*serve)(const INFO_REQUEST &); // returns 0 or a negative error code
    u8 target;                          // CMD_FOR_*
};

struct SSID_RECORD { // the value of OID code 0x509
    le32 length;
    char text[SSID_LEN_MAX];
};
WIRE_SIZE(SSID_RECORD, 36);

int VSMPAPQueryInformation(VSMP_ADAPTER *, IOCTL_REQ_DATA *, u16 code);
int VSMPAPSetInformation(VSMP_ADAPTER *, IOCTL_REQ_DATA *, u16 code); // code: includes OID_SET_FLAG

// Calls the handler for this code. Returns -T_EOPNOTSUPP if "rows" contains no handler for this code and kind of
// interface.
int serve_oid_request(VSMP_ADAPTER *, IOCTL_REQ_DATA *, std::span<const INFO_ROW>, u16 code);

template <class Record>
int copy_record_to_user(const INFO_REQUEST &r, const Record &record)
{
    return copy_reply_to_caller(r.req, {reinterpret_cast<const u8 *>(&record), sizeof record});
}
