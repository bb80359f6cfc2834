// Steps of the bring-up that are the same for every chip and every EEPROM storage. They set up or call the operations
// of the card's chip (chipOps).
#pragma once

#include "ql_wifi/records/adapter.h"

// Fills in the chip's operations and capabilities. Fails if the card doesn't respond.
Status VsmpChipOpsHook(VSMP_ADAPTER *);
void WfSysPreInit(VSMP_ADAPTER *);

// These functions read from the EEPROM image, wherever it is stored. While no storage is selected, they leave the
// output unchanged. The second function returns true if all bytes are blank: 0x00 or 0xFF.
void vs54xx_eeprom_read16(VSMP_ADAPTER *, u16 offset, u16 *value);
bool vs54xx_eeprom_read_with_range(VSMP_ADAPTER *, u16 start, u16 length, u8 *data);

inline bool WaitForAsicReady(VSMP_ADAPTER *) { return true; }

// These two functions only write a log line, because this chip's firmware controls the transmit power.
void VSMPReadTxPwrPerRate(VSMP_ADAPTER *);
void tx_pwr_comp_init(VSMP_ADAPTER *);
