// The chip's receiver keeps one transmitter address for each own-MAC and TID of a client link. When another transmitter
// sends, the chip is told its address.
#pragma once

#include "ql_wifi/records/rx_blk.h"

struct VSMP_ADAPTER;
struct WDEV;

void RxTrackingInit(WDEV *);
void TaTidRecAndCmp(VSMP_ADAPTER *, const RX_BLK *, u16 sn, u8 tid);
