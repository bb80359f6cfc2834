// Commands that change what a BSS announces.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

void restart_band_of(VSMP_ADAPTER *, const WDEV *); // all of its BSSs take up their settings. May sleep
int Set_AP_SSID_Proc(VSMP_ADAPTER *, char *ssid);   // of the request's BSS. May sleep
