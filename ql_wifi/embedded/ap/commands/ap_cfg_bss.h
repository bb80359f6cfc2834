// Private commands for the settings of a BSS: SSID, beacons, rates, forwarding between stations, VLAN and WMM.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MBSS_ENTRY;
struct VSMP_ADAPTER;

void set_ssid_and_clear_pmks(VSMP_ADAPTER *, MBSS_ENTRY *, const char *ssid, u32 len);
// Changes the SSID of the BSS for which the command was called, and restarts its band. A band that is off uses the new
// SSID when it starts. May sleep.
bool Set_AP_SSID_Proc(VSMP_ADAPTER *, char *ssid);
