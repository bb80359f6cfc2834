/*
 * LED settings are neither read nor applied.
 */
#include "ql_wifi/hw_ctrl/led.h"

void vsmp_read_led_setting_from_eeprom(VSMP_ADAPTER *) {}
void VSMPInitLEDMode(VSMP_ADAPTER *) {}
void VSMPExitLEDMode(VSMP_ADAPTER *) {}
