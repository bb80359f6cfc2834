#include "ql_wifi/hw_ctrl/access/registers.h"

#include "ql_wifi/os/linux/log.h"

namespace {

struct ChipRange {
    u32 base, offset, size;
};
constexpr ChipRange ql5290_mac_cr_range[] = {
    {0x82060000, 0x8000, 0x450},    {0x82068000, 0xC000, 0x450},   {0x8206C000, 0xE000, 0x300},
    {0x820D0000, 0x20000, 0x200},   {0x820F0000, 0x20200, 0x400},  {0x820F0800, 0x20600, 0x200},
    {0x820F1000, 0x20800, 0x200},   {0x820F2000, 0x20A00, 0x200},  {0x820F3000, 0x20C00, 0x400},
    {0x820F4000, 0x21000, 0x200},   {0x820F5000, 0x21200, 0x400},  {0x820F6000, 0x21600, 0x200},
    {0x820F7000, 0x21800, 0x200},   {0x820F8000, 0x22000, 0x1000}, {0x820F9000, 0x23000, 0x400},
    {0x820F9800, 0x23400, 0x200},   {0x820FA000, 0x24000, 0x200},  {0x820FB000, 0x24200, 0x400},
    {0x820FC000, 0x24600, 0x200},   {0x820FD000, 0x24800, 0x400},  {0x820FE000, 0x25000, 0x2000},
    {0x820E0000, 0x30000, 0x10000}, {0x80020000, 0x0, 0x2000},     {0x80000000, 0x2000, 0x2000},
    {0x50000000, 0x4000, 0x4000},   {0xA0000000, 0x8000, 0x8000},  {0x82070000, 0x10000, 0x10000},
};

constexpr u32 WINDOW_1_OFFSET = 0x40000, WINDOW_1_SIZE = 0x40000;
constexpr u32 WINDOW_2_OFFSET = 0x80000, WINDOW_2_SIZE = 0x80000;

} // namespace

bool ql_mac_cr_range_mapping(VSMP_ADAPTER *pAd, u32 *address)
{
    if (!is_ql5290(pAd)) {
        LOG(LOG_HIF, LOG_OFF, "%s(): NotSupported Chip for this function!", __func__);
        return false;
    }
    if (*address < WINDOW_1_OFFSET)
        return true;

    for (const ChipRange &range : ql5290_mac_cr_range) {
        if (*address - range.base < range.size) {
            *address = range.offset + (*address - range.base);
            return true;
        }
    }
    return false;
}

RemapWindow::RemapWindow(VSMP_ADAPTER *pAd, Number number, u32 chip_address)
    : pAd(pAd), reg(number == Window1 ? REG_REMAP_1 : REG_REMAP_2),
      offset(number == Window1 ? WINDOW_1_OFFSET : WINDOW_2_OFFSET),
      size(number == Window1 ? WINDOW_1_SIZE : WINDOW_2_SIZE), saved(reg_read(pAd, reg))
{
    reg_write(pAd, reg, chip_address);
    base = reg_read(pAd, reg);
}

RemapWindow::~RemapWindow() { reg_write(pAd, reg, saved); }

bool RemapWindow::covers(u32 chip_address) const
{
    constexpr u32 no_card = 0xFFFFFFFF; // value of every register when the card is gone
    return base != no_card && chip_address - base < size;
}

u32 RemapWindow::read(u32 chip_address) const
{
    return covers(chip_address) ? reg_read(pAd, offset + (chip_address - base)) : 0;
}

void RemapWindow::write(u32 chip_address, u32 value) const
{
    if (covers(chip_address))
        reg_write(pAd, offset + (chip_address - base), value);
}

u32 chip_read(VSMP_ADAPTER *pAd, u32 chip_address)
{
    u32 offset = chip_address;
    if (ql_mac_cr_range_mapping(pAd, &offset))
        return reg_read(pAd, offset);
    return RemapWindow(pAd, RemapWindow::Window2, chip_address).read(chip_address);
}

void chip_write(VSMP_ADAPTER *pAd, u32 chip_address, u32 value)
{
    u32 offset = chip_address;
    if (ql_mac_cr_range_mapping(pAd, &offset))
        reg_write(pAd, offset, value);
    else
        RemapWindow(pAd, RemapWindow::Window2, chip_address).write(chip_address, value);
}
