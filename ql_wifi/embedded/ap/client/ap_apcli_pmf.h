// What an AP-client link wants of protected management frames, and what its security lets it have.
#pragma once

#include "ql_wifi/records/netdev.h"

// For the link that the command came from. FALSE for an empty text.
int Set_ApCliPMFMFPC_Proc(VSMP_ADAPTER *, char *text); // capable
int Set_ApCliPMFMFPR_Proc(VSMP_ADAPTER *, char *text); // required
int Set_ApCliPMFSHA256_Proc(VSMP_ADAPTER *, char *text);
