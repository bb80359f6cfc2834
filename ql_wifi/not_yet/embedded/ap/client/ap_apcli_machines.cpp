#include "ql_wifi/embedded/ap/client/ap_apcli_machines.h"

void ApCliAuthStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *) {}
void ApCliAssocStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *) {}
void ApCliSyncStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *) {}
void ApCliCtrlStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *) {}
