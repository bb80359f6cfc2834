// Private commands for the access control list of a BSS. A change disconnects the stations that the list no longer
// admits.
#include "ql_wifi/embedded/ap/stations/ap_acl.h"
#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/profile/profile_text.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

#include <algorithm>
#include <cstring>

static constexpr const char *pACL_PolicyMessage[] = {
    "the Access Control feature is disabled",
    "only the following entries are allowed to join this BSS",
    "all the following entries are rejected to join this BSS",
};

static std::span<const ACL_ENTRY> acl_entries_of(const ACCESS_CONTROL_LIST &list)
{
    return {list.Entry, std::min(list.Num, MAX_NUM_OF_ACL_LIST)};
}

static void print_acl_entries(const ACCESS_CONTROL_LIST &list)
{
    u32 number = 0;
    for (const ACL_ENTRY &entry : acl_entries_of(list)) {
        const u8 *a = entry.Addr;
        log_args<log_line>(LOG_ANY, LOG_OFF, "Entry #%02d: %02X %02X %02X %02X %02X %02X \n", ++number, a[0], a[1],
                           a[2], a[3], a[4], a[5]);
    }
}

static void log_acl_change(const char *handler, const ACCESS_CONTROL_LIST &list)
{
    LOG(LOG_CFG, LOG_TRACE, "Set::%s(Policy=%ld, Entry#=%ld)\n", handler, list.Policy, list.Num);
}

static void log_acl_entries(const char *handler, const ACCESS_CONTROL_LIST &list)
{
    log_acl_change(handler, list);
    LOG(LOG_CFG, LOG_TRACE, "=============== Entry ===============\n");
    print_acl_entries(list);
}

static void store_and_enforce_acl(VSMP_ADAPTER *pAd, MBSS_ENTRY *bss, const ACCESS_CONTROL_LIST &list)
{
    bss->AccessControlList = list;
    ApUpdateAccessControlList(pAd, bss->wdev.func_idx);
}

// Calls "take" for each address of a list such as "aa:bb:cc:dd:ee:ff;...", until "take" returns false. An invalid
// address is logged and left out. False: the text contains no valid address.
template <class Take>
static bool for_each_address_in_text(char *text, Take take)
{
    bool found = false;
    for (char *item = text, *next; item; item = next) {
        next = std::strchr(item, ';');
        if (next)
            *next++ = 0;
        trim_end(item);
        item = skip_blanks(item);
        u8 addr[ADDR_LEN];
        if (!*item)
            LOG(LOG_CFG, LOG_WARN, "An unnecessary delimiter entered!\n");
        else if (std::strlen(item) != MAC_TEXT_LEN)
            LOG(LOG_CFG, LOG_ERROR, "illegal MAC address length!\n");
        else if (!parse_colon_mac(item, addr))
            LOG(LOG_CFG, LOG_ERROR, "illegal MAC address format or octet!\n");
        else if (found = true; !take(addr))
            break;
    }
    return found;
}

static bool Set_AccessPolicy_Proc(VSMP_ADAPTER *pAd, char *value)
{
    MBSS_ENTRY *bss = bss_of_request(pAd);
    const u32 policy = u32(os_str_tol(value, nullptr, 10));
    if (!bss || policy >= std::size(pACL_PolicyMessage)) {
        LOG(LOG_CFG, LOG_ERROR, "Set_AccessPolicy_Proc::Invalid argument (=%s)\n", value);
        return false;
    }
    bss->AccessControlList.Policy = policy;
    ApUpdateAccessControlList(pAd, bss->wdev.func_idx);
    LOG(LOG_CFG, LOG_TRACE, "IF(vn%d) Set_AccessPolicy_Proc::(AccessPolicy=%ld)\n", bss->wdev.func_idx, policy);
    return true;
}

static bool Set_ACLAddEntry_Proc(VSMP_ADAPTER *pAd, char *text)
{
    static constexpr char full[] = "The AccessControlList is full, and no more entry can join the list!\n";
    MBSS_ENTRY *bss = bss_of_request(pAd);
    if (!bss)
        return false;
    ACCESS_CONTROL_LIST list = bss->AccessControlList;
    if (list.Num >= MAX_NUM_OF_ACL_LIST) {
        LOG(LOG_CFG, LOG_WARN, full);
        return false;
    }
    const bool any = for_each_address_in_text(text, [&list](const u8 *a) {
        if (is_on_access_list(list, a)) {
            LOG(LOG_CFG, LOG_WARN, "You have added an entry before :\n");
            LOG(LOG_CFG, LOG_WARN, "The duplicate entry is %pM\n", a);
        } else {
            os_move_mem(list.Entry[list.Num++].Addr, a, ADDR_LEN);
        }
        if (list.Num < MAX_NUM_OF_ACL_LIST)
            return true;
        LOG(LOG_CFG, LOG_WARN, full);
        LOG(LOG_CFG, LOG_WARN, "The last entry of ACL is %pM\n", a);
        return false;
    });
    if (!any)
        return false;
    store_and_enforce_acl(pAd, bss, list);
    log_acl_entries(__func__, list);
    return true;
}

static bool Set_ACLDelEntry_Proc(VSMP_ADAPTER *pAd, char *text)
{
    MBSS_ENTRY *bss = bss_of_request(pAd);
    if (!bss)
        return false;
    ACCESS_CONTROL_LIST list = bss->AccessControlList;
    const bool any = for_each_address_in_text(text, [&list](const u8 *a) {
        bool found = false;
        for (u32 i = 0; i < acl_entries_of(list).size(); i++) {
            if (!os_equal_mem(list.Entry[i].Addr, a, ADDR_LEN))
                continue;
            os_zero_mem(list.Entry[i].Addr, ADDR_LEN);
            found = true;
            LOG(LOG_CFG, LOG_TRACE, "The entry %pM founded will be deleted!\n", a);
        }
        if (!found)
            LOG(LOG_CFG, LOG_TRACE, "The entry %pM is not in the list!\n", a);
        return true;
    });
    if (!any)
        return false;

    const std::span<const ACL_ENTRY> old = acl_entries_of(list);
    list.Num = 0;
    for (const ACL_ENTRY &entry : old)
        if (!is_zero_addr(entry.Addr))
            list.Entry[list.Num++] = entry;
    os_zero_mem(list.Entry + list.Num, (MAX_NUM_OF_ACL_LIST - list.Num) * sizeof *list.Entry);
    store_and_enforce_acl(pAd, bss, list);
    log_acl_entries(__func__, list);
    return true;
}

// Parses the argument of "ACLShowAll" and "ACLClearAll": 1 runs the command, 0 does nothing. False: any other number.
static bool parse_boolean(const char *value, u8 *on)
{
    *on = u8(os_str_tol(value, nullptr, 10));
    return *on <= 1;
}

static bool Set_ACLShowAll_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const MBSS_ENTRY *bss = bss_of_request(pAd);
    u8 on;
    if (!bss || !parse_boolean(value, &on))
        return false;
    const ACCESS_CONTROL_LIST &list = bss->AccessControlList;
    if (!on) {
        LOG(LOG_CFG, LOG_WARN, "Your input is 0!\n");
        LOG(LOG_CFG, LOG_WARN, "The Access Control List will not be dumped!\n");
    } else if (list.Num == 0) {
        LOG(LOG_CFG, LOG_WARN, "The Access Control List is empty!\n");
    } else {
        const char *meaning = list.Policy < std::size(pACL_PolicyMessage) ? pACL_PolicyMessage[list.Policy] : "";
        log_args<log_line>(LOG_ANY, LOG_OFF, "=============== Access Control Policy ===============\n");
        log_args<log_line>(LOG_ANY, LOG_OFF, "Policy is %ld : %s\n", list.Policy, meaning);
        log_args<log_line>(LOG_ANY, LOG_OFF, "===============  Access Control List  ===============\n");
        print_acl_entries(list);
    }
    return true;
}

static bool Set_ACLClearAll_Proc(VSMP_ADAPTER *pAd, char *value)
{
    MBSS_ENTRY *bss = bss_of_request(pAd);
    u8 on;
    if (!bss || !parse_boolean(value, &on))
        return false;
    if (!on) {
        LOG(LOG_CFG, LOG_WARN, "Your input is 0!\n");
        LOG(LOG_CFG, LOG_WARN, "The Access Control List will be kept unchanged!\n");
        return true;
    }
    if (bss->AccessControlList.Num == 0) {
        LOG(LOG_CFG, LOG_WARN, "The Access Control List is empty!\n");
        LOG(LOG_CFG, LOG_WARN, "No need to clear the Access Control List!\n");
        return true;
    }
    ACCESS_CONTROL_LIST empty;
    os_zero_mem(&empty, sizeof empty);
    empty.Policy = bss->AccessControlList.Policy;
    store_and_enforce_acl(pAd, bss, empty);
    log_acl_change(__func__, empty);
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"AccessPolicy", Set_AccessPolicy_Proc, CMD_FOR_BSS}, {"ACLAddEntry", Set_ACLAddEntry_Proc, CMD_FOR_BSS},
    {"ACLDelEntry", Set_ACLDelEntry_Proc, CMD_FOR_BSS},   {"ACLShowAll", Set_ACLShowAll_Proc, CMD_FOR_BSS},
    {"ACLClearAll", Set_ACLClearAll_Proc, CMD_FOR_BSS},
};
const COMMAND_FILE ap_cfg_acl_cmds{.set = kSet};
