#include "ql_wifi/embedded/common/eeprom/eeprom.h"

#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_bin.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_efuse.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_flash.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_image.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_serial.h"
#include "ql_wifi/embedded/common/power/power_limits.h"
#include "ql_wifi/embedded/common/profile/profile_text.h"
#include "ql_wifi/hw_ctrl/access/chip_setup.h"
#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/hw_ctrl/radio/cal_cache.h"
#include "ql_wifi/hw_ctrl/radio/led.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mcu/cmd_calibration.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>

// --- selection of the store --------------------------------------------------------------------------------------
static constexpr u32 INF_TYPE_SOC = 4, INF_TYPE_USB = 6;

static bool is_eeprom_store_mode(u32 mode) { return mode >= E2P_EFUSE_MODE && mode <= E2P_BIN_MODE; }

static u8 VsmpEepromGetDefault(VSMP_ADAPTER *pAd, u32 inf_type)
{
    u8 mode = pAd->efuse_present ? E2P_EFUSE_MODE : E2P_EEPROM_MODE;
    if (inf_type == INF_TYPE_SOC)
        mode = E2P_FLASH_MODE;
    if (inf_type == INF_TYPE_USB)
        mode = E2P_BIN_MODE;
    LOG(LOG_HW, LOG_OFF, "%s::e2p_dafault=%d\n", __func__, mode);
    return mode;
}

static u8 apply_eeprom_access_mode(VSMP_ADAPTER *pAd, u32 inf_type, u8 by_default)
{
    u8 mode = is_eeprom_store_mode(pAd->E2pAccessMode) ? pAd->E2pAccessMode : by_default;
    if (pAd->E2pAccessMode == E2P_NONE)
        pAd->E2pAccessMode = by_default;
    if (inf_type == INF_TYPE_SOC)
        mode = E2P_FLASH_MODE;
    if (mode != E2P_EFUSE_MODE)
        pAd->efuse_present = FALSE;
    return mode;
}

static void read_efuse_word(VSMP_ADAPTER *pAd, u16 offset, u16 *value)
{
    ignore_failure(vsmp_ee_efuse_read16(pAd, offset, value)); // a word that can't be read is 0xFFFF, as a blank one
}

struct STORE_OPS {
    void (*init)(VSMP_ADAPTER *);
    void (*read)(VSMP_ADAPTER *, u16 offset, u16 *value);
    Status (*write)(VSMP_ADAPTER *, u16 offset, u16 value);
    const char *text;
};
static constexpr STORE_OPS kStores[] = {
    // The index is an E2P_*_MODE.
    {},
    {eFuse_init, read_efuse_word, vsmp_ee_efuse_write16, "NVM is EFUSE mode\n"},
    {vsmp_nv_init, vsmp_ee_flash_read, vsmp_ee_flash_write, "NVM is FLASH mode. dev_idx [%d] FLASH OFFSET [0x%X]\n"},
    {vsmp_ee_prom_init, vsmp_ee_prom_read16, vsmp_ee_prom_write16, "NVM is EEPROM mode\n"},
    {vsmp_ee_bin_init, vsmp_ee_bin_read16, vsmp_ee_bin_write16, "NVM is BIN mode\n"},
};

static void install_store_ops(VSMP_ADAPTER *pAd, const STORE_OPS &store)
{
    CHIP_OPS &ops = pAd->chipOps;
    ops.eeinit = store.init;
    ops.eeread = store.read;
    ops.eewrite = store.write;
}

static void install_flash_store(VSMP_ADAPTER *pAd)
{
    constexpr u32 offsets[] = {0, 0x4000, 0x8000};
    pAd->chipOps.eeread_with_range = vsmp_ee_flash_read_with_range;
    pAd->chipOps.eewrite_with_range = vsmp_ee_flash_write_with_range;
    pAd->flash_offset = pAd->dev_idx < std::size(offsets) ? offsets[pAd->dev_idx] : 0x40000;
    install_store_ops(pAd, kStores[E2P_FLASH_MODE]);
}

static void install_serial_store(VSMP_ADAPTER *pAd, u32 inf_type)
{
    if (inf_type != INF_TYPE_PCI && inf_type != INF_TYPE_PCIE) {
        LOG(LOG_HW, LOG_ERROR, "%s::hook failed\n", "VsmpChipOpsEepromHook");
        return;
    }
    detect_eeprom_address_width(pAd);
    install_store_ops(pAd, kStores[E2P_EEPROM_MODE]);
}

static u8 select_eeprom_store(VSMP_ADAPTER *pAd, u32 inf_type, u32 forced_mode)
{
    u8 mode = u8(forced_mode), by_default = E2P_NONE;
    if (is_eeprom_store_mode(forced_mode)) {
        LOG(LOG_HW, LOG_OFF, "%s::forceMode: %d , infType: %d\n", "VsmpChipOpsEepromHook", mode, inf_type);
    } else {
        LOG(LOG_HW, LOG_OFF, "%s::e2p_type=%d, inf_Type=%d\n", "VsmpChipOpsEepromHook", pAd->E2pAccessMode, inf_type);
        by_default = VsmpEepromGetDefault(pAd, inf_type);
        mode = apply_eeprom_access_mode(pAd, inf_type, by_default);
    }
    LOG(LOG_HW, LOG_OFF, "%s: E2P type(%d), E2pAccessMode = %d, E2P default = %d\n", "VsmpChipOpsEepromHook", mode,
        pAd->E2pAccessMode, by_default);
    if (mode != E2P_EFUSE_MODE || pAd->efuse_present)
        return mode;
    LOG(LOG_HW, LOG_ERROR, "%s::hook efuse mode failed\n", "VsmpChipOpsEepromHook");
    return E2P_EEPROM_MODE;
}

void VsmpChipOpsEepromHook(VSMP_ADAPTER *pAd, u32 inf_type, u32 forced_mode)
{
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST))
        return;
    efuse_probe(pAd);

    const u8 mode = select_eeprom_store(pAd, inf_type, forced_mode);
    pAd->efuse_buffer_mode = mode == E2P_EFUSE_MODE ? EFUSE_MODE_OWN : EFUSE_MODE_BUFFER;
    pAd->e2p_cur_mode = mode;
    if (mode == E2P_FLASH_MODE)
        install_flash_store(pAd);
    else if (mode == E2P_EEPROM_MODE)
        install_serial_store(pAd, inf_type);
    else
        install_store_ops(pAd, kStores[mode]);
    LOG(LOG_HW, LOG_OFF, kStores[mode].text, pAd->dev_idx, pAd->flash_offset);
}

// --- stored calibration ------------------------------------------------------------------------------------------
static u16 read_eeprom_word(VSMP_ADAPTER *pAd, u16 offset)
{
    u16 word = 0;
    vs54xx_eeprom_read16(pAd, offset, &word);
    return word;
}

static u16 read_calibration_flags(VSMP_ADAPTER *pAd)
{
    const u16 flags = read_eeprom_word(pAd, E2P_CAL_FLAGS);
    LOG(LOG_HW, LOG_OFF, "\33[34m%s: EEPROM 0x52 %x\33[m\n", "NICReadEEPROMParameters", flags);
    return flags;
}

static void clear_pre_calibration_flag(VSMP_ADAPTER *pAd, u16 flags)
{
    if (pAd->chipOps.eewrite)
        // If the flag can't be cleared, the next start of the card tries to load the pre-calibration again.
        ignore_failure(pAd->chipOps.eewrite(pAd, E2P_CAL_FLAGS, flags & ~E2P_CAL_PRECAL));
}

static u32 load_pre_calibration(VSMP_ADAPTER *pAd, u8 *buffer)
{
    os_zero_mem(buffer, CAL_PRECAL_SIZE);
    if (pAd->E2pAccessMode == E2P_FLASH_MODE)
        return flash_bin_read(pAd, buffer, pAd->flash_offset + CAL_PRECAL_OFFSET, CAL_PRECAL_SIZE);
    return vsmp_cal_load_from_bin(pAd, buffer, CAL_PRECAL_OFFSET, CAL_PRECAL_SIZE);
}

static void restore_pre_calibration(VSMP_ADAPTER *pAd, u16 flags)
{
    if (!(flags & E2P_CAL_PRECAL))
        return;
    if (pAd->E2pAccessMode != E2P_FLASH_MODE && pAd->E2pAccessMode != E2P_BIN_MODE)
        return clear_pre_calibration_flag(pAd, flags);
    if (rlmCalCacheDone(pAd->rlmCalCache))
        return;

    u8 *&buffer = pAd->PreCalReStoreBuffer;
    if (!buffer && os_alloc_mem_suspend(pAd, &buffer, CAL_PRECAL_SIZE) != STATUS_OK) {
        LOG(LOG_HW, LOG_OFF, "\33[42m %s : Not enough memory for pre-cal restored buffer!!\33[m\n",
            "NICReadEEPROMParameters");
        return;
    }
    const u32 length = load_pre_calibration(pAd, buffer);
    const bool has_results = std::any_of(buffer, buffer + length, [](u8 byte) { return byte != 0 && byte != 0xFF; });
    if (has_results && QlCmdPreCalReStoreProc(pAd, {buffer, length}) == STATUS_OK)
        return;
    clear_pre_calibration_flag(pAd, flags);
    LOG(LOG_HW, LOG_OFF, "Reset EEPROM 0x52[2] bit, Let FW do On-line Calibration\n");
}

Status add_eeprom_calibration_flags(VSMP_ADAPTER *pAd, u16 flags)
{
    const u16 raised = read_eeprom_word(pAd, E2P_CAL_FLAGS) | flags;
    LOG(LOG_BF, LOG_OFF, "raised E2P 0x52 = %x\n", raised);
    if (const Status status = pAd->chipOps.eewrite ? pAd->chipOps.eewrite(pAd, E2P_CAL_FLAGS, raised) : STATUS_OK;
        status != STATUS_OK)
        return status;
    return pAd->E2pAccessMode != E2P_BIN_MODE || vsmp_ee_write_to_bin(pAd) ? STATUS_OK : STATUS_FAIL;
}

static void restore_pa_trim(VSMP_ADAPTER *pAd, u16 flags)
{
    constexpr u32 PA_TRIM = 0;
    if ((flags & E2P_CAL_PA_TRIM) && QlCmdCalReStoreFromFileProc(pAd, PA_TRIM) != STATUS_OK)
        LOG(LOG_HW, LOG_OFF, "\33[41m%s : Fail to restore PA data!!\33[m\n", "NICReadEEPROMParameters");
}

void FreeCalibrationBuffers(VSMP_ADAPTER *pAd)
{
    for (u8 **buffer : {&pAd->CalDcocBuffer, &pAd->CalDpdBuffer1, &pAd->CalDpdBuffer2, &pAd->PreCalReStoreBuffer,
                        &pAd->PreCalStoreBuffer}) {
        if (*buffer)
            os_free_mem(*buffer);
        *buffer = nullptr;
    }
    pAd->bDCOCReloaded = pAd->bDPDReloaded = FALSE;
}

// --- MAC address -------------------------------------------------------------------------------------------------
static void load_permanent_mac_address(VSMP_ADAPTER *pAd)
{
    u8 addr[ADDR_LEN];
    LOG(LOG_HW, LOG_TRACE, "Initialize MAC Address from E2PROM \n");
    for (u16 i = 0; i < ADDR_LEN; i += 2) {
        const u16 word = read_eeprom_word(pAd, E2P_MAC_ADDRESS + i);
        addr[i] = u8(word);
        addr[i + 1] = u8(word >> 8);
    }
    if (addr[0] == 0xFF) // the address was never programmed
        addr[0] = previous_or_random_mac_byte(pAd, addr, 0);
    addr[0] &= 0xFE; // clears the group bit, which only group addresses have
    os_move_mem(pAd->PermanentAddress, addr, ADDR_LEN);
    LOG(LOG_HW, LOG_TRACE, "E2PROM MAC: =%pM\n", addr);
}

static void set_current_mac_address(VSMP_ADAPTER *pAd, const char *mac)
{
    u8 addr[ADDR_LEN];
    if (pAd->bLocalAdminMAC) {
        LOG(LOG_HW, LOG_TRACE, "Use the MAC address what is assigned from Configuration file(.dat). \n");
    } else if (mac && parse_unicast_mac(mac, addr)) {
        os_move_mem(pAd->CurrentAddress, addr, ADDR_LEN);
        LOG(LOG_HW, LOG_TRACE, "Use the MAC address what is assigned from Moudle Parameter. \n");
    } else {
        os_move_mem(pAd->CurrentAddress, pAd->PermanentAddress, ADDR_LEN);
        LOG(LOG_HW, LOG_TRACE, "Use the MAC address what is assigned from EEPROM. \n");
    }
}

// --- antennas and region -----------------------------------------------------------------------------------------
static u8 limit_stream_count(u8 configured, u8 available)
{
    return configured && configured <= available ? configured : available;
}

// Limits the TX and RX streams of each BSS to the antenna paths of its band.
static void limit_streams_to_antennas(VSMP_ADAPTER *pAd)
{
    const bool dbdc = pAd->CommonCfg.dbdc_mode;
    const char *text = dbdc ? "%s() wdev=%d: Swap TX/RX Stream number to (%d,%d) since DBDC_MODE EN\n"
                            : "%s() wdev=%d: Tx Stream = %d, RxStream = %d\n";
    for (u32 i = 0; i < std::min<u32>(pAd->chipCap.bcn_slot_num, MAX_MBSSID_NUM); i++) {
        WDEV *wdev = &pAd->ApCfg.MBSSID[i].wdev;
        const u8 band = wdev->PhyMode & WMODE_5G ? 1 : 0;
        const u8 tx = limit_stream_count(wlan_config_get_tx_stream(wdev), tx_path_num_of_band(pAd, band));
        const u8 rx = limit_stream_count(wlan_config_get_rx_stream(wdev), rx_path_num_of_band(pAd, band));
        wlan_config_set_tx_stream(wdev, tx);
        wlan_config_set_rx_stream(wdev, rx);
        LOG(LOG_CFG, LOG_TRACE, text, "NICReadEEPROMParameters", i, tx, rx);
    }
}

static void apply_eeprom_antennas_and_region(VSMP_ADAPTER *pAd)
{
    constexpr u16 AUTO_TX_AGC = 0x2;
    constexpr u8 RF_IC_TYPE_QL5290 = 25;
    pAd->Antenna = read_eeprom_word(pAd, E2P_ANTENNA);
    pAd->NicConfig = read_eeprom_word(pAd, E2P_NIC_CONFIG);
    pAd->EepromCountryRegion = read_eeprom_word(pAd, E2P_COUNTRY_REGION);
    LOG(LOG_HW, LOG_OFF, "Country Region from e2p = %x\n", pAd->EepromCountryRegion);
    if (pAd->chipOps.AntennaDefaultReset)
        pAd->chipOps.AntennaDefaultReset(pAd, &pAd->Antenna);
    limit_streams_to_antennas(pAd);

    if (pAd->NicConfig == 0xFFFF)
        pAd->NicConfig = 0;
    pAd->CommonCfg.AutoTxAgc2G = pAd->CommonCfg.AutoTxAgc5G = pAd->NicConfig & AUTO_TX_AGC ? TRUE : FALSE;
    pAd->RfIcType = RF_IC_TYPE_QL5290;
    LOG(LOG_HW, LOG_TRACE, "%s(): RxPath = %d, TxPath = %d, RfIcType = %d\n", "NICReadEEPROMParameters",
        pAd->Antenna & 0xF, pAd->Antenna >> 4 & 0xF, pAd->RfIcType);
}

// --- loading the image -------------------------------------------------------------------------------------------
static void vsmp_read_txpwr_from_eeprom(VSMP_ADAPTER *pAd)
{
    LOG(LOG_HW, LOG_OFF, "%s(%d): Don't Support this now!\n", __func__, __LINE__);
    VSMPReadTxPwrPerRate(pAd);
    InitSkuRateDiffTable(pAd);
}

static void apply_calibration_and_dfs_settings(VSMP_ADAPTER *pAd)
{
    restore_pre_calibration(pAd, read_calibration_flags(pAd));
    restore_pa_trim(pAd, read_calibration_flags(pAd));
    DfsSetCalibration(pAd, pAd->DfsParameter.DfsCalibration);
    DFsSetFalseAlarmPrevent(pAd, pAd->DfsParameter.DfsFalseAlarmPrevent);
}

static void load_radio_and_led_settings(VSMP_ADAPTER *pAd)
{
    apply_eeprom_antennas_and_region(pAd);
    vsmp_read_led_setting_from_eeprom(pAd);
    vsmp_read_txpwr_from_eeprom(pAd);
}

Status NICReadEEPROMParameters(VSMP_ADAPTER *pAd, const char *mac)
{
    LOG(LOG_HW, LOG_TRACE, "%s()-->\n", __func__);
    pAd->e2p_load_failed = FALSE;
    if (pAd->chipOps.eeinit) {
        LOG(LOG_HW, LOG_OFF, "%s():Calling eeinit\n", __func__);
        pAd->chipOps.eeinit(pAd);
    }
    if (pAd->e2p_load_failed)
        return STATUS_NO_RESOURCE;
    apply_calibration_and_dfs_settings(pAd);

    load_permanent_mac_address(pAd);
    set_current_mac_address(pAd, mac);
    const u16 version = read_eeprom_word(pAd, E2P_VERSION);
    pAd->EepromVersion = u16(version << 8 | version >> 8);
    LOG(LOG_HW, LOG_TRACE, "E2PROM: Version = %d, FAE release #%d\n", version >> 8, version & 0xFF);

    load_radio_and_led_settings(pAd);
    LOG(LOG_HW, LOG_TRACE, "%s: board type = %d\n", __func__, read_eeprom_word(pAd, E2P_ANTENNA) >> 12 & 3);
    LOG(LOG_HW, LOG_TRACE, "<--%s()\n", __func__);
    return STATUS_OK;
}
