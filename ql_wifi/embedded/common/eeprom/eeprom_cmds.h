// Private commands for the EEPROM image in memory: they show its source, load it again, or write it back to a store.
#pragma once

#include "ql_wifi/records/netdev.h"

int Set_EepromBufferWriteBack_Proc(VSMP_ADAPTER *, char *store); // store: number of an E2P_*_MODE, as text
