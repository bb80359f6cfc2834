// What the access point does from time to time.
#pragma once

#include "ql_wifi/os/linux/types.h"

void Bss2040CoexistTimeOut(void *, void *context, void *, void *timer); // back to the configured width
