#include "ql_wifi/embedded/common/beacon/bcn.h"

void bcn_buf_deinit(VSMP_ADAPTER *, BCN_BUF *) {}

void UpdateBeaconHandler(VSMP_ADAPTER *, WDEV *, u32) {}
void MakeBeacon(VSMP_ADAPTER *, WDEV *, u8) {}
void BcnCheck(VSMP_ADAPTER *, u8) {}
