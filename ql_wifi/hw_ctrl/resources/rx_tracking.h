// The receiver keeps one transmitter for each own-MAC and TID of a client interface. When another one takes over, it
// is told the new address.
#pragma once

#include "ql_wifi/records/rx_blk.h"

struct VSMP_ADAPTER;
struct WDEV;

void RxTrackingInit(WDEV *);
void TaTidRecAndCmp(VSMP_ADAPTER *, const RX_BLK *, u16 sn, u8 tid);
