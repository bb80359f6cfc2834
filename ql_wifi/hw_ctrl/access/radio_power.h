// The radio of a band on and off, and the chip's low-power mode, in which its firmware owns it.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

// All may sleep.
int QLRadioOn(VSMP_ADAPTER *, WDEV *); // of the interface's band. 0: the firmware did it
int QLRadioOff(VSMP_ADAPTER *, WDEV *);
void QLMlmeLpEnter(VSMP_ADAPTER *, WDEV *);
int QLMlmeLpExit(VSMP_ADAPTER *);    // the same. Without the BSSs that ran before
int end_low_power(VSMP_ADAPTER *);   // with them. FALSE: it is still there, or they are not all back
void QLTakeChipBack(VSMP_ADAPTER *); // for the card's close in low power: the firmware hears nothing there
void close_in_low_power(VSMP_ADAPTER *, NetDevice *); // one device: the others go on with full power
void QLHifPolling(VSMP_ADAPTER *, u8 band);           // until nothing is left on its way to the host
