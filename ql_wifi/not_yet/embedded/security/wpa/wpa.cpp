/*
 * Registers no handlers in the WPA state machine.
 */
#include "ql_wifi/embedded/security/wpa/wpa.h"

void WpaStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *) {}
