#include "ql_wifi/embedded/common/eeprom/eeprom_flash.h"

#include "ql_wifi/embedded/common/eeprom/eeprom_image.h"
#include "ql_wifi/os/linux/file.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

// --- image files of the flash ------------------------------------------------------------------------------------

// Reads from the image file that contains the offset. The first two files contain 0x4000 bytes of the flash each. The
// third file contains the flash from offset 0x8000 to its end.
u32 flash_bin_read(VSMP_ADAPTER *pAd, u8 *to, u32 offset, u32 length)
{
    constexpr u32 PART_SIZE = 0x4000;
    constexpr const char *files[] = {"ql5290.1.eeprom.bin", "ql5290.2.eeprom.bin", "ql5290.3.eeprom.bin"};
    const u32 part = std::min<u32>(offset / PART_SIZE, std::size(files) - 1), at = offset - part * PART_SIZE;

    u8 *image = nullptr;
    u32 size = 0;
    if (const int error = os_load_code_from_bin(pAd, &image, files[part], &size)) {
        pAd->e2p_load_failed |= error == -T_ENOMEM;
        return 0;
    }
    const u32 got = at < size ? std::min(length, size - at) : 0;
    os_move_mem(to, image + at, got);
    VsmpOsVfree(image);
    return got;
}

void flash_bin_write(const u8 *, u32 offset, u32 length)
{
    LOG(LOG_HW, LOG_OFF, "The driver does not write the flash (0x%x, %d bytes): the test-mode daemon does\n", offset,
        length);
}

// --- image in memory ---------------------------------------------------------------------------------------------
static bool is_flash_image_loaded(const VSMP_ADAPTER *pAd) { return pAd->chipCap.flash_image_loaded; }

static void log_flash_change(VSMP_ADAPTER *pAd) { flash_bin_write(pAd->e2p_buffer, pAd->flash_offset, EEPROM_SIZE); }

void vsmp_ee_flash_read(VSMP_ADAPTER *pAd, u16 offset, u16 *value)
{
    *value = 0xFFFF;
    if (is_flash_image_loaded(pAd))
        get_e2p_image_word(pAd, offset, value);
}

Status vsmp_ee_flash_write(VSMP_ADAPTER *pAd, u16 offset, u16 value)
{
    if (!is_flash_image_loaded(pAd) || set_e2p_image_word(pAd, offset, value) != STATUS_OK)
        return STATUS_FAIL;
    log_flash_change(pAd);
    return STATUS_OK;
}

bool vsmp_ee_flash_read_with_range(VSMP_ADAPTER *pAd, u16 offset, u16 length, u8 *to)
{
    if (is_flash_image_loaded(pAd) && is_inside_e2p_image(offset, length))
        os_move_mem(to, pAd->e2p_buffer + offset, length);
    else
        os_fill_mem(to, length, 0xFF);

    u8 bits = 0;
    for (u32 i = 0; i < length; i++)
        bits |= to[i];
    return bits == 0x00 || bits == 0xFF;
}

Status vsmp_ee_flash_write_with_range(VSMP_ADAPTER *pAd, u16 offset, u16 length, const u8 *from)
{
    if (!is_flash_image_loaded(pAd) || !is_inside_e2p_image(offset, length))
        return STATUS_FAIL;
    os_move_mem(pAd->e2p_buffer + offset, from, length);
    log_flash_change(pAd);
    return STATUS_OK;
}

bool vsmp_ee_flash_write_all(VSMP_ADAPTER *pAd, const u8 *image)
{
    if (!is_flash_image_loaded(pAd))
        return false;
    os_move_mem(pAd->e2p_buffer, image, EEPROM_SIZE);
    log_flash_change(pAd);
    return true;
}

// --- loading the image -------------------------------------------------------------------------------------------
static u32 read_flash_calibration(VSMP_ADAPTER *pAd, u8 *to, u32 offset, u32 length)
{
    return flash_bin_read(pAd, to, pAd->flash_offset + offset, length);
}

static bool is_eeprom_chip_id_valid(VSMP_ADAPTER *pAd)
{
    u16 id;
    get_e2p_image_word(pAd, E2P_CHIP_ID, &id);
    return id == CHIP_ID_QL5290;
}

static bool load_replacement_eeprom_file(VSMP_ADAPTER *pAd)
{
    static constexpr char path[] = "/etc/wlan/QL5290_EEPROM.bin"; // static: e2p_source_name keeps this pointer
    OS_FILE file;
    if (os_file_open(&file, path, OS_FILE_RDONLY, 0) != 0) {
        LOG(LOG_HW, LOG_TRACE, "--> Error opening file %s\n", path);
        return false;
    }

    const s32 got = os_file_read(&file, pAd->e2p_buffer, EEPROM_SIZE);
    const bool is_there = !is_e2p_image_empty(pAd->e2p_buffer, got);
    if (is_there) {
        os_zero_mem(pAd->e2p_buffer + got, EEPROM_SIZE - u32(got));
        set_e2p_source(pAd, E2P_SRC_BIN, path);
        LOG(LOG_HW, LOG_TRACE, "--> vsmp_ee_flash_reset copy %s to eeprom buffer\n", path);
    } else {
        LOG(LOG_HW, LOG_TRACE, "--> Read %s error %d\n", path, got < 0 ? -got : 0);
    }
    const int error = os_file_close(&file);
    if (error)
        LOG(LOG_HW, LOG_TRACE, "--> Error %d closing %s\n", -error, path);
    return is_there;
}

// Gives the card a MAC address of its own after a file or the chip's default image has replaced an invalid EEPROM
// image: other boards may use the same image. The last byte becomes random, or that of the card's previous address.
static void replace_last_mac_byte(VSMP_ADAPTER *pAd)
{
    u8 *addr = pAd->e2p_buffer + E2P_MAC_ADDRESS;
    addr[ADDR_LEN - 1] = previous_or_random_mac_byte(pAd, addr, ADDR_LEN - 1);
}

static void load_replacement_eeprom_image(VSMP_ADAPTER *pAd)
{
    if (!load_replacement_eeprom_file(pAd)) {
        if (!load_default_eeprom_image(pAd)) {
            LOG(LOG_HW, LOG_ERROR, "vsmp_ee_init(): vsmp_ee_flash_init() failed\n");
            return;
        }
        LOG(LOG_HW, LOG_OFF, "Load EEPROM Buffer from default BIN.\n");
    }
    merge_factory_calibration(pAd);
    replace_last_mac_byte(pAd);
    LOG(LOG_HW, LOG_ERROR, "The EEPROM in Flash is wrong, use default\n");
    vsmp_ee_flash_write_all(pAd, pAd->e2p_buffer);
    if (!is_eeprom_chip_id_valid(pAd))
        LOG(LOG_HW, LOG_ERROR, "vsmp_ee_flash_init(): invalid eeprom\n");
}

void vsmp_nv_init(VSMP_ADAPTER *pAd)
{
    LOG(LOG_HW, LOG_TRACE, "--> vsmp_nv_init\n");
    const bool whole = flash_bin_read(pAd, pAd->e2p_buffer, pAd->flash_offset, EEPROM_SIZE) == EEPROM_SIZE;
    pAd->e2p_cur_mode = E2P_FLASH_MODE;
    pAd->chipCap.flash_image_loaded = TRUE;
    if (pAd->e2p_load_failed) // no memory: e2p_buffer keeps the old image
        return;
    load_calibration_buffers(pAd, __func__, read_flash_calibration);
    set_e2p_source(pAd, E2P_SRC_FLASH, nullptr);
    if (!whole || !is_eeprom_chip_id_valid(pAd))
        load_replacement_eeprom_image(pAd);
}
