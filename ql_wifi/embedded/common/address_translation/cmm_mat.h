// Address translation for those behind a client link.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int MATPktRxNeedConvert(VSMP_ADAPTER *, NetDevice *);
int MATEngineRxHandle(VSMP_ADAPTER *, NDIS_PACKET *); // in place
void MATEngineExit(VSMP_ADAPTER *);
// A translated copy to send instead, or null when the packet goes as it is. From interface index 64 on: the repeater's
// clients.
NDIS_PACKET *MATEngineTxHandle(VSMP_ADAPTER *, NDIS_PACKET *, u32 if_index);
void MATEngineInit(VSMP_ADAPTER *);
