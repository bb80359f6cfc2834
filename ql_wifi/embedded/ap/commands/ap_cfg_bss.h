// Commands that change what a network announces.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MBSS_ENTRY;
struct VSMP_ADAPTER;

void set_bss_ssid(VSMP_ADAPTER *, MBSS_ENTRY *, const char *ssid, u32 len);
int Set_AP_SSID_Proc(VSMP_ADAPTER *, char *ssid); // of the request's network. May sleep
