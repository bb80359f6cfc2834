// The access point's links as a client.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void ApCliIfDown(VSMP_ADAPTER *); // takes down the links that are not enabled, and waits for them
