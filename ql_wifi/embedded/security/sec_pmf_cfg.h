// Settings of the BSSs for protected management frames (PMF), from private commands and the profile. The settings take
// effect when the BSS starts.
#pragma once

#include "ql_wifi/records/netdev.h"

// These functions switch a setting of the request's BSS: the BSS supports PMF (MFPC), requires PMF (MFPR), or offers
// AKMs with SHA-256. text: a number, 0 for off. False: the text is empty, or the request is not for a BSS.
bool Set_PMFMFPC_Proc(VSMP_ADAPTER *, char *text);
bool Set_PMFMFPR_Proc(VSMP_ADAPTER *, char *text);
bool Set_PMFSHA256_Proc(VSMP_ADAPTER *, char *text);

void vsmp_read_pmf_parameters_from_file(VSMP_ADAPTER *, char *value, const char *text);
