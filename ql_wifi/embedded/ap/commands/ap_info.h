// OID requests: daemons and tools read or set a value of an interface by an ioctl with a 16-bit code. The codes are
// listed in ap_query.cpp (read) and ap_set_info.cpp (set).
#pragma once

#include "ql_wifi/embedded/common/commands/reply_text.h"
#include "ql_wifi/records/adapter.h"

constexpr u16 OID_SET_FLAG = 0x8000; // bit of an OID code: the request sets a value, which is in the caller's buffer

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
    int (*serve)(const INFO_REQUEST &); // returns 0 or -T_*
    u8 target;                          // CMD_FOR_*
};

struct SSID_RECORD { // the value of OID code 0x509
    le32 length;
    char text[SSID_LEN_MAX];
};
WIRE_SIZE(SSID_RECORD, 36);

int VSMPAPQueryInformation(VSMP_ADAPTER *, IOCTL_REQ_DATA *, u16 code);
int VSMPAPSetInformation(VSMP_ADAPTER *, IOCTL_REQ_DATA *, u16 code); // code: includes OID_SET_FLAG

// Calls the handler for this code. Returns -T_EOPNOTSUPP if "rows" has none for this code and kind of interface.
int serve_oid_request(VSMP_ADAPTER *, IOCTL_REQ_DATA *, std::span<const INFO_ROW>, u16 code);

template <class Record>
int copy_record_to_user(const INFO_REQUEST &r, const Record &record)
{
    return copy_reply_to_caller(r.req, {reinterpret_cast<const u8 *>(&record), sizeof record});
}
