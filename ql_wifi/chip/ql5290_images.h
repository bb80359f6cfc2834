// Built-in firmware images for the chip's two processors, N9 and CR4: the ROM patch, the code of the N9 in two
// sections, and the code of the CR4. Chips of revision 0 (E1) need another patch and other N9 code.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

extern const std::span<const u8> ql5290_rom_patch, ql5290_rom_patch_e1, ql5290_fw_n9, ql5290_fw_n9_e1, ql5290_fw_cr4;

// Address and name of a variable of the N9. A dump of the N9's state prints the values of all variables in symbol_map.
// The last entry of symbol_map is empty.
struct FwSymbol {
    const char *address; // hexadecimal address in the data memory of the N9
    const char *name;
};
extern const FwSymbol symbol_map[];
