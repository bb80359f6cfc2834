// Puts firmware commands on the DMA rings of this host interface: the headers in front of a command, its ring, and the
// functions that CHIP_OPS calls.
#pragma once

#include "ql_wifi/records/fw_cmd.h"

// Firmware header of a command. It follows the hardware descriptor.
struct FW_TXD {
    le16 length; // bytes from this field to the end of the command
    le16 pq_id;
    u8 cid, pkt_type;
    u8 set_query; // 0 query, 1 set, 3 neither
    u8 seq;
    u8 reserved8;
    u8 ext_cid;
    u8 s2d_index;   // receiver of the command: 0 for the N9, 2 for the CR4
    u8 ext_cid_ack; // 1: the firmware must answer with an extended event
    u8 reserved12[20];
};
WIRE_SIZE(FW_TXD, 32);

// Sets the functions of CHIP_OPS for firmware download and commands. mcu_kind: MCU_KIND_*. Called once for each
// adapter.
void ChipOpsMCUHook(VSMP_ADAPTER *, u32 mcu_kind);
int MCUSysExit(VSMP_ADAPTER *);

void DuvozQLFillCmdHeader(CMD_MSG *, NDIS_PACKET *);

// DuvozQLPciKickOutCmdMsg() and DuvozQLPciKickOutCmdMsgFwDlRing() put a command on a ring. They return 0 if the packet
// is on the ring: the message is then on ackq or tx_doneq. They return 1 if the message still belongs to the caller.
int DuvozQLPciKickOutCmdMsg(VSMP_ADAPTER *, CMD_MSG *);         // uses the command ring
int DuvozQLPciKickOutCmdMsgFwDlRing(VSMP_ADAPTER *, CMD_MSG *); // uses the download ring

void DuvozQLPciFwInit(VSMP_ADAPTER *); // enables DMA and interrupts; after this call, commands can be sent
void DuvozQLPciFwExit(VSMP_ADAPTER *);
