#include "ql_wifi/os/linux/log.h"

u32 DebugLevel = LOG_ERROR;
