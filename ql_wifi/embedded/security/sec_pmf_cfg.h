// What is wanted of protected management frames. What is in force follows when the BSS starts.
#pragma once

#include "ql_wifi/records/netdev.h"

int Set_PMFMFPC_Proc(VSMP_ADAPTER *, char *text); // capable. FALSE for an empty text
int Set_PMFMFPR_Proc(VSMP_ADAPTER *, char *text); // required
int Set_PMFSHA256_Proc(VSMP_ADAPTER *, char *text);

void vsmp_read_pmf_parameters_from_file(VSMP_ADAPTER *, char *value, const char *text);
