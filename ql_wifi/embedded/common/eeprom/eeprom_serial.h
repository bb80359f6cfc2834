// EEPROM store: a serial EEPROM on the board. The driver sends and receives each bit through a register.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void detect_eeprom_address_width(VSMP_ADAPTER *); // sets e2p_addr_width to 6 or 8 bits

// chipOps contains these functions if the image is in a serial EEPROM (E2P_EEPROM_MODE). The EEPROM contains only the
// first 128 or 512 bytes of the image. The rest comes from the chip's default image, and is only in memory.
void vsmp_ee_prom_init(VSMP_ADAPTER *);
void vsmp_ee_prom_read16(VSMP_ADAPTER *, u16 offset, u16 *value);
// Fails if the offset is outside the device, or if reading back shows another value.
Status vsmp_ee_prom_write16(VSMP_ADAPTER *, u16 offset, u16 value);

// Writes the image in memory to the device, as far as it fits. True: the device contains these bytes.
bool vsmp_ee_write_to_prom(VSMP_ADAPTER *);
