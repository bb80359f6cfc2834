// The EEPROM image in memory, the store that it is loaded from, and the stored calibration of the radio.
#pragma once

#include "ql_wifi/os/linux/types.h"

constexpr u32 EEPROM_SIZE = 1024;

enum : u8 { // where the EEPROM image is stored; values of E2pAccessMode and e2p_cur_mode
    E2P_NONE = 0,
    E2P_EFUSE_MODE = 1,
    E2P_FLASH_MODE = 2,
    E2P_EEPROM_MODE = 3, // a serial EEPROM on the board
    E2P_BIN_MODE = 4,    // an image file, or an image that exists only in memory
};

enum : u8 { // bits of e2p_source: where the image in memory came from
    // Alone: the whole image is from the eFuse. With another bit: only the factory calibration is from the eFuse.
    E2P_SRC_EFUSE = 0x1,
    E2P_SRC_FLASH = 0x2,
    E2P_SRC_EEPROM = 0x4,
    E2P_SRC_BIN = 0x8,
};

// Where the firmware gets the part of the EEPROM image that it needs.
enum : u8 {
    EFUSE_MODE_OWN = 1,    // the firmware reads the eFuse itself
    EFUSE_MODE_BUFFER = 2, // the driver sends a copy from e2p_buffer, see ql5290_fill_efuse_buffer()
};

enum : u16 { // byte offsets of words in the EEPROM image
    E2P_CHIP_ID = 0x00,
    E2P_VERSION = 0x02, // low byte: release, high byte: version
    E2P_MAC_ADDRESS = 0x04,
    // Bits 0 to 3: number of RX paths. Bits 4 to 7: number of TX paths. Bits 8 to 11: RF IC type. Bits 12 and 13: board
    // type.
    E2P_ANTENNA = 0x34,
    E2P_NIC_CONFIG = 0x36,
    E2P_COUNTRY_REGION = 0x38,
    E2P_CAL_FLAGS = 0x52,
};
enum : u16 { E2P_CAL_PRECAL = 0x4, E2P_CAL_PA_TRIM = 0x8 }; // bits of the word E2P_CAL_FLAGS

// Offsets and sizes of the stored calibration. The offsets count from the beginning of a card's data in the flash or in
// the calibration file. The first EEPROM_SIZE bytes belong to the image. Then follow 34 DCOC results and 47 DPD
// results, one for each calibrated frequency, and the pre-calibration data.
constexpr u32 CAL_DCOC_OFFSET = EEPROM_SIZE, CAL_DCOC_SIZE = 34 * 256;
constexpr u32 CAL_DPD_OFFSET = CAL_DCOC_OFFSET + CAL_DCOC_SIZE, CAL_DPD_SIZE = 47 * 216;
constexpr u32 CAL_DPD_1_SIZE = 36 * 216; // CalDpdBuffer1 contains the first 36 DPD results, CalDpdBuffer2 the other 11
constexpr u32 CAL_PRECAL_OFFSET = CAL_DPD_OFFSET + CAL_DPD_SIZE, CAL_PRECAL_SIZE = 0x4000;
constexpr u32 CAL_BUFFER_SIZE = 9216;
static_assert(CAL_PRECAL_OFFSET == 19880);

struct EepromState {
    u8 E2pAccessMode;            // configured store: E2P_*_MODE from the profile, or the default store
    u8 e2p_cur_mode;             // E2P_*_MODE in use. If the image was loaded from the eFuse, this is E2P_BIN_MODE
    u8 e2p_source;               // E2P_SRC_*; 0: no image was loaded yet
    const char *e2p_source_name; // "EFUSE", "Default bin", the path of an image file, or null
    // 1: the store could not be read, because memory was short. e2p_buffer may differ from the store
    u8 e2p_load_failed;
    u8 efuse_present;
    u32 efuse_buffer_mode; // EFUSE_MODE_*
    u8 e2p_addr_width;     // number of address bits for a word of the serial EEPROM: 6 or 8
    u32 flash_offset;      // offset in the flash at which this card's data begin
    u8 e2p_buffer[EEPROM_SIZE];
    u16 EepromVersion; // high byte: release, low byte: version. Nothing reads this field
    u16 EepromCountryRegion;

    // Calibration results (DCOC and DPD), loaded from the flash or the calibration file. A factory calibration replaces
    // the results in the buffers and in the file. The driver never writes the flash: the test-mode daemon does.
    u8 *CalDcocBuffer, *CalDpdBuffer1, *CalDpdBuffer2;
    u8 bDCOCReloaded, bDPDReloaded; // 1: the buffers contain all DCOC results, or all DPD results
    u8 *PreCalReStoreBuffer;        // pre-calibration data, CAL_PRECAL_SIZE bytes; or null
};
