// Sends firmware commands to the chip through the DMA rings: adds the headers of a command, puts the command on a ring,
// and sets the functions of CHIP_OPS for firmware commands.
#pragma once

#include "ql_wifi/records/fw_cmd.h"

// Firmware header of a command. In the packet, this header follows the hardware descriptor.
struct FW_TXD {
    le16 length; // bytes from this field to the end of the command
    le16 pq_id;
    u8 cid, pkt_type;
    u8 set_query; // 0: the command reads, 1: the command sets something, 3: the command has CMD_FLAG_NA
    u8 seq;
    u8 reserved8;
    u8 ext_cid;
    u8 s2d_index;   // processor that receives the command: 0 for the N9, 2 for the CR4
    u8 ext_cid_ack; // 1: the firmware must answer with an extended event
    u8 reserved12[20];
};
WIRE_SIZE(FW_TXD, 32);

// Sets the functions of CHIP_OPS for firmware download and commands. Called once for each adapter. mcu_kind:
// MCU_KIND_*. Does nothing without MCU_KIND_DOWNLOAD.
void ChipOpsMCUHook(VSMP_ADAPTER *, u32 mcu_kind);
void MCUSysExit(VSMP_ADAPTER *);

void DuvozQLFillCmdHeader(CMD_MSG *, NDIS_PACKET *);

// DuvozQLPciKickOutCmdMsg() and DuvozQLPciKickOutCmdMsgFwDlRing() put a command on a DMA ring. After success, the
// message is on the list ackq or tx_doneq. After a failure, the message still belongs to the caller.
Status DuvozQLPciKickOutCmdMsg(VSMP_ADAPTER *, CMD_MSG *);         // uses the ring for commands
Status DuvozQLPciKickOutCmdMsgFwDlRing(VSMP_ADAPTER *, CMD_MSG *); // uses the ring for the firmware download

void DuvozQLPciFwInit(VSMP_ADAPTER *); // enables DMA and interrupts; after this call, commands can be sent
void DuvozQLPciFwExit(VSMP_ADAPTER *);
