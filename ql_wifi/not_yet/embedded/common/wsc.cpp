/*
 * Thread init returns STATUS_OK without creating a thread; link-down answers TRUE.
 */
#include "ql_wifi/embedded/common/wsc.h"

int WscThreadInit(VSMP_ADAPTER *) { return STATUS_OK; }
void WscThreadExit(VSMP_ADAPTER *) {}
int WscApCliLinkDownById(VSMP_ADAPTER *, u8) { return TRUE; }
