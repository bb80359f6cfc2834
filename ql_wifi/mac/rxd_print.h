// Descriptors of received frames in the log.
#pragma once

#include "ql_wifi/records/rxd.h"

struct VSMP_ADAPTER;

void dump_rmac_info(VSMP_ADAPTER *, const RMAC_RXD *);
void dump_rmac_info_normal(VSMP_ADAPTER *, const RMAC_RXD *);
void dump_rmac_info_for_ICVERR(VSMP_ADAPTER *, const RMAC_RXD *); // what tells why it was not deciphered
