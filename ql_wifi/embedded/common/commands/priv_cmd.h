// Runs the private commands of a request, for example "iwpriv vn0 set DtimPeriod=3". records/private_commands.h defines
// the tables of commands.
#pragma once

#include "ql_wifi/records/private_commands.h"

// VSMPAPPrivIoctlSet() runs the "set" commands in the request's buffer, VSMPAPPrivIoctlShow() the "show" commands. Both
// return 0 or an error. -T_EINVAL: a command failed or is unknown. -T_ENOMEM, -T_EFAULT: no command was run.
int VSMPAPPrivIoctlSet(VSMP_ADAPTER *, IOCTL_REQ_DATA *);
int VSMPAPPrivIoctlShow(VSMP_ADAPTER *, IOCTL_REQ_DATA *);

// run_set_commands() and run_show_commands() run the commands in `text`, and return 0 or -T_EINVAL. Factory tests also
// call run_set_commands(). The commands then apply to the interface of the last request, or to that of a
// ScopedRequestTarget.
COMMAND_FILES all_command_files();
int run_set_commands(VSMP_ADAPTER *, COMMAND_FILES, char *text);
int run_show_commands(VSMP_ADAPTER *, COMMAND_FILES, char *text);
