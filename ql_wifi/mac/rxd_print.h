// Writes descriptors of received frames to the log.
#pragma once

#include "ql_wifi/records/rxd.h"

struct VSMP_ADAPTER;

void dump_rmac_info(VSMP_ADAPTER *, const RMAC_RXD *);
void dump_rmac_info_normal(VSMP_ADAPTER *, const RMAC_RXD *);
void dump_rmac_info_for_ICVERR(VSMP_ADAPTER *, const RMAC_RXD *); // logs the fields that show why decryption failed
