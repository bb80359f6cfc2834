/*
 * Registers no action handlers and sends no coexistence or SMPS frames.
 */
#include "ql_wifi/embedded/common/frames/action.h"

void ActionStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *) {}
void SendBSS2040CoexistMgmtAction(VSMP_ADAPTER *, u8, u8, u8) {}
void SendSMPSAction(VSMP_ADAPTER *, u8, u8) {}
