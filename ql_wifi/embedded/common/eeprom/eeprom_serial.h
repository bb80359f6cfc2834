// The EEPROM image in a serial device on the board, clocked bit by bit through a register.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void detect_eeprom_address_width(VSMP_ADAPTER *); // of its word addresses

// The store's operations. The device holds the front of the image; the rest is that of a new card, in memory.
int vsmp_ee_prom_init(VSMP_ADAPTER *);
int vsmp_ee_prom_read16(VSMP_ADAPTER *, u16 offset, u16 *value); // 1
int vsmp_ee_prom_write16(VSMP_ADAPTER *, u16 offset, u16 value); // 0, or 1 when the device doesn't hold it then

int vsmp_ee_write_to_prom(VSMP_ADAPTER *); // the front of the image in memory. TRUE: the device holds it
