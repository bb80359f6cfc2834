// The radio of a band on and off, and the chip's low-power mode, in which its firmware owns it.
#pragma once

#include "ql_wifi/records/adapter.h"

// All may sleep.
int QLRadioOn(VSMP_ADAPTER *, WDEV *); // of the interface's band. 0: the firmware did it
int QLRadioOff(VSMP_ADAPTER *, WDEV *);
void QLMlmeLpEnter(VSMP_ADAPTER *, WDEV *);
int QLMlmeLpExit(VSMP_ADAPTER *); // takes the chip back and switches its radios on. Starts no BSS
// The same, and starts the BSSs. FALSE: the chip is still in low power, or a BSS did not start.
[[nodiscard]] int end_low_power_and_start_bsses(VSMP_ADAPTER *);
void QLRegainChipOwnership(VSMP_ADAPTER *); // for the close of a card in low power, when the firmware takes no commands
void handle_close_in_low_power(VSMP_ADAPTER *, NetDevice *); // one device: the others go on with full power
void QLHifPolling(VSMP_ADAPTER *, u8 band);                  // until nothing is left on its way to the host

// The main device and those of the additional BSSs.
template <void (*Do)(NetDevice *)>
void for_each_bss_device(VSMP_ADAPTER *pAd)
{
    Do(pAd->net_dev);
    for (u32 bss = 1; bss < pAd->chipCap.mbss_max_num && bss < MAX_MBSSID_NUM; bss++)
        if (NetDevice *dev = pAd->ApCfg.MBSSID[bss].wdev.if_dev)
            Do(dev);
}
