// The card's LEDs, which the firmware switches. The driver sends an LED command when the access point starts or stops,
// and when the card closes.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

enum : u8 { LED_STATUS_LINK_DOWN = 0, LED_STATUS_LINK_UP = 1, LED_STATUS_EXIT = 2, LED_STATUS_HALT = 4 };

// VSMPSetLEDStatus() sends the LED command for a status (LED_STATUS_*) to the firmware, except in test mode.
// VSMPSetLED() does the same if the host interface is PCI, PCIe or an on-chip bus.
void VSMPSetLED(VSMP_ADAPTER *, u8 status);
void VSMPSetLEDStatus(VSMP_ADAPTER *, u8 status);

void VSMPSetSignalLED(VSMP_ADAPTER *, s32 rssi); // shows the signal strength in dBm; has no effect on this chip

void vsmp_read_led_setting_from_eeprom(VSMP_ADAPTER *);
void VSMPInitLEDMode(VSMP_ADAPTER *);
void VSMPExitLEDMode(VSMP_ADAPTER *);
inline void VSMPStartLEDMode(VSMP_ADAPTER *) {}
