// TX status: the chip's reports about frames that it has sent or given up, and the registration of handlers for such
// reports. The driver only checks the reports for errors, and never calls a registered handler.
#pragma once

#include "ql_wifi/records/hw_field.h"
#include "ql_wifi/records/tx_status.h"

struct TXS_ENTRY { // a TX status report of the chip
    le32 word[7];
};
WIRE_SIZE(TXS_ENTRY, 28);

void InitTxSTypeTable(VSMP_ADAPTER *);
void InitTxSCommonCallBack(VSMP_ADAPTER *);
void ExitTxSTypeTable(VSMP_ADAPTER *);

// Register and remove handlers for the chip's TX status reports. A handler is for the reports on frames of one type and
// subtype, in one format (0 or 1). The functions return false for an error, such as a second handler for the same
// reports. AddTxSTypePerPkt() does nothing, because handlers for packet IDs are not supported.
void AddTxSTypePerPkt(VSMP_ADAPTER *, u8 pkt_pid, u8 format, TxsHandler);
bool AddTxSTypePerPktType(VSMP_ADAPTER *, u8 type, u8 subtype, u8 format, TxsHandler);
bool RemoveTxSTypePerPkt(VSMP_ADAPTER *, u8 pkt_pid, u8 format);
bool RemoveTxSTypePerPktType(VSMP_ADAPTER *, u8 type, u8 subtype, u8 format);

// Select the frames for which the chip sends a report, and whether the firmware (to_mcu) or the host (to_host) gets it.
// If wcid is 128 or more, the setting applies to all stations. Both functions return false if no handler is registered
// for the frames. No code of the driver calls these functions yet.
bool TxSTypeCtlPerPkt(VSMP_ADAPTER *, u8 pkt_pid, u8 format, u8 to_mcu, u8 to_host, u32 dump, s32 dump_count);
bool TxSTypeCtlPerPktType(VSMP_ADAPTER *, u8 type, u8 subtype, u8 wcid, u8 format, u8 to_mcu, u8 to_host, u32 dump,
                          s32 dump_count);

// Stores a record for one frame, and returns the packet ID for the frame's descriptor. TXS_PID_DEFAULT: all IDs are in
// use. The caller must have disabled bottom halves.
u8 AddTxSStatus(VSMP_ADAPTER *, u8 kind, u8 pkt_pid, u8 type, u8 subtype, u16 tx_rate, u32 priv);
TXS_STATUS RemoveTxSStatus(VSMP_ADAPTER *, u8 pid); // releases the packet ID and returns its record; never called

// Returns false if the report contains an error. In this case, the function logs the fields of the report, and the
// caller logs its bytes.
bool ParseTxSPacket(VSMP_ADAPTER *, u8 pid, u8 format, const TXS_ENTRY *);
void DumpTxSFormat(VSMP_ADAPTER *, u8 format, const TXS_ENTRY *);
