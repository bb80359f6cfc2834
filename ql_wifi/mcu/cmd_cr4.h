// Commands to the CR4, the processor that forwards data frames. They are about multicast, block-ack sessions, packet
// limits, bandwidth fairness and debugging. Only QlCmdPktBudgetCtrl() waits for an answer.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// --- multicast as unicast copies --------------------------------------------------------------------------------
Status CmdMcastCloneEnable(VSMP_ADAPTER *, u8 enable, u8 omac_idx);
// CmdMcastEntryInsert() adds a member to a multicast group, CmdMcastEntryDelete() removes the member. If `member` is
// null, they add or remove the group itself. They don't use the NetDevice.
Status CmdMcastEntryInsert(VSMP_ADAPTER *, const u8 *group, u8 bss, u8 type, const u8 *member, NetDevice *,
                           u8 member_wcid);
Status CmdMcastEntryDelete(VSMP_ADAPTER *, const u8 *group, u8 bss, const u8 *member, NetDevice *, u8 member_wcid);

// --- block-ack sessions, packet limits and bandwidth fairness ---------------------------------------------------
Status CmdAutoBATrigger(VSMP_ADAPTER *, u8 enable, u32 timeout_ms);
// Sets or removes the limits for the number of packets in each queue. type: 0 removes the limits, 1 sets the limits in
// PbcUpBound. For any other type, sends nothing and returns STATUS_OK.
Status QlCmdPktBudgetCtrl(VSMP_ADAPTER *, u8 bss_idx, u16 wcid, u8 type);
// Switches bandwidth fairness on or off. Both processors of the chip, N9 and CR4, get the command.
Status QlCmdSetBWFEnable(VSMP_ADAPTER *, u8 enable);

// --- queries, settings and debugging ----------------------------------------------------------------------------
Status QlCmdCr4Query(VSMP_ADAPTER *, u32 option, u32 arg1, u32 arg2);
Status QlCmdCr4QueryBssAcQPktNum(VSMP_ADAPTER *, u32 bss_map); // the firmware answers with an event
Status QlCmdCr4Set(VSMP_ADAPTER *, u32 arg0, u32 arg1, u32 arg2);
Status QlCmdCr4Capability(VSMP_ADAPTER *, u32 option);
Status QlCmdCr4Debug(VSMP_ADAPTER *, u32 option);
