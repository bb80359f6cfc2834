// The receiver remembers one transmitter for each own-MAC and TID of a client link. When another one takes over, the
// receiver gets its address.
#pragma once

#include "ql_wifi/records/rx_blk.h"

struct VSMP_ADAPTER;
struct WDEV;

void RxTrackingInit(WDEV *);
void TaTidRecAndCmp(VSMP_ADAPTER *, const RX_BLK *, u16 sn, u8 tid);
