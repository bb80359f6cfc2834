#include "ql_wifi/embedded/ap/channel/ap_zero_wait.h"

void DfsZeroWaitStart(VSMP_ADAPTER *, u8) {}
void ZeroWaitJoinBand(VSMP_ADAPTER *, WDEV *) {}
u8 MbssZeroWaitStopValidate(VSMP_ADAPTER *, u8, u8) { return 0; }
void ZeroWaitUpdateForMbss(VSMP_ADAPTER *, u8, u8, u8) {}
