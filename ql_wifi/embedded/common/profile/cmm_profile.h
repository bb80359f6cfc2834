// The profile file: chosen, read and applied.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int VSMPReadParametersHook(VSMP_ADAPTER *);                     // 0, or the status that fails the open
int VSMPSetProfileParameters(VSMP_ADAPTER *, const char *text); // 0, or 1 without memory, and nothing is applied
void VSMPSetCountryCode(VSMP_ADAPTER *, const char *text);      // of two letters

// What a profile asks of the chip can't be told while no firmware runs: once it does, this tells it.
int VSMPApplyProfileToChip(VSMP_ADAPTER *);
