// Restarts of a network, or of all networks of a band: they take up their settings anew. Everything here may sleep.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

// Held while a restart goes on. One that another thread begins meanwhile waits, 10 s at most, and 3 s in the thread of
// the command queue: radar is handled there. A restart within a restart is part of it.
class RestartLock {
  public:
    explicit RestartLock(VSMP_ADAPTER *);
    ~RestartLock();

  private:
    u8 &whose;
    const u8 mine;
    bool outermost;
};

// All networks of the interface's band. Does nothing while the band is off or moves: its next start takes everything
// up. FALSE: the firmware has refused one of them.
int restart_band_of(VSMP_ADAPTER *, const WDEV *);
int restart_bss(VSMP_ADAPTER *, u32 idx);                           // this network alone
void end_scan_and_tune_back(VSMP_ADAPTER *, const WDEV *);          // from a survey
void finish_announced_channel_switch(VSMP_ADAPTER *, const WDEV *); // at once: the band goes to its new channel
