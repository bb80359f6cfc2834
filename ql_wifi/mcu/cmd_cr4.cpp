#include "ql_wifi/mcu/cmd_cr4.h"

#include "ql_wifi/mcu/cmd_kinds.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

static constexpr FwOp cr4_command_op(u8 ext)
{
    return {.ext = ext, .flags = FW_SEND_ONLY, .dest = MCU_DEST_CR4, .result = FW_RESULT_RET};
}

// --- multicast as unicast copies --------------------------------------------------------------------------------

Status CmdMcastCloneEnable(VSMP_ADAPTER *pAd, u8 enable, u8 omac_idx)
{
    LOG(LOG_FW, LOG_INFO, "%s: omac_idx=%d, en=%d", __func__, omac_idx, enable);
    return send_cmd(pAd, __func__, cr4_command_op(EXT_CMD_ID_MCAST_CLONE), std::array<u8, 4>{enable, omac_idx});
}

struct McastInsert {
    u8 group[ADDR_LEN], bss, type;
    u8 member_count, reserved9[3];
    u8 member[ADDR_LEN], member_wcid, reserved19;
};
WIRE_SIZE(McastInsert, 20);

struct McastDelete {
    u8 group[ADDR_LEN], bss;
    u8 member_count, member[ADDR_LEN], member_wcid, reserved15;
};
WIRE_SIZE(McastDelete, 16);

template <class Entry>
static Status send_mcast_entry_cmd(VSMP_ADAPTER *pAd, const char *name, u8 ext, const u8 *group, const u8 *member,
                                   Entry entry)
{
    if (!group)
        return STATUS_FAIL;
    os_move_mem(entry.group, group, ADDR_LEN);
    if (member)
        os_move_mem(entry.member, member, ADDR_LEN);
    entry.member_count = member != nullptr;
    return send_cmd(pAd, name, cr4_command_op(ext), entry);
}

Status CmdMcastEntryInsert(VSMP_ADAPTER *pAd, const u8 *group, u8 bss, u8 type, const u8 *member, NetDevice *,
                           u8 member_wcid)
{
    return send_mcast_entry_cmd(pAd, __func__, EXT_CMD_ID_MCAST_ENTRY_INSERT, group, member,
                                McastInsert{.bss = bss, .type = type, .member_wcid = member_wcid});
}

Status CmdMcastEntryDelete(VSMP_ADAPTER *pAd, const u8 *group, u8 bss, const u8 *member, NetDevice *, u8 member_wcid)
{
    return send_mcast_entry_cmd(pAd, __func__, EXT_CMD_ID_MCAST_ENTRY_DELETE, group, member,
                                McastDelete{.bss = bss, .member_wcid = member_wcid});
}

// --- block-ack sessions, packet limits and bandwidth fairness ---------------------------------------------------

struct AutoBa {
    u8 enable, reserved1[3];
    le32 timeout_ms;
};
WIRE_SIZE(AutoBa, 8);

Status CmdAutoBATrigger(VSMP_ADAPTER *pAd, u8 enable, u32 timeout_ms)
{
    return send_cmd(pAd, __func__, cr4_command_op(EXT_CMD_ID_AUTO_BA_TRIGGER),
                    AutoBa{.enable = enable, .timeout_ms = timeout_ms});
}

constexpr u32 BUDGET_QUEUE_NUM = 5;
struct PacketBudget {
    u8 bss_idx, queue_count;
    le16 wcid;
    le32 reserved4;
    struct Bounds {
        le16 lower, upper;
    } queue[BUDGET_QUEUE_NUM];
};
WIRE_SIZE(PacketBudget, 28);

Status QlCmdPktBudgetCtrl(VSMP_ADAPTER *pAd, u8 bss_idx, u16 wcid, u8 type)
{
    enum : u8 { UNLIMITED = 0, CONFIGURED = 1 };
    constexpr u16 no_bound = 0xFFFF;
    constexpr FwOp op{.ext = EXT_CMD_ID_PKT_BUDGET_CTRL,
                      .flags = CMD_FLAG_NEED_RSP | CMD_FLAG_NEED_WAIT | CMD_FLAG_SET,
                      .expect = sizeof(ExtCmdResult),
                      .rsp = EventExtCmdResult,
                      .dest = MCU_DEST_CR4};
    LOG(LOG_CFG, LOG_OFF, ":%s: bssid(%d),wcid(%d),type(%d)", __func__, bss_idx, wcid, type);
    if (type > CONFIGURED) {
        LOG(LOG_FW, LOG_ERROR, ":%s: set wrong type (%d) for PBC!", __func__, type);
        return STATUS_OK;
    }
    PacketBudget cmd{.bss_idx = bss_idx, .queue_count = BUDGET_QUEUE_NUM, .wcid = wcid};
    for (u32 i = 0; i < BUDGET_QUEUE_NUM; i++)
        cmd.queue[i] = {no_bound, type == CONFIGURED ? pAd->PbcUpBound[i] : no_bound};
    return send_cmd(pAd, __func__, op, cmd);
}

Status QlCmdSetBWFEnable(VSMP_ADAPTER *pAd, u8 enable)
{
    const std::array<u8, 4> cmd{enable};
    LOG(LOG_FW, LOG_ERROR, "%s: send cmd to N9 CmdBWFEnable.ucBwfLwcEnable [%d] Enable[%d]", __func__, cmd[0], enable);
    if (send_cmd(pAd, __func__, fw_send_only_op(EXT_CMD_ID_BWF_LWC_ENABLE), cmd) == STATUS_NO_RESOURCE)
        return STATUS_NO_RESOURCE;
    LOG(LOG_FW, LOG_ERROR, "%s: send cmd to CR4 CmdBWFEnable.ucBwfLwcEnable [%d] Enable[%d]", __func__, cmd[0], enable);
    return send_cmd(pAd, __func__, fw_send_only_op(EXT_CMD_ID_BWF_LWC_ENABLE, MCU_DEST_CR4), cmd);
}

// --- queries, settings and debugging ----------------------------------------------------------------------------

enum : u8 { CR4_QUERY = 0, CR4_SET = 1, CR4_CAPABILITY = 2, CR4_DEBUG = 3 }; // sub-commands of CMD_ID_CR4_CTRL

struct Cr4Args {
    le32 arg[3];
};

static constexpr FwOp cr4_control_op(u8 sub_command, u8 flags = FW_SEND_ONLY)
{
    return {.ext = sub_command, .flags = flags, .dest = MCU_DEST_CR4, .cmd = CMD_ID_CR4_CTRL};
}

Status QlCmdCr4Query(VSMP_ADAPTER *pAd, u32 option, u32 arg1, u32 arg2)
{
    LOG(LOG_CFG, LOG_TRACE, ":%s: option(%d)", __func__, option);
    return send_cmd(pAd, __func__, cr4_control_op(CR4_QUERY), Cr4Args{option, arg1, arg2});
}

Status QlCmdCr4QueryBssAcQPktNum(VSMP_ADAPTER *pAd, u32 bss_map)
{
    constexpr u32 queue_lengths = 18;
    LOG(LOG_CFG, LOG_INFO, ":%s: u4bssbitmap(0x%08X)", __func__, bss_map);
    return send_cmd(pAd, __func__, cr4_control_op(CR4_QUERY, 0), Cr4Args{queue_lengths, bss_map});
}

Status QlCmdCr4Set(VSMP_ADAPTER *pAd, u32 arg0, u32 arg1, u32 arg2)
{
    LOG(LOG_CFG, LOG_TRACE, ":%s: arg0(%d) arg1(%d) arg2(%d)", __func__, arg0, arg1, arg2);
    return send_cmd(pAd, __func__, cr4_control_op(CR4_SET), Cr4Args{arg0, arg1, arg2});
}

Status QlCmdCr4Capability(VSMP_ADAPTER *pAd, u32 option)
{
    LOG(LOG_CFG, LOG_TRACE, ":%s: option(%d)", __func__, option);
    return send_cmd(pAd, __func__, cr4_control_op(CR4_CAPABILITY), le32(option));
}

Status QlCmdCr4Debug(VSMP_ADAPTER *pAd, u32 option)
{
    LOG(LOG_CFG, LOG_TRACE, ":%s: option(%d)", __func__, option);
    return send_cmd(pAd, __func__, cr4_control_op(CR4_DEBUG), le32(option));
}
