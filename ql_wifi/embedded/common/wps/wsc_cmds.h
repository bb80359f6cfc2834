// Commands for the settings of protected setup.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int Set_AP_WscConfStatus_Proc(VSMP_ADAPTER *, char *status); // "1": the BSS is not configured, "2": it is
int Set_WscSetupLock_Proc(VSMP_ADAPTER *, char *lock);       // "0": registrars may configure it

// The log lines of these commands: which interface a command is for, and what it has set.
void log_command_interface(VSMP_ADAPTER *, const char *handler);
void log_wps_setting(VSMP_ADAPTER *, const char *command, const char *what, u32 value);
