// What daemons and tools ask of an interface and set there, by the code of their ioctl.
#pragma once

#include "ql_wifi/embedded/common/commands/reply_text.h"
#include "ql_wifi/records/adapter.h"

constexpr u16 OID_SET_FLAG = 0x8000; // in a code: the caller's buffer is the new value

struct INFO_REQUEST {
    VSMP_ADAPTER *pAd;
    IOCTL_REQ_DATA *req;
    WDEV *wdev; // the interface's, BSS or link
    WSC_CTRL *wsc;
    MBSS_ENTRY *bss;   // null: it is for a link
    APCLI_ENTRY *link; // null: it is for a BSS
};
struct INFO_ROW {
    u16 code;
    int (*serve)(const INFO_REQUEST &); // 0 or -T_...
    u8 target;                          // CMD_FOR_*
};

struct SSID_RECORD { // the value of code 0x509
    le32 length;
    char text[SSID_LEN_MAX];
};
WIRE_SIZE(SSID_RECORD, 36);

int VSMPAPQueryInformation(VSMP_ADAPTER *, IOCTL_REQ_DATA *, u16 code);
int VSMPAPSetInformation(VSMP_ADAPTER *, IOCTL_REQ_DATA *, u16 code); // with OID_SET_FLAG

// Its row serves it. -T_EOPNOTSUPP: there is none for such an interface, and "unknown" says so in the log.
int serve_oid_request(VSMP_ADAPTER *, IOCTL_REQ_DATA *, std::span<const INFO_ROW>, u16 code);

template <class Record>
int copy_record_to_user(const INFO_REQUEST &r, const Record &record)
{
    return copy_reply_to_caller(r.req, {reinterpret_cast<const u8 *>(&record), sizeof record});
}
