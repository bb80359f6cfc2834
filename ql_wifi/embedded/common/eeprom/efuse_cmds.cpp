#include "ql_wifi/embedded/common/eeprom/eeprom_cmds.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_efuse.h"
#include "ql_wifi/mcu/cmd_eeprom.h"
#include "ql_wifi/os/linux/file.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/user.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

#include <algorithm>
#include <cstring>

static bool set_eFusedump_Proc(VSMP_ADAPTER *pAd, char *)
{
    if (!pAd->efuse_present)
        return false;
    for (u16 offset = 0; offset < (pAd->chipCap.efuse_map_end & ~1); offset += 2) {
        const u32 word = offset / 2;
        le16 value;
        EfusePhysicalReadRegisters(pAd, offset, sizeof value, value.byte);
        if (word % 4 == 0)
            LOG_PIECE(LOG_HW, LOG_OFF, "\nBlock %x:", word / 8);
        LOG_PIECE(LOG_HW, LOG_OFF, "%04x ", u16(value));
    }
    LOG_PIECE(LOG_HW, LOG_OFF, "\n");
    return true;
}

static bool set_eFuseGetFreeBlockCount_Proc(VSMP_ADAPTER *pAd, char *)
{
    u32 count;
    if (!pAd->efuse_present || eFuseGetFreeBlockCount(pAd, &count) != STATUS_OK)
        return false;
    LOG(LOG_HW, LOG_OFF, "efuseFreeNumber = %d\n", count);
    return true;
}

// --- display of an image file ------------------------------------------------------------------------------------
struct IMAGE_FILE {
    u8 line[EEPROM_SIZE / 16][16];
    u8 too_much;
};

static void print_eeprom_image(const IMAGE_FILE &image)
{
    for (u32 i = 0; i < std::size(image.line); i++) {
        const u8(&line)[16] = image.line[i];
        if (std::all_of(line, line + 16, [](u8 byte) { return byte == 0xFF; }))
            continue;
        LOG_PIECE(LOG_HW, LOG_TRACE, "offset 0x%04x: ", i * 16);
        for (u32 at = 0; at < 16; at += 2)
            LOG_PIECE(LOG_HW, LOG_TRACE, "0x%04x ", line[at] | line[at + 1] << 8);
        LOG_PIECE(LOG_HW, LOG_TRACE, "\n");
    }
}

static bool read_efuse_image_file(OS_FILE *file, const char *path, IMAGE_FILE *image)
{
    os_fill_mem(image, sizeof *image, 0xFF);
    const s32 got = os_file_is_regular(file) ? os_file_read(file, image, sizeof *image) : -T_EINVAL;
    if (got > s32(EEPROM_SIZE)) {
        LOG(LOG_HW, LOG_OFF, "--> Error reading file %s, file size too large[>%d]\n", path, EEPROM_SIZE);
        return false;
    }
    return got >= 0;
}

// Private command "efuseLoadFromBin": prints an image file. The caller chooses the path, so only an administrator may
// use the command, and only regular files are read.
static bool set_eFuseLoadFromBin_Proc(VSMP_ADAPTER *pAd, char *value)
{
    constexpr u32 LONGEST_PATH = 127;
    const char *path = *value ? value : "VS64xxEEPROM.bin";
    if (!capable_net_admin() || std::strlen(path) > LONGEST_PATH)
        return false;

    LOG(LOG_HW, LOG_OFF, "FileName=%s\n", path);
    OS_FILE file;
    if (os_file_open(&file, path, T_O_RDONLY | T_O_NONBLOCK, 0) != 0) {
        LOG(LOG_HW, LOG_OFF, "--> Error opening file %s\n", path);
        return false;
    }
    IMAGE_FILE *image = os_alloc_zeroed<IMAGE_FILE>(pAd);
    const bool read = image && read_efuse_image_file(&file, path, image);
    if (os_file_close(&file) != 0)
        LOG(LOG_HW, LOG_OFF, "--> Error closing file %s\n", path);
    if (read)
        print_eeprom_image(*image);
    if (image)
        os_free_mem(image);
    return read;
}

// --- image in memory and in the eFuse ----------------------------------------------------------------------------
static bool Set_LoadEepromBufferFromEfuse_Proc(VSMP_ADAPTER *pAd, char *) { return vsmp_ee_load_from_efuse(pAd); }

static bool set_eFuseBufferModeWriteBack_Proc(VSMP_ADAPTER *pAd, char *)
{
    char efuse[] = "1";
    LOG(LOG_BF, LOG_TRACE, "%s::Write EEPROM buffer back to eFuse\n", __func__);
    return Set_EepromBufferWriteBack_Proc(pAd, efuse);
}

// Prints the eFuse, one block in each line. Each block needs a firmware command. The output ends when a command fails,
// because all network configuration waits until this private command returns.
static bool show_efuseinfo_proc(VSMP_ADAPTER *pAd, char *)
{
    for (u16 offset = 0; offset < EEPROM_SIZE; offset += EFUSE_BLOCK_SIZE) {
        u8 block[EFUSE_BLOCK_SIZE];
        u32 valid;
        if (QlCmdEfuseAccessRead(pAd, offset, block, &valid) != STATUS_OK)
            return false;
        LOG_PIECE(LOG_HW, LOG_OFF, "offset 0x%04x: ", offset);
        for (const u8 byte : block)
            LOG_PIECE(LOG_HW, LOG_OFF, "%02x ", valid ? byte : 0xFF);
        LOG_PIECE(LOG_HW, LOG_OFF, "\n");
    }
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"efuseDump", set_eFusedump_Proc},
    {"efuseFreeNumber", set_eFuseGetFreeBlockCount_Proc},
    {"efuseLoadFromBin", set_eFuseLoadFromBin_Proc},
    {"bufferLoadFromEfuse", Set_LoadEepromBufferFromEfuse_Proc},
    {"efuseBufferModeWriteBack", set_eFuseBufferModeWriteBack_Proc},
};
static constexpr PRIV_CMD_ENTRY kShow[] = {{"efuseinfo", show_efuseinfo_proc}};
const COMMAND_FILE efuse_cmds{.set = kSet, .show = kShow};
