#include "ql_wifi/embedded/common/multicast/igmp_snoop.h"

#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/profile/profile_text.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/mcu/cmd_cr4.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

#include <cstring>

namespace {

enum : u8 { ENTRY_STATIC = 0, ENTRY_DYNAMIC = 1 };

struct GroupAddr {
    u8 byte[ADDR_LEN];
    bool is_link_local;
};

// Returns the MAC address of an IPv4 group. is_link_local: all hosts need the frames to this address, even hosts that
// never report their membership, so the chip's table must not contain the address.
GroupAddr ipv4_group_to_mac(const u8 *ip)
{
    constexpr u8 queries = 1, names = 251, other_names = 252;
    const bool looks_local = !(ip[1] & 0x7F || ip[2]);
    // The groups 224.0.0.x are for all hosts. A stream to 239.0.0.x uses the same MAC address, but goes only to its
    // members, unless IGMP queries, mDNS or LLMNR use this address, too.
    const bool is_needed_by_all_hosts = ip[0] == 224 || ip[3] == queries || ip[3] == names || ip[3] == other_names;
    return {{0x01, 0x00, 0x5E, u8(ip[1] & 0x7F), ip[2], ip[3]}, looks_local && is_needed_by_all_hosts};
}
GroupAddr ipv6_group_to_mac(const u8 *end) // end: the last four bytes of the IPv6 address
{
    return {{0x33, 0x33, end[0], end[1], end[2], end[3]}, !(end[0] | end[1] | end[2]) && end[3] == 1};
}

bool is_multicast(const u8 *addr) { return addr[0] & 1 && addr[0] != 0xFF; }

// --- membership reports from stations -------------------------------------------------------------------------------

struct MembershipReport {
    VSMP_ADAPTER *pAd;
    WDEV *wdev;
    const u8 *member;
    u8 wcid;
    const char *group_text;

    void joins(const GroupAddr &group, bool joins) const
    {
        const u8 *g = group.byte, bss = wdev->bss_info_argument.BssIndex;
        LOG(LOG_RX, LOG_TRACE, group_text, g);
        if (group.is_link_local)
            return;
        // A failure of either command is ignored. If a station could not be added to a group, its next report tries
        // again. A station that could not be removed only receives more frames than it needs.
        if (joins)
            ignore_failure(AsicMcastEntryInsert(pAd, g, bss, ENTRY_DYNAMIC, member, wdev->if_dev, wcid));
        else
            ignore_failure(AsicMcastEntryDelete(pAd, g, bss, member, wdev->if_dev, wcid));
    }
};

// Applies the group records of an IGMPv3 or MLDv2 report. The records of both protocols differ only in the length of an
// address.
void apply_membership_records(const MembershipReport &report, FrameView message, u32 addr_len, const char *text)
{
    enum : u8 { MODE_IS_INCLUDE = 1, MODE_IS_EXCLUDE, TO_INCLUDE, TO_EXCLUDE, ALLOW_NEW, BLOCK_OLD };
    constexpr u32 first_at = 8, group_at = 4;
    u16 left = message.get_be16(6);
    for (FrameView record = message.from(first_at); left && record.has(group_at + addr_len); left--) {
        const u8 type = record.byte(0), auxiliary = record.byte(1);
        const u16 sources = record.get_be16(2);
        LOG(LOG_RX, LOG_TRACE, text, type, auxiliary, sources);
        const u8 *end = &record.left[group_at + addr_len - 4];
        const GroupAddr group = addr_len == 4 ? ipv4_group_to_mac(end) : ipv6_group_to_mac(end);
        if (type == MODE_IS_INCLUDE || type == TO_INCLUDE || type == BLOCK_OLD)
            report.joins(group, sources != 0);
        else if (type == MODE_IS_EXCLUDE || type == TO_EXCLUDE || type == ALLOW_NEW)
            report.joins(group, true);
        record = record.from(group_at + addr_len * (1 + sources) + 4 * auxiliary);
    }
}

} // namespace

bool isIgmpPkt(const u8 *dest, std::span<const u8> packet)
{
    constexpr u8 prefix[3] = {0x01, 0x00, 0x5E}, igmp = 2;
    const FrameView view{packet};
    return os_equal_mem(dest, prefix, sizeof prefix) && view.get_be16(0) == ETHER_IPV4 && view.from(2).byte(9) == igmp;
}

void IGMPSnooping(VSMP_ADAPTER *pAd, const u8 *dest, const u8 *member, std::span<const u8> packet, WDEV *wdev, u8 wcid)
{
    enum : u8 { REPORT_V1 = 0x12, REPORT_V2 = 0x16, LEAVE = 0x17, REPORT_V3 = 0x22 };
    if (!isIgmpPkt(dest, packet))
        return;
    const FrameView ip{packet.subspan(2)}, message = ip.from(4 * (ip.byte(0) & 0xF));
    const u8 type = message.byte(0);
    LOG(LOG_RX, LOG_TRACE, "IGMP type=%0x\n", type);
    const MembershipReport report{pAd, wdev, member, wcid, "IGMP Group=%pM\n"};
    if (!message.has(8))
        return;
    if (type == REPORT_V3)
        apply_membership_records(report, message, 4, "IGMPv3 Type=%d, ADL=%d, numOfSource=%d\n");
    else if (type == REPORT_V1 || type == REPORT_V2 || type == LEAVE)
        report.joins(ipv4_group_to_mac(&message.left[4]), type != LEAVE);
    else
        LOG(LOG_RX, LOG_TRACE, "unknow IGMP Type=%d\n", type);
}

enum : u8 { MLD_REPORT = 131, MLD_DONE = 132, MLD_REPORT_V2 = 143 };

bool isMldPkt(const u8 *dest, std::span<const u8> packet, u8 *type, std::span<const u8> *message)
{
    enum : u8 { HOP_BY_HOP = 0, ROUTING = 43, FRAGMENT = 44, ICMPV6 = 58, DESTINATION = 60 };
    constexpr u32 header_len = 40;
    const FrameView view{packet};
    if (dest[0] != 0x33 || dest[1] != 0x33 || view.get_be16(0) != ETHER_IPV6)
        return false;
    u8 next = view.from(2).byte(6);
    FrameView at = view.from(2 + header_len);
    while (next != ICMPV6) {
        const bool options = next == HOP_BY_HOP || next == ROUTING || next == DESTINATION;
        if (!at.has(2) || (!options && next != FRAGMENT))
            return false;
        next = at.byte(0);
        at = at.from(options ? 8u * (at.byte(1) + 1) : 8u);
    }
    const u8 found = at.byte(0);
    if (found != MLD_REPORT && found != MLD_DONE && found != MLD_REPORT_V2)
        return false;
    if (type)
        *type = found;
    if (message)
        *message = at.left;
    return true;
}

void MLDSnooping(VSMP_ADAPTER *pAd, const u8 *dest, const u8 *member, std::span<const u8> packet, WDEV *wdev, u8 wcid)
{
    constexpr u32 group_end_at = 20, shortest = 24;
    u8 type;
    FrameView message;
    if (!isMldPkt(dest, packet, &type, &message.left))
        return;
    LOG(LOG_RX, LOG_TRACE, "MLD type=%0x\n", type);
    const MembershipReport report{pAd, wdev, member, wcid, "MLD Group=%pM\n"};
    if (type == MLD_REPORT_V2)
        apply_membership_records(report, message, 16, "MLDv2 Type=%d, ADL=%d, numOfSource=%d\n");
    else if (message.has(shortest))
        report.joins(ipv6_group_to_mac(&message.left[group_end_at]), type == MLD_REPORT);
}

// --- private commands -----------------------------------------------------------------------------------------------

namespace {

// Returns the interface that the command addresses. Null also if the interface is down, because its BSS and OMAC
// indices may then belong to another interface.
WDEV *wdev_of_request_if_up(VSMP_ADAPTER *pAd)
{
    const OS_HANDLE &os = *pAd->OS_Handle;
    WDEV *wdev = get_wdev_by_ioctl_idx_and_iftype(pAd, os.ioctl_if, os.ioctl_if_type);
    return wdev && HcIsRadioAcq(wdev) ? wdev : nullptr;
}

bool is_hex(char c) { return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F'); }

bool parse_ipv4_group(char *text, GroupAddr *group)
{
    constexpr u32 longest_part = 3;
    char *parts[4];
    u8 ip[4];
    if (split_text(text, ".", parts) != std::size(parts))
        return false;
    for (u32 i = 0; i < std::size(parts); i++) {
        const std::size_t len = std::strlen(parts[i]);
        for (const char c : std::span(parts[i], len))
            if (len > longest_part || !is_hex(c))
                return false;
        ip[i] = u8(os_str_tol(parts[i], nullptr, 10));
    }
    *group = ipv4_group_to_mac(ip);
    return true;
}

bool parse_colon_separated_mac(const char *text, u8 *addr)
{
    for (u32 at = 2; at < MAC_TEXT_LEN; at += 3)
        if (text[at] != ':')
            return false;
    return parse_mac(text, addr);
}

// Splits "GROUP-MEMBER-MEMBER...". Each address is cut out before it is parsed, because the parser may split its text
// further.
struct GroupMemberList {
    char *rest;

    char *next_address_token()
    {
        char *token = rest;
        while (token && *token == '-')
            token++;
        if (!token || !*token)
            return nullptr;
        rest = std::strchr(token, '-');
        if (rest)
            *rest++ = 0;
        return token;
    }
    bool group(GroupAddr *group)
    {
        char *token = next_address_token();
        if (!token)
            return false;
        return std::strlen(token) == MAC_TEXT_LEN ? parse_colon_separated_mac(token, group->byte)
                                                  : parse_ipv4_group(token, group);
    }
    // Reads the address of the group's next member. False: there are no more members, or *malformed is true.
    bool member(u8 *addr, bool *malformed)
    {
        while (const char *token = next_address_token()) {
            if (std::strlen(token) != MAC_TEXT_LEN)
                continue;
            *malformed = !parse_colon_separated_mac(token, addr);
            return !*malformed;
        }
        return false;
    }
};

void log_igmp_command_address(const char *text, const char *caller, const u8 *a)
{
    LOG(LOG_CFG, LOG_TRACE, text, caller, a[0], a[1], a[2], a[3], a[4], a[5]);
}
constexpr const char *TEXT_DONE = "%s (%2X:%2X:%2X:%2X:%2X:%2X)\n";
constexpr const char *TEXT_REFUSED = "%s (%2X:%2X:%2X:%2X:%2X:%2X) is not a acceptable address.\n";

u8 wcid_or_zero(VSMP_ADAPTER *pAd, const u8 *addr)
{
    const MAC_TABLE_ENTRY *entry = MacTableLookup(pAd, addr);
    return entry ? entry->wcid : u8(0);
}

} // namespace

bool Set_IgmpSn_Enable_Proc(VSMP_ADAPTER *pAd, char *value)
{
    WDEV *wdev = wdev_of_request_if_up(pAd);
    if (!wdev || !value)
        return false;
    const s32 asked = os_str_tol(value, nullptr, 10);
    LOG(LOG_CFG, LOG_TRACE, "%s:: wdev[%d],OMAC[%d]-%s\n", __func__, wdev->wdev_idx, wdev->OmacIdx,
        asked == 1 ? "Enable IGMP Snooping" : "Disable IGMP Snooping");
    if (pAd->chipCap.asic_feature_flags & ASIC_CAP_MCAST_TABLE &&
        CmdMcastCloneEnable(pAd, u8(asked), wdev->OmacIdx) != STATUS_OK)
        return false;
    wdev->IgmpSnoopEnable = asked != 0;
    wdev->IgmpSnoopByCommand = asked ? IGMP_SNOOP_ON : IGMP_SNOOP_OFF;
    return true;
}

bool Set_IgmpSn_AddEntry_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const WDEV *wdev = wdev_of_request_if_up(pAd);
    GroupMemberList list{value};
    GroupAddr group;
    if (!wdev || !list.group(&group))
        return false;
    if (!is_multicast(group.byte)) {
        log_igmp_command_address(TEXT_REFUSED, __func__, group.byte);
        return false;
    }
    const u8 bss = wdev->bss_info_argument.BssIndex;
    if (AsicMcastEntryInsert(pAd, group.byte, bss, ENTRY_STATIC, nullptr, wdev->if_dev, 0) != STATUS_OK)
        return false;
    log_igmp_command_address(TEXT_DONE, __func__, group.byte);

    u8 member[ADDR_LEN];
    bool malformed = false;
    while (list.member(member, &malformed)) {
        if (is_multicast(member)) {
            log_igmp_command_address(TEXT_REFUSED, __func__, member);
            return false;
        }
        if (AsicMcastEntryInsert(pAd, group.byte, bss, ENTRY_STATIC, member, wdev->if_dev, wcid_or_zero(pAd, member)) !=
            STATUS_OK)
            return false;
        log_igmp_command_address(TEXT_DONE, __func__, member);
    }
    return !malformed;
}

bool Set_IgmpSn_DelEntry_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const WDEV *wdev = wdev_of_request_if_up(pAd);
    GroupMemberList list{value};
    GroupAddr group;
    if (!wdev || !list.group(&group))
        return false;
    const u8 bss = wdev->bss_info_argument.BssIndex;
    u8 member[ADDR_LEN];
    const u8 *last = group.byte;
    bool malformed = false;
    while (list.member(member, &malformed)) {
        if (AsicMcastEntryDelete(pAd, group.byte, bss, member, wdev->if_dev, wcid_or_zero(pAd, member)) != STATUS_OK)
            return false;
        last = member;
    }
    if (malformed)
        return false;
    if (last == group.byte && AsicMcastEntryDelete(pAd, group.byte, bss, nullptr, wdev->if_dev, 0) != STATUS_OK)
        return false;
    log_igmp_command_address(TEXT_DONE, __func__, last);
    return true;
}

bool Set_IgmpSn_TabDisplay_Proc(VSMP_ADAPTER *, char *)
{
    LOG(LOG_CFG, LOG_OFF, "%s Multicase filter table is not ready.\n", "IGMPTableDisplay");
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"IgmpSnEnable", Set_IgmpSn_Enable_Proc, CMD_FOR_BSS},
    {"IgmpAdd", Set_IgmpSn_AddEntry_Proc, CMD_FOR_BSS},
    {"IgmpDel", Set_IgmpSn_DelEntry_Proc, CMD_FOR_BSS},
};
static constexpr PRIV_CMD_ENTRY kShow[] = {
    {"igmpinfo", Set_IgmpSn_TabDisplay_Proc},
};
const COMMAND_FILE igmp_cmds{.set = kSet, .show = kShow};
