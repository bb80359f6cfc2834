#include "ql_wifi/embedded/common/eeprom/eeprom_bin.h"

#include "ql_wifi/embedded/common/eeprom/eeprom_efuse.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_image.h"
#include "ql_wifi/os/linux/file.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include <iterator>

// --- image in memory ---------------------------------------------------------------------------------------------
void vsmp_ee_bin_read16(VSMP_ADAPTER *pAd, u16 offset, u16 *value)
{
    LOG(LOG_HW, LOG_INFO, "%s::Read from EEPROM buffer\n", __func__);
    get_e2p_image_word(pAd, offset, value);
}

Status vsmp_ee_bin_write16(VSMP_ADAPTER *pAd, u16 offset, u16 value)
{
    LOG(LOG_HW, LOG_INFO, "%s::Write to EEPROM buffer\n", __func__);
    return set_e2p_image_word(pAd, offset, value);
}

// --- file access -------------------------------------------------------------------------------------------------
static const char *eeprom_file_path(const VSMP_ADAPTER *pAd)
{
    const char *of_card = pAd->chipCap.default_bin_file;
    return of_card ? of_card : "/etc/VS64xxEEPROM.bin";
}

static const char *calibration_path(const VSMP_ADAPTER *pAd)
{
    constexpr const char *paths[] = {"/etc/wireless/VS5460/CALDATA1.bin", "/etc/wireless/oVex/CALDATA2.bin"};
    return pAd->dev_idx < std::size(paths) ? paths[pAd->dev_idx] : "/etc/CALDATA_default.bin";
}

static int open_file(OS_FILE *file, const char *caller, const char *path, u32 flags) // returns 0 or an error (-T_*)
{
    if (!*path) {
        LOG(LOG_HW, LOG_OFF, "%s::Error src or srcf is null\n", caller);
        return -T_ENOENT;
    }
    const int error = os_file_open(file, path, flags, 0);
    if (error)
        LOG(LOG_HW, LOG_TRACE, "%s::Error opening %s\n", caller, path);
    return error;
}

static bool close_file(OS_FILE *file, const char *caller, const char *path)
{
    const int error = os_file_close(file);
    if (error)
        LOG(LOG_HW, LOG_OFF, "%s::Error %d closing %s\n", caller, -error, path);
    return error == 0;
}

// Returns the number of bytes read, 0 if the file ends before the offset, or -1 after a read error.
static s32 read_and_close_file(OS_FILE *file, const char *caller, const char *path, u8 *to, u32 offset, u32 length)
{
    os_file_seek(file, s32(offset));
    const s32 got = os_file_read(file, to, length);
    if (got < 1)
        LOG(LOG_HW, LOG_OFF, "%s::Read file \"%s\" failed(errCode=%d)!\n", caller, path, got);
    close_file(file, caller, path);
    return got;
}

// Writes the bytes at the offset, and keeps the rest of the file. True: the flash holds all bytes, so that they survive
// a power failure.
static bool write_file_range(const char *caller, const char *path, const u8 *from, u32 offset, u32 length)
{
    OS_FILE file;
    if (open_file(&file, caller, path, T_O_WRONLY | T_O_CREAT | T_O_SYNC) != 0)
        return false;
    os_file_seek(&file, s32(offset));
    const s32 written = os_file_write(&file, from, length);
    if (written != s32(length))
        LOG(LOG_HW, LOG_OFF, "%s::Write file \"%s\" failed(errCode=%d)!\n", caller, path, written);
    return close_file(&file, caller, path) && written == s32(length);
}

// --- image file --------------------------------------------------------------------------------------------------
static void load_fallback_eeprom_image(VSMP_ADAPTER *pAd, bool create_file)
{
    if (efuse_holds_image(pAd)) {
        LOG(LOG_HW, LOG_OFF, "Can't find bin file, Load EEPROM Buffer from efuse.\n");
        if (copy_efuse_to_eeprom_buffer(pAd)) {
            set_e2p_source(pAd, E2P_SRC_EFUSE, "EFUSE");
            if (!create_file)
                return;
            LOG(LOG_HW, LOG_OFF, "Can't find bin file, Create one from efuse.\n");
            vsmp_ee_write_to_bin(pAd);
            return;
        }
        // The eFuse has an image, but there was no memory to read it. The chip's default image is only for cards that
        // have no image of their own.
        if (pAd->e2p_load_failed)
            return;
    }
    if (load_default_eeprom_image(pAd))
        LOG(LOG_HW, LOG_OFF, "Can't find bin file and Efuse is no good, Load EEPROM Buffer from default BIN.\n");
}

bool vsmp_ee_load_from_bin(VSMP_ADAPTER *pAd)
{
    const char *path = eeprom_file_path(pAd);
    pAd->e2p_cur_mode = E2P_BIN_MODE;
    LOG(LOG_HW, LOG_OFF, "%s::src FileName=%s\n", __func__, path);

    OS_FILE file;
    if (const int error = open_file(&file, __func__, path, OS_FILE_RDONLY)) {
        if (error == -T_ENOMEM)
            pAd->e2p_load_failed = TRUE;
        else
            load_fallback_eeprom_image(pAd, error == -T_ENOENT);
        return false;
    }
    const s32 got = read_and_close_file(&file, __func__, path, pAd->e2p_buffer, 0, EEPROM_SIZE);
    if (is_e2p_image_empty(pAd->e2p_buffer, got)) {
        load_fallback_eeprom_image(pAd, false);
        return false;
    }
    os_zero_mem(pAd->e2p_buffer + got, u32(EEPROM_SIZE - got));
    LOG(LOG_HW, LOG_OFF, "Load EEPROM Buffer from %s\n", path);
    set_e2p_source(pAd, E2P_SRC_BIN, path);
    return true;
}

bool vsmp_ee_write_to_bin(VSMP_ADAPTER *pAd)
{
    const char *path = eeprom_file_path(pAd);
    LOG(LOG_HW, LOG_TRACE, "%s::src FileName=%s\n", __func__, path);
    return write_file_range(__func__, path, pAd->e2p_buffer, 0, EEPROM_SIZE);
}

// --- calibration file --------------------------------------------------------------------------------------------
u32 vsmp_cal_load_from_bin(VSMP_ADAPTER *pAd, u8 *to, u32 offset, u32 length)
{
    const char *path = calibration_path(pAd);
    LOG(LOG_HW, LOG_OFF, "%s::FileName=%s\n", __func__, path);

    OS_FILE file;
    if (open_file(&file, __func__, path, OS_FILE_RDONLY) != 0) {
        LOG(LOG_HW, LOG_OFF, "\33[0;31m Run RXDCOC/TXDPD/PRECAL cmds to generate caldata files\33[m\n");
        return 0;
    }
    const s32 bytes = read_and_close_file(&file, __func__, path, to, offset, length);
    if (bytes < 1)
        return 0;
    LOG(LOG_HW, LOG_OFF, "Load from %s (Read = %d)\n", path, bytes);
    return u32(bytes);
}

Status vsmp_cal_write_to_bin(VSMP_ADAPTER *pAd, const u8 *from, u32 offset, u32 length)
{
    const char *path = calibration_path(pAd);
    LOG(LOG_HW, LOG_OFF, "%s::FileName=%s\n", __func__, path);
    return write_file_range(__func__, path, from, offset, length) ? STATUS_OK : STATUS_FAIL;
}

void vsmp_ee_bin_init(VSMP_ADAPTER *pAd)
{
    vsmp_ee_load_from_bin(pAd);
    load_calibration_buffers(pAd, __func__, vsmp_cal_load_from_bin);
    merge_factory_calibration(pAd);
}
