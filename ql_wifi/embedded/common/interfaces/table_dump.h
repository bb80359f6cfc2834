// Prints the driver's tables to the log: DMA rings, tokens, block-ack sessions and interfaces. arg: the argument of the
// command "show".
#pragma once

#include "ql_wifi/records/adapter.h"

bool show_tpinfo_proc(VSMP_ADAPTER *, char *arg);
bool show_trinfo_proc(VSMP_ADAPTER *, char *arg);
bool Show_PSTable_Proc(VSMP_ADAPTER *, char *arg);

void show_devinfo_band(VSMP_ADAPTER *, u8 rf_cap); // prints nothing if the band is not in use

extern "C" void wifi_dump_info(); // for other kernel modules: prints tables of every card that is running. May sleep
