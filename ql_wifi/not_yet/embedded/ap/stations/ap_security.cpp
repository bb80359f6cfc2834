#include "ql_wifi/embedded/ap/stations/ap_security.h"

void APStartRekeyTimer(VSMP_ADAPTER *, WDEV *) {}
void APStopRekeyTimer(VSMP_ADAPTER *, WDEV *) {}
int APKeyTableInit(VSMP_ADAPTER *, WDEV *) { return TRUE; }
void APReleaseRekeyTimer(VSMP_ADAPTER *, WDEV *) {}
