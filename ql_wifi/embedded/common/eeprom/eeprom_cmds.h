// Private commands for the EEPROM image in memory, for example to show its source, to load it again, or to write it
// back to a store.
#pragma once

#include "ql_wifi/records/netdev.h"

bool Set_EepromBufferWriteBack_Proc(VSMP_ADAPTER *, char *store); // store: number of an E2P_*_MODE, as text
