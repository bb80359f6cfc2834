// Calls of the bring-up that work with any chip and any store of the EEPROM image.
#pragma once

#include "ql_wifi/records/adapter.h"

int VsmpChipOpsHook(VSMP_ADAPTER *); // fills the chip's tables: 0, or -1 when the card does not answer
void WfSysPreInit(VSMP_ADAPTER *);

// The result of the store's own operation, or 0 with the output untouched while no store is chosen.
int vs54xx_eeprom_read16(VSMP_ADAPTER *, u16 offset, u16 *value);
int vs54xx_eeprom_read_with_range(VSMP_ADAPTER *, u16 start, u16 length, u8 *data);

inline int WaitForAsicReady(VSMP_ADAPTER *) { return 1; }

// The firmware does transmit power on this chip.
void VSMPReadTxPwrPerRate(VSMP_ADAPTER *);
int tx_pwr_comp_init(VSMP_ADAPTER *);
