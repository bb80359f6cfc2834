// Restarts one BSS, or all BSSs of a band, so that new settings take effect. All functions here may sleep.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

// Held while a thread starts, stops or restarts interfaces, or switches a channel. The constructor waits while another
// thread holds the lock, but continues anyway after 10 s. The command queue waits only 3 s, since it also handles
// radar. A thread that already holds the lock does not wait.
class RestartLock {
  public:
    explicit RestartLock(VSMP_ADAPTER *);
    ~RestartLock();

  private:
    u8 &whose;
    const u8 mine;
    bool outermost;
};

// Restarts all BSSs of the interface's band. Does nothing while the band is off or switches its channel: the next start
// then applies all settings. Returns false if the firmware refused one of the BSSs.
bool restart_band_of(VSMP_ADAPTER *, const WDEV *);
// Restarts only this BSS. Does nothing while its band is off or switches its channel. Returns false if the firmware
// refused the BSS.
bool restart_bss(VSMP_ADAPTER *, u32 idx);
// Ends a scan of the interface's band, and returns the radio to the operating channel.
void end_scan_and_tune_back(VSMP_ADAPTER *, const WDEV *);
// Ends the announcement of a channel switch on the interface's band, if there is one, and switches at once.
void finish_announced_channel_switch(VSMP_ADAPTER *, const WDEV *);
