// Access to the chip's 32-bit registers, by their offset in the register window of the PCI device. chip_read() and
// chip_write() use chip addresses instead, and also reach registers outside this window.
#pragma once

#include "ql_wifi/os/linux/pci.h"
#include "ql_wifi/records/adapter.h"

inline u32 reg_read(const VSMP_ADAPTER *pAd, u32 offset)
{
    if (pAd->bRegAccessBlocked)
        return 0;
    if (pAd->chipOps.IoRead32Hook)
        return pAd->chipOps.IoRead32Hook(pAd, offset);
    return io_read32(pAd->PciHif.CSRBaseAddress + offset);
}

inline void reg_write(const VSMP_ADAPTER *pAd, u32 offset, u32 value)
{
    if (pAd->bRegAccessBlocked)
        return;
    if (pAd->chipOps.IoWrite32Hook)
        return pAd->chipOps.IoWrite32Hook(pAd, offset, value);
    io_write32(pAd->PciHif.CSRBaseAddress + offset, value);
}

// Sets the bits of the mask to those of the value, and keeps all other bits. Bits of the value outside the mask are
// ignored.
inline void reg_update(const VSMP_ADAPTER *pAd, u32 offset, u32 mask, u32 value)
{
    reg_write(pAd, offset, (reg_read(pAd, offset) & ~mask) | (value & mask));
}

constexpr u32 field_get(u32 word, u32 mask) { return (word & mask) >> __builtin_ctz(mask); }
constexpr u32 word_with_field(u32 word, u32 mask, u32 value)
{
    return (word & ~mask) | (value << __builtin_ctz(mask) & mask);
}

// Accesses chip addresses outside the register window. The constructor moves one of two remap windows to the address,
// and the destructor moves it back.
class RemapWindow {
  public:
    enum Number { Window1, Window2 }; // Window1: 256 KB at offset 0x40000; Window2: 512 KB at 0x80000

    RemapWindow(VSMP_ADAPTER *pAd, Number, u32 chip_address);
    ~RemapWindow();
    RemapWindow(const RemapWindow &) = delete;

    // True: the remap window contains this address. The chip may have set another base than requested.
    bool covers(u32 chip_address) const;
    u32 read(u32 chip_address) const; // returns 0 if the remap window doesn't contain the address
    void write(u32 chip_address, u32 value) const;

  private:
    VSMP_ADAPTER *pAd;
    u32 reg, offset, size, saved, base;
};

// Read or write one register by its chip address. If the address is outside the register window, they use a remap
// window.
u32 chip_read(VSMP_ADAPTER *, u32 chip_address);
void chip_write(VSMP_ADAPTER *, u32 chip_address, u32 value);

// Converts a chip address into its offset in the register window. An address below 0x40000 already is such an offset,
// and stays as it is. Returns true, or false if the address is outside the window.
bool ql_mac_cr_range_mapping(VSMP_ADAPTER *, u32 *address);

inline bool is_ql5290(const VSMP_ADAPTER *pAd) { return u16(pAd->ChipID) == CHIP_ID_QL5290; }
inline bool is_e3(const VSMP_ADAPTER *pAd) { return is_ql5290(pAd) && u8(pAd->MACVersion) >= CHIP_REV_E3; }
inline bool is_early_revision(const VSMP_ADAPTER *pAd) { return is_ql5290(pAd) && !is_e3(pAd); }

enum : u32 {
    REG_HW_VERSION = 0x1000,
    REG_FW_VERSION = 0x1004,
    REG_CHIP_ID = 0x1008,
    REG_TOP_CFG = 0x1010,
    REG_INT_SOURCE = 0x4200,
    REG_INT_MASK = 0x4204,
    REG_DMA_GLO_CFG = 0x4208,
    REG_DMA_RESET_IDX = 0x420C,
    REG_DMA_DELAY = 0x4210,
    REG_MCU_INT_STATUS = 0x4234,
    REG_REMAP_1 = 0x2500,
    REG_REMAP_2 = 0x2504,
    REG_TOP_MISC2 = 0x1134,
};
