// The EEPROM image, the store it comes from, and the calibration that is stored beside it.
#pragma once

#include "ql_wifi/os/linux/types.h"

constexpr u32 EEPROM_SIZE = 1024;

enum : u8 { // stores
    E2P_NONE = 0,
    E2P_EFUSE_MODE = 1,
    E2P_FLASH_MODE = 2,
    E2P_EEPROM_MODE = 3, // a serial device on the board
    E2P_BIN_MODE = 4,    // a file, or any image that is in memory only
};

enum : u8 {              // where the image came from
    E2P_SRC_EFUSE = 0x1, // with another one: the chip's factory calibration was merged into it
    E2P_SRC_FLASH = 0x2,
    E2P_SRC_EEPROM = 0x4,
    E2P_SRC_BIN = 0x8,
};

enum : u8 { // where the firmware takes its part of the image from
    EFUSE_MODE_OWN = 1,
    EFUSE_MODE_BUFFER = 2, // the driver sends what it has in memory
};

enum : u16 { // words of the image that an open reads
    E2P_CHIP_ID = 0x00,
    E2P_VERSION = 0x02, // low byte the release, high byte the version
    E2P_MAC_ADDRESS = 0x04,
    E2P_ANTENNA = 0x34, // RX paths, TX paths, RF IC type: four bits each
    E2P_NIC_CONFIG = 0x36,
    E2P_COUNTRY_REGION = 0x38,
    E2P_CAL_FLAGS = 0x52,
};
enum : u16 { E2P_CAL_PRECAL = 0x4, E2P_CAL_PA_TRIM = 0x8 }; // E2P_CAL_FLAGS

// Calibration lies behind the image, in the flash as in the file of its own: one result for each channel group.
constexpr u32 CAL_DCOC_OFFSET = EEPROM_SIZE, CAL_DCOC_SIZE = 34 * 256;
constexpr u32 CAL_DPD_OFFSET = CAL_DCOC_OFFSET + CAL_DCOC_SIZE, CAL_DPD_SIZE = 47 * 216;
constexpr u32 CAL_DPD_1_SIZE = 36 * 216; // the results that the first of two buffers serves
constexpr u32 CAL_PRECAL_OFFSET = CAL_DPD_OFFSET + CAL_DPD_SIZE, CAL_PRECAL_SIZE = 0x4000;
constexpr u32 CAL_BUFFER_SIZE = 9216;
static_assert(CAL_PRECAL_OFFSET == 19880);

struct EepromState {
    u8 E2pAccessMode;            // the store as configured
    u8 e2p_cur_mode;             // the store in use. After an open from the eFuse it is E2P_BIN_MODE
    u8 e2p_source;               // E2P_SRC_*; 0: no image yet
    const char *e2p_source_name; // "EFUSE", a path, or null
    u8 e2p_load_failed; // 1: there was no memory to read the store, which may hold another image than e2p_buffer
    u8 efuse_present;
    u32 efuse_buffer_mode; // EFUSE_MODE_*
    u8 e2p_addr_width;     // bits of a word's address in the serial device: 6 or 8
    u32 flash_offset;      // of the card's part of the flash
    u8 e2p_buffer[EEPROM_SIZE];
    u16 EepromVersion; // release, then version
    u16 EepromCountryRegion;

    // Stored calibration, in flash and bin mode; a flag is set once its buffers hold what the store had.
    u8 *CalDcocBuffer, *CalDpdBuffer1, *CalDpdBuffer2;
    u8 bDCOCReloaded, bDPDReloaded;
    u8 *PreCalReStoreBuffer; // CAL_PRECAL_SIZE bytes, or null
};
