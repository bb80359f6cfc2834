// Settings for protected management frames (PMF), from private commands and the profile. They take effect when the BSS
// starts.
#pragma once

#include "ql_wifi/records/netdev.h"

int Set_PMFMFPC_Proc(VSMP_ADAPTER *, char *text); // the BSS supports PMF. Returns FALSE for an empty text
int Set_PMFMFPR_Proc(VSMP_ADAPTER *, char *text); // the BSS requires PMF
int Set_PMFSHA256_Proc(VSMP_ADAPTER *, char *text);

void vsmp_read_pmf_parameters_from_file(VSMP_ADAPTER *, char *value, const char *text);
