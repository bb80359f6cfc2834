// Tells the chip which device sends to a client link. For each band, the chip has a register with a transmitter address
// and a TID, and compares received frames with them. The driver doesn't use the result. It only updates the register
// when another device sends with the same TID (TaTidRecAndCmp).
#pragma once

#include "ql_wifi/records/rx_blk.h"

struct VSMP_ADAPTER;
struct WDEV;

void RxTrackingInit(WDEV *);
void TaTidRecAndCmp(VSMP_ADAPTER *, const RX_BLK *, u16 sn, u8 tid);
