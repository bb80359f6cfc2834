// The card's LEDs. The firmware switches them; the driver tells it what the link does.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

enum : u8 { LED_STATUS_LINK_DOWN = 0, LED_STATUS_LINK_UP = 1, LED_STATUS_EXIT = 2, LED_STATUS_HALT = 4 };

int VSMPSetLED(VSMP_ADAPTER *, u8 status); // on the host interfaces that have one; 1
void VSMPSetLEDStatus(VSMP_ADAPTER *, u8 status);
void VSMPSetSignalLED(VSMP_ADAPTER *, s32 rssi); // dBm

void vsmp_read_led_setting_from_eeprom(VSMP_ADAPTER *);
void VSMPInitLEDMode(VSMP_ADAPTER *);
void VSMPExitLEDMode(VSMP_ADAPTER *);
inline void VSMPStartLEDMode(VSMP_ADAPTER *) {}
