// Keys of the profile: security of the BSSs and of the AP-client links. "value" has room for PROFILE_VALUE_SIZE bytes.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct SEC_CONFIG;

void ReadSecurityParameterFromFile(VSMP_ADAPTER *, char *value, const char *text); // calls the three below
void ReadWPAParameterFromFile(VSMP_ADAPTER *, char *value, const char *text);
void ReadRadiusParameterFromFile(VSMP_ADAPTER *, char *value, const char *text);
void ReadApcliSecParameterFromFile(VSMP_ADAPTER *, char *value, const char *text);

int SetWdevOwnIPAddr(SEC_CONFIG *, const char *text); // always TRUE; what is no address changes nothing
