// The firmware channel on this host interface: headers of a command, its way onto a ring, and the chip's hooks.
#pragma once

#include "ql_wifi/records/fw_cmd.h"

struct FW_TXD {  // behind the hardware's descriptor
    le16 length; // from here on
    le16 pq_id;
    u8 cid, pkt_type;
    u8 set_query; // 0 query, 1 set, 3 neither
    u8 seq;
    u8 reserved8;
    u8 ext_cid;
    u8 s2d_index;   // 0 to the N9, 2 to the CR4
    u8 ext_cid_ack; // an extended answer is wanted
    u8 reserved12[20];
};
WIRE_SIZE(FW_TXD, 32);

void ChipOpsMCUHook(VSMP_ADAPTER *, u32 mcu_kind); // MCU_KIND_*; once for each adapter
int MCUSysExit(VSMP_ADAPTER *);

void DuvozQLFillCmdHeader(CMD_MSG *, NDIS_PACKET *);

// 0: the ring has the packet, and the message lies on ackq or tx_doneq. 1: nothing was taken.
int DuvozQLPciKickOutCmdMsg(VSMP_ADAPTER *, CMD_MSG *);         // command ring
int DuvozQLPciKickOutCmdMsgFwDlRing(VSMP_ADAPTER *, CMD_MSG *); // download ring

void DuvozQLPciFwInit(VSMP_ADAPTER *); // commands may be sent from here on
void DuvozQLPciFwExit(VSMP_ADAPTER *);
