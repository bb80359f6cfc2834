// For client links, the chip compares the transmitter address and the TID of received frames with a register of the
// band. When another transmitter than before sends with the same TID, the driver writes the new transmitter's address
// to this register.
#pragma once

#include "ql_wifi/records/rx_blk.h"

struct VSMP_ADAPTER;
struct WDEV;

void RxTrackingInit(WDEV *);
void TaTidRecAndCmp(VSMP_ADAPTER *, const RX_BLK *, u16 sn, u8 tid);
