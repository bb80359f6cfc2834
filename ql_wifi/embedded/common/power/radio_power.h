// Switches the radio of a band on and off, and controls the chip's low-power mode. In this mode the firmware owns the
// chip. Most of these functions sleep.
#pragma once

#include "ql_wifi/records/adapter.h"

// Switches on the radio of the interface's band. Fails if the firmware refuses the command.
Status QLRadioOn(VSMP_ADAPTER *, WDEV *);
Status QLRadioOff(VSMP_ADAPTER *, WDEV *);
void QLMlmeLpEnter(VSMP_ADAPTER *, WDEV *);
Status QLMlmeLpExit(VSMP_ADAPTER *); // ends low power and switches the radios on, but starts no BSS
// Ends low power, switches the radios on and starts the BSSs. False: the chip is still in low power, or a BSS did not
// start.
bool end_low_power_and_start_bsses(VSMP_ADAPTER *);
// Takes ownership of the chip when the card closes. Sends no firmware command, because firmware commands may be
// disabled since low power began.
void QLRegainChipOwnership(VSMP_ADAPTER *);
// Called when a network device closes. If the card is in low power, the function ends low power for the devices that
// stay open. If no other device is open, it only takes ownership of the chip.
void handle_close_in_low_power(VSMP_ADAPTER *, NetDevice *);
// drops received packets until the chip has no more for the host, or doesn't respond, or after ten queries
void QLHifPolling(VSMP_ADAPTER *, u8 band);

// Calls Do for the main network device and for the devices of the additional BSSs.
template <void (*Do)(NetDevice *)>
void for_each_bss_device(VSMP_ADAPTER *pAd)
{
    Do(pAd->net_dev);
    for (u32 bss = 1; bss < pAd->chipCap.mbss_max_num && bss < MAX_MBSSID_NUM; bss++)
        if (NetDevice *dev = pAd->ApCfg.MBSSID[bss].wdev.if_dev)
            Do(dev);
}
