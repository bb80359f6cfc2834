// Access control list of a BSS: which stations may associate, by MAC address.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct ACCESS_CONTROL_LIST;
struct VSMP_ADAPTER;

// Values of ACCESS_CONTROL_LIST.Policy: which stations may join.
enum : u32 { ACL_POLICY_OFF = 0, ACL_POLICY_ONLY_LISTED = 1, ACL_POLICY_ALL_BUT_LISTED = 2 };

bool is_on_access_list(const ACCESS_CONTROL_LIST &, const u8 *addr);       // the list's policy is not considered
bool ApCheckAccessControlList(VSMP_ADAPTER *, const u8 *addr, u8 bss_idx); // True: the station may join the BSS
void ApUpdateAccessControlList(VSMP_ADAPTER *, u8 bss_idx); // disconnects the stations that the list no longer admits
