// Applies the profile's keys that describe the device in WPS messages: manufacturer, model, device name and serial
// number. All BSSs and the first client link get the same description.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WSC_CTRL;

// value: a buffer of PROFILE_VALUE_SIZE bytes
void vsmp_read_wsc_user_parms(WSC_CTRL *, char *value, const char *text);
void vsmp_read_wsc_user_parms_from_file(VSMP_ADAPTER *, char *value, const char *text);
