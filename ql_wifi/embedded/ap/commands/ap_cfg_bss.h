// Commands that change what a network announces.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MBSS_ENTRY;
struct VSMP_ADAPTER;

void set_ssid_and_clear_pmks(VSMP_ADAPTER *, MBSS_ENTRY *, const char *ssid, u32 len);
int Set_AP_SSID_Proc(VSMP_ADAPTER *, char *ssid); // of the request's network. May sleep
