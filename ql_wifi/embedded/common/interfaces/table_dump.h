// The driver's tables in the log: rings, tokens, sessions, interfaces. The arguments are those of the commands "show".
#pragma once

#include "ql_wifi/records/adapter.h"

int show_tpinfo_proc(VSMP_ADAPTER *, char *arg);
int show_trinfo_proc(VSMP_ADAPTER *, char *arg);
int Show_PSTable_Proc(VSMP_ADAPTER *, char *arg);

void show_devinfo_band(VSMP_ADAPTER *, u8 rf_cap);               // nothing for a band that does not run
void show_tx_burst_values(const u16 (&txop)[TX_BURST_PRIO_NUM]); // units of 32 us

void wifi_dump_info(); // for other modules: of each card's first interface. Sleeps
