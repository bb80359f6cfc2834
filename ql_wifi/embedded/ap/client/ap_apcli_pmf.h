// Protected management frames (PMF) on a client link: what its owner wants, and what its security allows.
#pragma once

#include "ql_wifi/records/netdev.h"

struct SEC_CONFIG;

// Sets what the link will request, from its owner's wishes and its present security. False: PMF is wanted, but works
// only with WPA2 and AES.
bool apply_pmf_settings(SEC_CONFIG &);

// For the link that the command came from. FALSE for an empty text.
int Set_ApCliPMFMFPC_Proc(VSMP_ADAPTER *, char *text); // capable
int Set_ApCliPMFMFPR_Proc(VSMP_ADAPTER *, char *text); // required
int Set_ApCliPMFSHA256_Proc(VSMP_ADAPTER *, char *text);
