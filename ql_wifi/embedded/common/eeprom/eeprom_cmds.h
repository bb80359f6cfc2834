// Private commands for the EEPROM image in memory: where it came from, loading it anew, and writing it back.
#pragma once

#include "ql_wifi/records/netdev.h"

int Set_EepromBufferWriteBack_Proc(VSMP_ADAPTER *, char *store); // the number of a store, E2P_*_MODE
