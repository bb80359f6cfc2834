// The card's LEDs.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void vsmp_read_led_setting_from_eeprom(VSMP_ADAPTER *);
void VSMPInitLEDMode(VSMP_ADAPTER *);
void VSMPExitLEDMode(VSMP_ADAPTER *);
