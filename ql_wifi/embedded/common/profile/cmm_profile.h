// Selects the profile of a card, which is its settings file, reads it and applies its settings.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Reads and applies the card's profile. A failure makes the start of the card fail.
Status VSMPReadParametersHook(VSMP_ADAPTER *);
// Applies the settings in the text of a profile. Fails if memory is short; no setting is applied then.
Status VSMPSetProfileParameters(VSMP_ADAPTER *, const char *text);
void VSMPSetCountryCode(VSMP_ADAPTER *, const char *text); // text: country code of two letters

// Enables the repeater in the chip if the profile has enabled it. The profile is read before the firmware runs, so the
// card's start calls this function later.
Status enable_configured_repeater(VSMP_ADAPTER *);
