#include "ql_wifi/test_mode/loopback.h"

#include "ql_wifi/records/adapter.h"

int LoopBack_Start(VSMP_ADAPTER *, const LOOPBACK_SETTING &) { return 0; }
int LoopBack_Stop(VSMP_ADAPTER *) { return 0; }
void LoopBack_Status(VSMP_ADAPTER *, LOOPBACK_RESULT *) {}
u32 LoopBack_RawData(VSMP_ADAPTER *, u32, bool, u8 *) { return 0; }
int LoopBack_ExpectTx(VSMP_ADAPTER *, u32, const u8 *) { return 0; }
int LoopBack_ExpectRx(VSMP_ADAPTER *, u32, const u8 *) { return 0; }
void LoopBack_Exit(VSMP_ADAPTER *) {}
bool firmware_runs(const VSMP_ADAPTER *) { return true; }
