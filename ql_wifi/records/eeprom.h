// The EEPROM image and the store it comes from.
#pragma once

#include "ql_wifi/os/linux/types.h"

constexpr u32 EEPROM_SIZE = 1024;

enum : u8 { E2P_EFUSE_MODE = 1, E2P_FLASH_MODE = 2, E2P_EEPROM_MODE = 3, E2P_BIN_MODE = 4 };

struct EepromState {
    u8 E2pAccessMode; // as configured
    u8 e2p_cur_mode;  // in use
    u8 efuse_present;
    u8 e2p_buffer[EEPROM_SIZE];
    u8 e2p_loaded;

    // Stored calibration, in flash and bin mode; a flag is set once its buffers hold what the store had.
    u8 *CalDcocBuffer, *CalDpdBuffer1, *CalDpdBuffer2;
    u8 bDCOCReloaded, bDPDReloaded;
};
