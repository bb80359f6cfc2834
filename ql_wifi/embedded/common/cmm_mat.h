// Address translation for those behind a client link.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int MATPktRxNeedConvert(VSMP_ADAPTER *, NetDevice *);
int MATEngineRxHandle(VSMP_ADAPTER *, NDIS_PACKET *); // in place
void MATEngineExit(VSMP_ADAPTER *);
