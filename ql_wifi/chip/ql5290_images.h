// What the chip's two processors run: the ROM patch, the RAM code of the N9 in two sections, and that of the CR4.
// Chips of revision 0 (E1) have a patch and N9 code of their own.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

extern const std::span<const u8> ql5290_rom_patch, ql5290_rom_patch_e1, ql5290_fw_n9, ql5290_fw_n9_e1, ql5290_fw_cr4;

// Variables of the N9 that the system-error dump prints. An empty pair ends the list.
struct FwSymbol {
    const char *address; // hexadecimal, in the N9's data memory
    const char *name;
};
extern const FwSymbol symbol_map[];
