// Private commands that change the WPS settings of a BSS or client link.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Sets the WPS state of a BSS. status: "1" for unconfigured, "2" for configured.
bool Set_AP_WscConfStatus_Proc(VSMP_ADAPTER *, char *status);
// lock: "0" lets registrars configure the BSS, any other number locks it
bool Set_WscSetupLock_Proc(VSMP_ADAPTER *, char *lock);

// These functions log the interface that a WPS command is for, and the value that the command has set.
void log_command_interface(VSMP_ADAPTER *, const char *handler);
void log_wps_setting(VSMP_ADAPTER *, const char *command, const char *what, u32 value);
