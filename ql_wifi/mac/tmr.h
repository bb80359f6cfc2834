// Timing measurement between two devices: makes the chip the initiator or the responder, and logs the times that it
// reports.
#pragma once

#include "ql_wifi/records/hw_field.h"
#include "ql_wifi/records/tmr.h"

struct VSMP_ADAPTER;

struct TMR_REPORT { // a report of the chip; the times of departure (tod) and arrival (toa) have 48 bits, in two fields
    le32 head;
    u8 reserved4, fine;
    u8 reserved6[2];
    u8 ta_low[2];
    le16 sn;
    u8 ta_high[4];
    le32 tod_low, toa_low;
    le16 tod_high, toa_high;
};
WIRE_SIZE(TMR_REPORT, 28);

Status TmrCtrl(VSMP_ADAPTER *, u8 role);     // role: TMR_*
Status TmrCtrlInit(VSMP_ADAPTER *, u8 role); // role: TMR_*. Fails if memory is short
void TmrCtrlExit(VSMP_ADAPTER *);

void TmrReportParser(VSMP_ADAPTER *, const TMR_REPORT *, u32 TOAECalibrationResult);
void tmr_raw_dump(const char *title, const void *data, u32 len);
