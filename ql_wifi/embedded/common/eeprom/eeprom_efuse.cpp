#include "ql_wifi/embedded/common/eeprom/eeprom_efuse.h"

#include "ql_wifi/embedded/common/eeprom/eeprom.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_bin.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_image.h"
#include "ql_wifi/hw_ctrl/access/chip_setup.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/mcu/cmd_eeprom.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"

#include <algorithm>

// --- eFuse controller --------------------------------------------------------------------------------------------
namespace {

constexpr u32 CONTROLLER = 0x81000000; // chip address at which the remap window must begin
constexpr u32 EFUSE_STATUS = 0x81070000, EFUSE_CONTROL = 0x81070008, EFUSE_DATA = 0x81070030;
constexpr u32 NOT_USABLE = 0x40000000; // bit of EFUSE_STATUS: the chip has no usable eFuse

enum : u32 { // fields of EFUSE_CONTROL
    AOUT = 0x0000003F,
    MODE = 0x000000C0,
    ADDRESS = 0x03FF0000,
    DOUT_VLD = 0x20000000,
    START = 0x40000000, // the driver sets this bit to start a read, and the controller clears it at the end
    KEPT = 0xBC00FF3F,
};
enum : u32 { READ_LOGICAL = 0, READ_PHYSICAL = 1 };

u32 read_efuse_register(VSMP_ADAPTER *pAd, u32 address)
{
    return RemapWindow(pAd, RemapWindow::Window2, CONTROLLER).read(address);
}
void write_efuse_register(VSMP_ADAPTER *pAd, u32 address, u32 value)
{
    RemapWindow(pAd, RemapWindow::Window2, CONTROLLER).write(address, value);
}

// Makes the controller read the block that contains the offset, and polls up to 500 times for the end. Returns
// EFUSE_CONTROL, whose fields show the result.
u32 fetch_efuse_block_to_registers(VSMP_ADAPTER *pAd, u32 mode, u16 offset)
{
    constexpr u32 POLLS = 500;
    u32 control = read_efuse_register(pAd, EFUSE_CONTROL) & KEPT;
    control = word_with_field(control, ADDRESS, offset & 0x3F0);
    control = word_with_field(control, MODE, mode) | START;
    write_efuse_register(pAd, EFUSE_CONTROL, control);

    for (u32 polls = 0; polls < POLLS && control & START; polls++) {
        if (flags_any(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST))
            break;
        os_usec_delay(2);
        control = read_efuse_register(pAd, EFUSE_CONTROL);
    }
    return control;
}

void copy_efuse_data_registers(VSMP_ADAPTER *pAd, u16 offset, u16 length, u8 *to)
{
    u32 word = 0;
    for (u32 i = 0, at = offset % EFUSE_BLOCK_SIZE; i < length && at < EFUSE_BLOCK_SIZE; i++, at++) {
        if (i == 0 || at % 4 == 0)
            word = read_efuse_register(pAd, EFUSE_DATA + at / 4 * 4);
        to[i] = u8(word >> 8 * (at % 4));
    }
}

bool has_efuse_data(u32 control) { return (control & (START | DOUT_VLD)) == DOUT_VLD; }

template <auto ReadRegisters>
Status read_efuse_range(VSMP_ADAPTER *pAd, u16 offset, u8 *to, u16 length)
{
    while (length) {
        const u16 piece = std::min<u16>(length, EFUSE_BLOCK_SIZE - offset % EFUSE_BLOCK_SIZE);
        if (ReadRegisters(pAd, offset, piece, to) == EFUSE_UNREADABLE)
            return STATUS_FAIL;
        offset += piece;
        to += piece;
        length -= piece;
    }
    return STATUS_OK;
}

} // namespace

void efuse_probe(VSMP_ADAPTER *pAd)
{
    if (!WaitForAsicReady(pAd))
        return;
    const u32 status = read_efuse_register(pAd, EFUSE_STATUS);
    LOG(LOG_HW, LOG_OFF, "%s: efuse = %x\n", __func__, status);
    pAd->efuse_present = !(status & NOT_USABLE);
}

u8 eFuseReadRegisters(VSMP_ADAPTER *pAd, u16 offset, u16 length, u8 *to)
{
    const u32 control = fetch_efuse_block_to_registers(pAd, READ_LOGICAL, offset);
    os_zero_mem(to, length);
    if (control & START)
        return EFUSE_UNREADABLE;
    if (field_get(control, AOUT) == EFUSE_NO_BLOCK)
        return EFUSE_NO_BLOCK;
    if (!has_efuse_data(control))
        return EFUSE_UNREADABLE;
    copy_efuse_data_registers(pAd, offset, length, to);
    return u8(field_get(control, AOUT));
}

u8 EfusePhysicalReadRegisters(VSMP_ADAPTER *pAd, u16 offset, u16 length, u8 *to)
{
    const u32 control = fetch_efuse_block_to_registers(pAd, READ_PHYSICAL, offset);
    LOG(LOG_HW, LOG_INFO, "EfuseCtrlStruc.field.EFSROM_AOUT = %x\n", field_get(control, AOUT));
    LOG(LOG_HW, LOG_INFO, "EfuseCtrlStruc.field.EFSROM_DOUT_VLD = %x\n", field_get(control, DOUT_VLD));
    os_fill_mem(to, length, 0xFF);
    if (!has_efuse_data(control))
        return EFUSE_UNREADABLE;
    copy_efuse_data_registers(pAd, offset, length, to);
    return u8(field_get(control, AOUT));
}

Status eFuseRead(VSMP_ADAPTER *pAd, u16 offset, u8 *to, u16 length)
{
    return read_efuse_range<eFuseReadRegisters>(pAd, offset, to, length);
}
Status eFuseReadPhysical(VSMP_ADAPTER *pAd, u16 offset, u8 *to, u16 length)
{
    return read_efuse_range<EfusePhysicalReadRegisters>(pAd, offset, to, length);
}

// --- map of the blocks in use ------------------------------------------------------------------------------------
Status eFuseGetFreeBlockCount(VSMP_ADAPTER *pAd, u32 *count)
{
    const u32 start = pAd->chipCap.efuse_map_start, blocks = pAd->chipCap.efuse_map_end - start + 1;
    u8 map[64];
    if (blocks > sizeof map || eFuseReadPhysical(pAd, u16(start), map, u16(blocks)) != STATUS_OK)
        return STATUS_FAIL;

    u32 first = 0, last = blocks;
    while (first < blocks && map[first])
        first++;
    LOG(LOG_HW, LOG_TRACE, "%s, FirstFreeBlock= 0x%x\n", __func__, start + first);
    while (last > first && map[last - 1])
        last--;
    LOG(LOG_HW, LOG_TRACE, "%s, LastFreeBlock= 0x%x\n", __func__, start + last - 1);
    *count = last - first;
    LOG(LOG_HW, LOG_TRACE, "%s is %d\n", __func__, *count);
    return STATUS_OK;
}

// True: the eFuse contains a board's MAC address. A chip that only its maker has calibrated contains calibration data,
// but no address and no image.
static bool efuse_has_mac_address(VSMP_ADAPTER *pAd)
{
    u8 addr[ADDR_LEN];
    return eFuseRead(pAd, E2P_MAC_ADDRESS, addr, sizeof addr) == STATUS_OK &&
           std::any_of(std::begin(addr), std::end(addr), [](u8 byte) { return byte != 0; });
}

bool efuse_holds_image(VSMP_ADAPTER *pAd)
{
    u32 free_blocks;
    return eFuseGetFreeBlockCount(pAd, &free_blocks) == STATUS_OK && free_blocks < pAd->chipCap.efuse_min_blocks &&
           efuse_has_mac_address(pAd);
}

// --- words and blocks, by firmware commands ----------------------------------------------------------------------
struct EFUSE_BLOCK {
    u8 byte[EFUSE_BLOCK_SIZE];
};

// Reads the block that contains the offset. A block that was never written reads as zeros, whatever data the firmware
// sends for it. False: the command failed.
static bool read_efuse_block(VSMP_ADAPTER *pAd, u16 offset, EFUSE_BLOCK *block, u32 *valid)
{
    *valid = 0;
    if (QlCmdEfuseAccessRead(pAd, offset, block->byte, valid) != STATUS_OK)
        return false;
    if (!*valid)
        os_zero_mem(block, sizeof *block);
    return true;
}

// True: "wanted" keeps every bit that is set in "old". Bits of the eFuse can't be cleared, so a block without these
// bits can't be burnt correctly.
static bool can_burn_over(const EFUSE_BLOCK &old, const EFUSE_BLOCK &wanted)
{
    for (u32 i = 0; i < EFUSE_BLOCK_SIZE; i++)
        if (old.byte[i] & ~wanted.byte[i])
            return false;
    return true;
}

// Burns a block and reads it back. False: the eFuse has not stored the block, for example because it is full.
static bool burn_efuse_block(VSMP_ADAPTER *pAd, u16 offset, const EFUSE_BLOCK &block)
{
    EFUSE_BLOCK burnt;
    u32 valid;
    return QlCmdEfuseAccessWrite(pAd, offset, block.byte) == STATUS_OK &&
           read_efuse_block(pAd, offset, &burnt, &valid) && os_equal_mem(burnt.byte, block.byte, sizeof burnt.byte);
}

static bool is_word_in_one_block(u16 offset)
{
    return is_inside_e2p_image(offset, 2) && offset % EFUSE_BLOCK_SIZE != 0xF;
}

Status vsmp_ee_efuse_read16(VSMP_ADAPTER *pAd, u16 offset, u16 *value)
{
    EFUSE_BLOCK block;
    u32 valid = 0;
    *value = 0xFFFF;
    const bool answered = !is_word_in_one_block(offset) || read_efuse_block(pAd, offset, &block, &valid);
    if (!valid) {
        LOG(LOG_HW, LOG_INFO, "%s:  Not found valid block for this offset (%x)\n", __func__, offset);
        return answered ? STATUS_FAIL : EFUSE_NO_ANSWER;
    }
    const u8 *word = block.byte + offset % EFUSE_BLOCK_SIZE;
    *value = u16(word[0] | word[1] << 8);
    return STATUS_OK;
}

Status vsmp_ee_efuse_write16(VSMP_ADAPTER *pAd, u16 offset, u16 value)
{
    EFUSE_BLOCK old;
    u32 valid;
    if (!is_word_in_one_block(offset) || !read_efuse_block(pAd, offset, &old, &valid))
        return STATUS_FAIL;
    EFUSE_BLOCK block = old;
    u8 *word = block.byte + offset % EFUSE_BLOCK_SIZE;
    word[0] = u8(value);
    word[1] = u8(value >> 8);
    return can_burn_over(old, block) && burn_efuse_block(pAd, offset, block) ? STATUS_OK : STATUS_FAIL;
}

// --- whole image -------------------------------------------------------------------------------------------------
bool copy_efuse_to_eeprom_buffer(VSMP_ADAPTER *pAd)
{
    u8 *image;
    if (os_alloc_mem_suspend(pAd, &image, EEPROM_SIZE) != STATUS_OK) {
        pAd->e2p_load_failed = TRUE;
        return false;
    }
    const bool read = eFuseRead(pAd, 0, image, EEPROM_SIZE) == STATUS_OK;
    if (read)
        os_move_mem(pAd->e2p_buffer, image, EEPROM_SIZE);
    os_free_mem(image);
    return read;
}

bool vsmp_ee_load_from_efuse(VSMP_ADAPTER *pAd)
{
    LOG(LOG_BF, LOG_OFF, "Load EEPROM buffer from efuse, and change to BIN buffer mode\n");
    if (!efuse_holds_image(pAd) || !copy_efuse_to_eeprom_buffer(pAd))
        return false;
    set_e2p_source(pAd, E2P_SRC_EFUSE, "EFUSE");
    VsmpChipOpsEepromHook(pAd, pAd->infType, E2P_BIN_MODE);
    return true;
}

static bool is_efuse_block_all_ones(const EFUSE_BLOCK &block)
{
    return std::all_of(std::begin(block.byte), std::end(block.byte), [](u8 byte) { return byte == 0xFF; });
}

static void log_efuse_changes(u32 offset, const EFUSE_BLOCK &old, const EFUSE_BLOCK &wanted)
{
    for (u32 i = 0; i < EFUSE_BLOCK_SIZE; i++)
        if (old.byte[i] != wanted.byte[i])
            LOG(LOG_HW, LOG_INFO, "index 0x%04x: orignal block value=0x%04x, write value=0x%04x\n", offset + i,
                old.byte[i], wanted.byte[i]);
    LOG_PIECE(LOG_HW, LOG_TRACE, "write block content: ");
    for (const u8 byte : wanted.byte)
        LOG_PIECE(LOG_HW, LOG_TRACE, "%x ", byte);
    LOG_PIECE(LOG_HW, LOG_TRACE, "\n");
}

struct EFUSE_IMAGE {
    EFUSE_BLOCK block[EEPROM_SIZE / EFUSE_BLOCK_SIZE];
};

static bool read_and_check_old_blocks(VSMP_ADAPTER *pAd, const EFUSE_IMAGE &wanted, EFUSE_IMAGE &old)
{
    u32 valid;
    for (u32 i = 0; i < std::size(wanted.block); i++) {
        const u16 offset = u16(i * EFUSE_BLOCK_SIZE);
        if (is_efuse_block_all_ones(wanted.block[i]))
            continue;
        if (!read_efuse_block(pAd, offset, &old.block[i], &valid))
            return false;
        if (!can_burn_over(old.block[i], wanted.block[i])) {
            LOG(LOG_HW, LOG_ERROR, "offset 0x%04x: bits of the eFuse can't be cleared\n", offset);
            return false;
        }
    }
    return true;
}

static bool burn_changed_blocks(VSMP_ADAPTER *pAd, const EFUSE_IMAGE &wanted, const EFUSE_IMAGE &old)
{
    for (u32 i = 0; i < std::size(wanted.block); i++) {
        const u16 offset = u16(i * EFUSE_BLOCK_SIZE);
        if (is_efuse_block_all_ones(wanted.block[i]))
            continue;
        LOG(LOG_HW, LOG_TRACE, "offset 0x%04x: \n", offset);
        if (os_equal_mem(&old.block[i], &wanted.block[i], EFUSE_BLOCK_SIZE))
            continue;
        log_efuse_changes(offset, old.block[i], wanted.block[i]);
        if (!burn_efuse_block(pAd, offset, wanted.block[i]))
            return false;
    }
    return true;
}

bool vsmp_ee_write_to_efuse(VSMP_ADAPTER *pAd)
{
    EFUSE_IMAGE *old = os_alloc_zeroed<EFUSE_IMAGE>(pAd);
    if (!old)
        return false;
    const EFUSE_IMAGE &wanted = *reinterpret_cast<const EFUSE_IMAGE *>(pAd->e2p_buffer);
    const bool burnt = read_and_check_old_blocks(pAd, wanted, *old) && burn_changed_blocks(pAd, wanted, *old);
    os_free_mem(old);
    return burnt;
}

void eFuse_init(VSMP_ADAPTER *pAd)
{
    const CHIP_CAP &cap = pAd->chipCap;
    LOG(LOG_HW, LOG_ERROR, "NVM is Efuse and its size =%x[%x-%x] \n", cap.efuse_map_blocks, cap.efuse_map_start,
        cap.efuse_map_end);
    if (efuse_holds_image(pAd) && vsmp_ee_load_from_efuse(pAd))
        return;
    if (pAd->e2p_load_failed) { // no memory: e2p_buffer keeps the old image
        VsmpChipOpsEepromHook(pAd, pAd->infType, E2P_BIN_MODE);
        return;
    }

    LOG(LOG_HW, LOG_OFF, "NVM is efuse and the information is too less to bring up the interface\n");
    LOG(LOG_HW, LOG_OFF, "Load EEPROM buffer from BIN, and force to use BIN buffer mode\n");
    pAd->efuse_present = FALSE;
    vsmp_ee_load_from_bin(pAd);
    VsmpChipOpsEepromHook(pAd, pAd->infType, E2P_BIN_MODE);
    merge_factory_calibration(pAd);
}
