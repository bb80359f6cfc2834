// TX status: the chip's reports on frames that it has sent or given up, and the handlers that get them.
#pragma once

#include "ql_wifi/records/hw_field.h"
#include "ql_wifi/records/tx_status.h"

struct TXS_ENTRY { // as the chip reports it
    le32 word[7];
};
WIRE_SIZE(TXS_ENTRY, 28);

int InitTxSTypeTable(VSMP_ADAPTER *);
int InitTxSCommonCallBack(VSMP_ADAPTER *);
int ExitTxSTypeTable(VSMP_ADAPTER *);

// The registry. A handler is found by the frames that it is for and by the report's format, 0 or 1. All return 0, or
// -1.
int AddTxSTypePerPkt(VSMP_ADAPTER *, u8 pkt_pid, u8 format, TxsHandler);
int AddTxSTypePerPktType(VSMP_ADAPTER *, u8 type, u8 subtype, u8 format, TxsHandler);
int RemoveTxSTypePerPkt(VSMP_ADAPTER *, u8 pkt_pid, u8 format);
int RemoveTxSTypePerPktType(VSMP_ADAPTER *, u8 type, u8 subtype, u8 format);

// Which frames ask for a report, and where it goes. A WCID of 128 or more: every station.
int TxSTypeCtlPerPkt(VSMP_ADAPTER *, u8 pkt_pid, u8 format, u8 to_mcu, u8 to_host, u32 dump, s32 dump_count);
int TxSTypeCtlPerPktType(VSMP_ADAPTER *, u8 type, u8 subtype, u8 wcid, u8 format, u8 to_mcu, u8 to_host, u32 dump,
                         s32 dump_count);

// A packet id for one frame's descriptor. The caller has bottom halves off.
u8 AddTxSStatus(VSMP_ADAPTER *, u8 kind, u8 pkt_pid, u8 type, u8 subtype, u16 tx_rate, u32 priv);
TXS_STATUS RemoveTxSStatus(VSMP_ADAPTER *, u8 pid); // the record that AddTxSStatus made for this id

// 0, or -1: the caller prints the whole report.
int ParseTxSPacket(VSMP_ADAPTER *, u8 pid, u8 format, const TXS_ENTRY *);
void DumpTxSFormat(VSMP_ADAPTER *, u8 format, const TXS_ENTRY *);
