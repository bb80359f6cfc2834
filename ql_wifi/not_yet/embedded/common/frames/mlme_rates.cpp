/*
 * Both rate updates leave the current transmit rates as they were.
 */
#include "ql_wifi/embedded/common/frames/mlme_rates.h"

void MlmeUpdateTxRatesWdev(VSMP_ADAPTER *, u8, WDEV *) {}
void MlmeUpdateHtTxRates(VSMP_ADAPTER *, u8) {}
