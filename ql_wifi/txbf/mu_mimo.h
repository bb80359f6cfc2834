// Several stations served at once: the firmware's work, which the host switches.
#pragma once

struct VSMP_ADAPTER;

int SetMuEnableProc(VSMP_ADAPTER *, char *value); // "0" or "1". TRUE: it is on its way
