// Commands that change what a BSS announces.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MBSS_ENTRY;
struct VSMP_ADAPTER;
struct WDEV;

// A restart sleeps in the middle, where none of another thread may begin: it waits for its turn, but not for ever. One
// within another is part of it.
class RestartTurn {
  public:
    explicit RestartTurn(VSMP_ADAPTER *);
    ~RestartTurn();

  private:
    u8 &whose;
    const u8 mine;
    bool outermost;
};

// All BSSs of its band take up their settings, or will by themselves soon. FALSE: the firmware did not take them all.
// May sleep.
int restart_band_of(VSMP_ADAPTER *, const WDEV *);
int restart_bss(VSMP_ADAPTER *, u32 idx);              // this one alone, and no other notices
void bring_radio_back(VSMP_ADAPTER *, const WDEV *);   // from a survey, before its stations are left. May sleep
void end_announced_move(VSMP_ADAPTER *, const WDEV *); // at once, on its new channel. May sleep
void name_bss(VSMP_ADAPTER *, MBSS_ENTRY *, const char *ssid, u32 len);
int Set_AP_SSID_Proc(VSMP_ADAPTER *, char *ssid); // of the request's BSS. May sleep
