/*
 * The table holds just its end marker, so it offers no requests.
 */
#include "ql_wifi/hw_ctrl/hw_ctrl.h"

HWCTRL_TABLE_ROW wifi_sys_requests[] = {{HWCMD_ID_END}};
