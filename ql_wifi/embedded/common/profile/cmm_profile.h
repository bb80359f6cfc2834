// Selects the profile of a card, which is its settings file, reads it and applies its settings.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// reads and applies the card's profile; returns 0, or an error that makes the start of the card fail
Status VSMPReadParametersHook(VSMP_ADAPTER *);
// Applies the settings in the text of a profile. Returns 0, or 1 if memory is short and nothing was applied.
Status VSMPSetProfileParameters(VSMP_ADAPTER *, const char *text);
void VSMPSetCountryCode(VSMP_ADAPTER *, const char *text); // text: country code of two letters

// Enables the repeater in the chip if the profile has enabled it. The profile is read before the firmware runs, so the
// card's start calls this function later.
Status enable_configured_repeater(VSMP_ADAPTER *);
