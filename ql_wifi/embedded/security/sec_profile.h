// Reads the security settings of the BSSs and the client links from the profile. text: the profile; value: a buffer of
// PROFILE_VALUE_SIZE bytes.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct SEC_CONFIG;

// Reads the security settings of the BSSs and the client links, and calls the three functions below for this. The PMF
// settings of the links are not read here, but with the other link settings.
void ReadSecurityParameterFromFile(VSMP_ADAPTER *, char *value, const char *text);
void ReadWPAParameterFromFile(VSMP_ADAPTER *, char *value, const char *text);
void ReadRadiusParameterFromFile(VSMP_ADAPTER *, char *value, const char *text);
void ReadApcliSecParameterFromFile(VSMP_ADAPTER *, char *value, const char *text);

void SetWdevOwnIPAddr(SEC_CONFIG *, const char *text); // a text that is no IP address changes nothing
