// Functions that several EEPROM stores share: access to the image in memory, replacement of a missing image, and
// loading of stored calibration.
#pragma once

#include "ql_wifi/records/eeprom.h"

struct VSMP_ADAPTER;

// True: the range is inside the image. Offsets may come from user space, so each access is checked.
constexpr bool is_inside_e2p_image(u32 offset, u32 length) { return offset + length <= EEPROM_SIZE; }
// Returns true if the word is blank: 0x0000 or 0xFFFF. Words outside the image read as 0xFFFF.
bool get_e2p_image_word(const EepromState *, u16 offset, u16 *value);
Status set_e2p_image_word(EepromState *, u16 offset, u16 value); // fails if the word is outside the image

// True: nothing was read (len is below 1), or all bytes are 0, as a power cut may leave them in a file.
bool is_e2p_image_empty(const u8 *image, s32 len);
void set_e2p_source(EepromState *, u8 source, const char *name);
// Copies the chip's default image to e2p_buffer; false: the chip has none.
bool load_default_eeprom_image(VSMP_ADAPTER *);

// Returns a random value for byte `at` of the MAC address `addr`, because other cards may have the same address. If
// bytes 1 to 4 are the same in the card's previous address, returns the byte of that address instead, so that stations
// still know the access point.
u8 previous_or_random_mac_byte(VSMP_ADAPTER *, const u8 *addr, u32 at);

// Copies the factory calibration from the eFuse to the image in memory. Does nothing for a chip that was not calibrated
// in the factory.
void merge_factory_calibration(VSMP_ADAPTER *);

// Reads stored calibration. offset: counted from the beginning of the card's image. Returns the number of bytes read.
using CAL_READER = u32 (*)(VSMP_ADAPTER *, u8 *to, u32 offset, u32 length);
void load_calibration_buffers(VSMP_ADAPTER *, const char *caller, CAL_READER);
