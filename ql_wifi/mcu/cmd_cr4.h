// Commands to the CR4, which moves the data: multicast, block acks, packet budgets, and its own controls. None waits
// for an answer but the packet budget.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// --- multicast as unicast copies --------------------------------------------------------------------------------
[[nodiscard]] int CmdMcastCloneEnable(VSMP_ADAPTER *, u8 enable, u8 omac_idx);
// Without a member the group itself. The device is not sent.
u8 CmdMcastEntryInsert(VSMP_ADAPTER *, const u8 *group, u8 bss, u8 type, const u8 *member, NetDevice *, u8 member_wcid);
u8 CmdMcastEntryDelete(VSMP_ADAPTER *, const u8 *group, u8 bss, const u8 *member, NetDevice *, u8 member_wcid);

// --- traffic ----------------------------------------------------------------------------------------------------
[[nodiscard]] int CmdAutoBATrigger(VSMP_ADAPTER *, u8 enable, u32 timeout_ms);
[[nodiscard]] int QlCmdPktBudgetCtrl(VSMP_ADAPTER *, u8 bss_idx, u16 wcid, u8 type); // 0: unlimited, 1: PbcUpBound
[[nodiscard]] int QlCmdSetBWFEnable(VSMP_ADAPTER *, u8 enable); // bandwidth fairness, on both processors

// --- controls ---------------------------------------------------------------------------------------------------
[[nodiscard]] int QlCmdCr4Query(VSMP_ADAPTER *, u32 option, u32 arg1, u32 arg2);
[[nodiscard]] int QlCmdCr4QueryBssAcQPktNum(VSMP_ADAPTER *, u32 bss_map); // answered by an event
[[nodiscard]] int QlCmdCr4Set(VSMP_ADAPTER *, u32 arg0, u32 arg1, u32 arg2);
[[nodiscard]] int QlCmdCr4Capability(VSMP_ADAPTER *, u32 option);
[[nodiscard]] int QlCmdCr4Debug(VSMP_ADAPTER *, u32 option);
