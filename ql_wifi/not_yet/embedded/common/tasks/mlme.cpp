#include "ql_wifi/embedded/common/tasks/mlme.h"

void VSMPSuspendMsduTransmission(VSMP_ADAPTER *, WDEV *) {}
void VSMPResumeMsduTransmission(VSMP_ADAPTER *, WDEV *) {}
