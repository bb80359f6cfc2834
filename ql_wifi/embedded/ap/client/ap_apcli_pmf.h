// What an AP-client link wants of protected management frames, and what its security lets it have.
#pragma once

#include "ql_wifi/records/netdev.h"

struct SEC_CONFIG;

// What the link asks for, by its wishes and its security as they are now. False: it can't have what it wants.
bool apply_pmf_wishes(SEC_CONFIG &);

// For the link that the command came from. FALSE for an empty text.
int Set_ApCliPMFMFPC_Proc(VSMP_ADAPTER *, char *text); // capable
int Set_ApCliPMFMFPR_Proc(VSMP_ADAPTER *, char *text); // required
int Set_ApCliPMFSHA256_Proc(VSMP_ADAPTER *, char *text);
