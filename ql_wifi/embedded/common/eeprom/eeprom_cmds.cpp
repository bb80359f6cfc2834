#include "ql_wifi/embedded/common/eeprom/eeprom_cmds.h"

#include "ql_wifi/embedded/common/eeprom/eeprom.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_bin.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_efuse.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_flash.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_serial.h"
#include "ql_wifi/mcu/cmd_eeprom.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

// Private command "bufferLoadFromBin": loads the image file. If that fails, the driver loads another image, but the
// command still returns false. Otherwise the user could burn the wrong image into the eFuse.
static bool Set_LoadEepromBufferFromBin_Proc(VSMP_ADAPTER *pAd, char *value)
{
    if (parse_number(value) < 0)
        return false;
    LOG(LOG_HW, LOG_OFF, "Load EEPROM buffer from BIN, and change to BIN buffer mode\n");
    const bool loaded = vsmp_ee_load_from_bin(pAd);
    VsmpChipOpsEepromHook(pAd, pAd->infType, E2P_BIN_MODE);
    return loaded;
}

static bool update_flash_image_in_memory(VSMP_ADAPTER *pAd) { return vsmp_ee_flash_write_all(pAd, pAd->e2p_buffer); }

bool Set_EepromBufferWriteBack_Proc(VSMP_ADAPTER *pAd, char *store)
{
    constexpr struct {
        const char *text;
        bool (*write)(VSMP_ADAPTER *);
    } stores[] = {
        {},
        {"Write EEPROM buffer back to eFuse\n", vsmp_ee_write_to_efuse},
        {"Write EEPROM buffer back to Flash\n", update_flash_image_in_memory},
        {"Write EEPROM buffer back to EEPROM\n", vsmp_ee_write_to_prom},
        {"Write EEPROM buffer back to BIN\n", vsmp_ee_write_to_bin},
    };
    const u32 mode = u32(parse_number(store));
    if (mode >= std::size(stores))
        return false;
    if (mode == E2P_NONE) {
        LOG(LOG_HW, LOG_ERROR, "%s::do not support this EEPROM access mode\n", __func__);
        return false;
    }
    LOG(LOG_HW, LOG_OFF, stores[mode].text);
    return stores[mode].write(pAd);
}

static bool Set_bufferMode_Proc(VSMP_ADAPTER *pAd, char *value)
{
    return QlCmdEfusBufferModeSet(pAd, u8(parse_number(value))) == STATUS_OK;
}

// Private command "bufferLoadFromCalFree": copies factory calibration from the eFuse to the image in memory. With value
// 1, the command fails if the chip was not calibrated in the factory. Value 2 skips this check.
static bool Set_LoadCalFreeData_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const CHIP_OPS &ops = pAd->chipOps;
    const s32 how = parse_number(value);
    if ((how != 1 && how != 2) || !ops.CalFreeDataGet)
        return false;
    const bool has_data = how == 2 || (ops.CheckIsCalFreeIC && ops.CheckIsCalFreeIC(pAd));
    if (!has_data || !ops.CalFreeDataGet(pAd)) {
        LOG(LOG_HW, LOG_OFF, "Merge fail\n");
        return false;
    }
    pAd->e2p_source |= E2P_SRC_EFUSE;
    const bool flash = how == 1 && pAd->e2p_cur_mode == E2P_FLASH_MODE;
    LOG(LOG_HW, LOG_OFF, flash ? "Merge successfully,plz write back to flash\n" : "Merge successfully\n");
    return true;
}

static bool Set_CheckCalFree_Proc(VSMP_ADAPTER *pAd, char *)
{
    if (!pAd->chipOps.CheckCalFreeMerge) {
        LOG(LOG_HW, LOG_OFF, "Not Support CalFree Merge Check!\n");
        return false;
    }
    const Status merged = pAd->chipOps.CheckCalFreeMerge(pAd);
    if (merged == EFUSE_NO_ANSWER)
        return false;
    LOG(LOG_HW, LOG_OFF,
        merged == STATUS_OK ? "CalFree data has been merged!!\n" : "CalFree data has not been merged!!\n");
    return true;
}

static const char *eeprom_mode_name(u8 mode)
{
    constexpr const char *names[] = {"NONE", "Efuse", "Flash", "Eeprom", "Bin"};
    return mode < std::size(names) ? names[mode] : "Unknown";
}

static const char *eeprom_source_name(u8 source)
{
    switch (source) {
    case E2P_SRC_EFUSE:
        return "Efuse";
    case E2P_SRC_FLASH:
        return "Flash";
    case E2P_SRC_EEPROM:
        return "Eeprom";
    case E2P_SRC_BIN:
        return "Bin";
    case E2P_SRC_BIN | E2P_SRC_EFUSE:
        return "Bin + ical data from efuse(merge mode)";
    case E2P_SRC_FLASH | E2P_SRC_EFUSE:
        return "Flash + ical data  from efuse(merge mode)";
    case E2P_SRC_EEPROM | E2P_SRC_EFUSE:
        return "Eeprom + ical data from efuse(merge mode)";
    }
    return "NONE";
}

static bool show_e2pinfo_proc(VSMP_ADAPTER *pAd, char *)
{
    const auto is_merged = pAd->chipOps.CheckCalFreeMerge;
    LOG(LOG_HW, LOG_OFF, "Default eeprom mode from profile: %s\n", eeprom_mode_name(pAd->E2pAccessMode));
    LOG(LOG_HW, LOG_OFF, "Current mode: %s\n", eeprom_mode_name(pAd->e2p_cur_mode));
    LOG(LOG_HW, LOG_OFF, "E2p source: %s\n", eeprom_source_name(pAd->e2p_source));
    const Status merged = !(pAd->e2p_source & E2P_SRC_EFUSE) && is_merged ? is_merged(pAd) : EFUSE_NO_ANSWER;
    if (merged != EFUSE_NO_ANSWER)
        LOG(LOG_HW, LOG_OFF, "ical data merge: %s\n", merged == STATUS_OK ? "YES" : "No");
    if ((pAd->e2p_source & E2P_SRC_BIN) && pAd->e2p_source_name)
        LOG(LOG_HW, LOG_OFF, "Bin file Source: %s\n", pAd->e2p_source_name);
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"bufferLoadFromBin", Set_LoadEepromBufferFromBin_Proc},
    {"bufferWriteBack", Set_EepromBufferWriteBack_Proc},
    {"bufferMode", Set_bufferMode_Proc},
    {"bufferLoadFromCalFree", Set_LoadCalFreeData_Proc},
    {"CheckCalFree", Set_CheckCalFree_Proc},
};
static constexpr PRIV_CMD_ENTRY kShow[] = {{"e2pinfo", show_e2pinfo_proc}};
const COMMAND_FILE eeprom_cmds{.set = kSet, .show = kShow};
