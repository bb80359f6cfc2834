// The profile file: chosen, read and applied.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int VSMPReadParametersHook(VSMP_ADAPTER *);                     // 0, or the status that fails the open
int VSMPSetProfileParameters(VSMP_ADAPTER *, const char *text); // 0, or 1 without memory, and nothing is applied
void VSMPSetCountryCode(VSMP_ADAPTER *, const char *text);      // of two letters

// Sends the profile's settings to the chip. A profile is read before the firmware runs, so this comes later.
int enable_configured_repeater(VSMP_ADAPTER *);
