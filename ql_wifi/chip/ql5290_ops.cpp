#include "ql_wifi/chip/ql5290_ops.h"

#include "ql_wifi/chip/ql5290_images.h"
#include "ql_wifi/chip/ql5290_scs.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_efuse.h"
#include "ql_wifi/embedded/common/modes/ht.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/embedded/common/start_stop/ser.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/hw_ctrl/access/chip_setup.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_mac.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mcu/cmd_eeprom.h"
#include "ql_wifi/mcu/fw_debugger.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/pci.h"

namespace {

// Builds the default EEPROM image of a card: chip ID, MAC address, and four transmit and four receive paths.
constexpr std::array<u8, EEPROM_SIZE> default_eeprom_image(u8 card)
{
    std::array<u8, EEPROM_SIZE> image{};
    const u8 head[] = {0x90, 0x52, 0x00, 0x00, 0x00, 0x51, 0x4C, 0x52, 0x9E, u8(0x10 * (card + 1))};
    for (u32 i = 0; i < sizeof(head); i++)
        image[i] = head[i];
    image[0x34] = 0x44;
    return image;
}
constexpr std::array<u8, EEPROM_SIZE> QL5290_E2PImage1_ePAeLNA = default_eeprom_image(0);
constexpr std::array<u8, EEPROM_SIZE> QL5290_E2PImage2_ePAeLNA = default_eeprom_image(1);
constexpr std::array<u8, EEPROM_SIZE> QL5290_E2PImage3_ePAeLNA = default_eeprom_image(2);

struct DefaultImage {
    const u8 *image;
    const char *note, *file;
};
constexpr DefaultImage kDefaultImages[] = {
    {QL5290_E2PImage1_ePAeLNA.data(), "Use 1st ePAeLNA default bin.", "/etc/wlan/QL5290E_EEPROM1.bin"},
    {QL5290_E2PImage2_ePAeLNA.data(), "Use 2nd ePAeLNA default bin.", "/etc/wlan/QL5290E_EEPROM2.bin"},
    {QL5290_E2PImage3_ePAeLNA.data(), "Use 3rd ePAeLNA default bin.", "/etc/wlan/QL5290E_EEPROM3.bin"},
};

// Offsets of the factory calibration, both in the EEPROM image and in the eFuse. If the eFuse contains a 0 at one of
// the first 70 offsets (kNeverBlank), the chip was not calibrated in the factory.
constexpr u16 kCalFreeOffsets[] = {
    0x53,  0x54,  0x55,  0x56,  0x57,  0x5C,  0x5D,  0x62,  0x63,  0x68,  0x69,  0x6E,  0x6F,  0x73,
    0x74,  0x78,  0x79,  0x82,  0x83,  0x87,  0x88,  0x8C,  0x8D,  0x91,  0x92,  0x96,  0x97,  0x9B,
    0x9C,  0xA0,  0xA1,  0xAA,  0xAB,  0xAF,  0xB0,  0xB4,  0xB5,  0xB9,  0xBA,  0xF4,  0xF7,  0xFF,
    0x140, 0x141, 0x145, 0x146, 0x14A, 0x14B, 0x154, 0x155, 0x159, 0x15A, 0x15E, 0x15F, 0x163, 0x164,
    0x168, 0x169, 0x16D, 0x16E, 0x172, 0x173, 0x17C, 0x17D, 0x181, 0x182, 0x186, 0x187, 0x18B, 0x18C,
    0x118, 0x1B5, 0x1B6, 0x1B7, 0x3AC, 0x3AD, 0x3AE, 0x3AF, 0x3B0, 0x3B1, 0x3B2,
};
constexpr std::span<const u16> kNeverBlank{kCalFreeOffsets, 70};
static_assert(std::size(kCalFreeOffsets) == 81);

// Returns STATUS_FAIL if no eFuse block contains the offset, and EFUSE_NO_ANSWER if the firmware doesn't answer.
Status read_efuse_byte(VSMP_ADAPTER *pAd, u16 offset, u8 *value)
{
    u16 word = 0;
    const Status status = vsmp_ee_efuse_read16(pAd, offset & ~1, &word);
    if (status == STATUS_OK)
        *value = u8(offset & 1 ? word >> 8 : word);
    return status;
}

constexpr u32 BUFFER_MODE_START = 0x34; // offset in the EEPROM image at which the part for the firmware begins

constexpr u16 EEPROM_ANTENNA = 0x34;
constexpr u16 EEPROM_DBDC_PATHS = 0x12E; // offset of a word whose high byte contains the path counts of both bands
constexpr u8 RF_IC_TYPE_QL5290 = 25;

constexpr u32 HEART_BEAT_ROUNDS = 250; // number of 100 ms ticks between two checks
constexpr u32 REG_N9_HEART_BEAT = 0xC2EC;
constexpr u32 CR4_HEART_BEAT = 0x82000200; // address on the chip's internal bus

bool detect_lost_heartbeat(u32 *seen, u32 now)
{
    if (*seen == ~now)
        return true;
    *seen = *seen == now ? ~now : now;
    return false;
}

// Clears the driver's record of settings that were programmed during the last open, because the chip has lost them.
void clear_cached_chip_state(VSMP_ADAPTER *pAd)
{
    flags_clear(&pAd->OpStatusFlags, OP_STATUS_SHORT_SLOT | OP_STATUS_SHORT_SLOT_BAND1);
    pAd->ExtMbssOffsetBitmap = pAd->ExtTtttOffsetBitmap = 0;
    os_zero_mem(&pAd->HeartBeat, sizeof(pAd->HeartBeat));
    pAd->StaRecTotal = pAd->StaRecIdx = 0;
    os_zero_mem(pAd->StaRecHistory, sizeof(pAd->StaRecHistory));
}

void handle_lost_heartbeat(VSMP_ADAPTER *pAd, CMDQ_ELEM *cmd)
{
    const char *reason = reinterpret_cast<const char *>(cmd->data);
    show_fdb_n9_log(pAd, nullptr);
    show_fdb_cr4_log(pAd, nullptr);
    ser_sys_reset(reason);
}

} // namespace

const u8 *ql5290_get_default_bin_image(VSMP_ADAPTER *pAd)
{
    const u32 card = multi_inf_get_idx(pAd);
    if (card < std::size(kDefaultImages)) {
        LOG(LOG_HW, LOG_OFF, kDefaultImages[card].note);
        return kDefaultImages[card].image;
    }
    LOG(LOG_HW, LOG_OFF, "Use the default ePAeLNA bin image!");
    return kDefaultImages[0].image;
}

const char *ql5290_get_default_bin_image_file(VSMP_ADAPTER *pAd)
{
    const u32 card = multi_inf_get_idx(pAd);
    if (card < std::size(kDefaultImages)) {
        LOG(LOG_HW, LOG_OFF, "Use %dst %s default bin.", card + 1, kDefaultImages[card].file);
        return kDefaultImages[card].file;
    }
    LOG(LOG_HW, LOG_OFF, "Use the default %s bin image!", kDefaultImages[0].file);
    return kDefaultImages[0].file;
}

void ql5290_use_built_in_firmware(VSMP_ADAPTER *pAd)
{
    const bool is_e1 = u8(pAd->FwVersion) == 0;
    const std::span<const u8> patch = is_e1 ? ql5290_rom_patch_e1 : ql5290_rom_patch;
    const std::span<const u8> n9 = is_e1 ? ql5290_fw_n9_e1 : ql5290_fw_n9;
    CHIP_CAP &cap = pAd->chipCap;
    cap.rom_patch_image = patch.data();
    cap.rom_patch_len = patch.size();
    cap.fw_image = n9.data();
    cap.fw_len = n9.size();
    cap.cr4_fw_image = ql5290_fw_cr4.data();
    cap.cr4_fw_len = ql5290_fw_cr4.size();
}

void ql5290_fw_prepare(VSMP_ADAPTER *pAd)
{
    const u8 revision = pAd->FwVersion;
    LOG(LOG_HW, LOG_OFF, "%s():FW(%x), HW(%x), CHIPID(%x))", __func__, revision, pAd->MACVersion, pAd->ChipID);
    if (revision == CHIP_REV_E3)
        LOG(LOG_HW, LOG_OFF, "%s(%d): QL5290_E3, USE E3 patch and ram code binary image", __func__, __LINE__);
    else if (revision)
        LOG(LOG_HW, LOG_OFF, "%s(%d): Default use QL5290_E3, USE E3 patch and ram code binary image", __func__,
            __LINE__);
    else
        LOG(LOG_HW, LOG_OFF, "%s(%d): QL5290_E1, USE E1 patch and ram code binary image", __func__, __LINE__);

    ql5290_use_built_in_firmware(pAd);
    pAd->chipCap.fw_bin_file_name = "";
    clear_cached_chip_state(pAd);
}

void ql5290_init_mac_cr(VSMP_ADAPTER *pAd)
{
    for (const u32 bits : {0x82000000u, 0x41000000u}) { // enable the 2x and 1x clocks of MAC D0, then those of MAC D1
        reg_update(pAd, 0x20200, bits, bits);
        LOG(LOG_HW, LOG_TRACE,
            bits & 0x80000000 ? "%s: MAC D0 2x 1x initial(val=%x)" : "%s: MAC D1 2x 1x initial(val=%x)", __func__,
            reg_read(pAd, 0x20200));
    }

    const bool extra = pAd->chipCap.asic_feature_flags & ASIC_CAP_MAC_CR_EXTRA;
    reg_update(pAd, 0x21800, 0x00EC0000, extra ? 0x004C0000 : 0);
    if (extra)
        reg_update(pAd, 0x21804, 0x8000, 0x8000);

    constexpr u32 TMAC_TRCR0 = 0x2109C, TMAC_TRCR1 = 0x21070;
    reg_update(pAd, TMAC_TRCR0, 0xF0000000, 0x80000000);
    const u32 trcr = reg_read(pAd, TMAC_TRCR0);
    LOG(LOG_HW, LOG_OFF, "%s(): TMAC_TRCR0=0x%x", __func__, trcr);
    reg_write(pAd, TMAC_TRCR1, trcr);
    LOG(LOG_HW, LOG_OFF, "%s(): TMAC_TRCR1=0x%x", __func__, reg_read(pAd, TMAC_TRCR1));

    constexpr struct {
        u32 reg, mask, value;
    } rows[] = {
        {0x20A70, ~0u, 0x04B00496}, {0x20B70, ~0u, 0x04B00496}, {0x210F4, 0x6303F, 0x6303F},
        {0x21880, 0x40, 0},         {0x11900, 0x300, 0x200},    {0x11D00, 0x300, 0x200},
    };
    for (const auto &row : rows)
        reg_update(pAd, row.reg, row.mask, row.value);

    constexpr u32 RTS_THRESHOLD = 0x20A5C;
    if (is_early_revision(pAd) && pAd->CommonCfg.dbdc_mode) {
        reg_write(pAd, RTS_THRESHOLD, 0xFE0FFFFF); // highest thresholds: no frame is sent with RTS
    } else {
        reg_write(pAd, RTS_THRESHOLD, 3 << 25 | 1000); // 3 packets, 1000 bytes
        reg_update(pAd, 0x20AFC, 8, 8);
    }
    ql5290_scs_write_thresholds(pAd);
}

void QL5290BBPInit(VSMP_ADAPTER *pAd)
{
    const COMMON_CONFIG &cfg = pAd->CommonCfg;
    LOG(LOG_HW, LOG_ERROR, "%s():BBP Initialization.....", __func__);
    for (u32 band = 0; band < HDEV_BAND_NUM; band++)
        LOG(LOG_HW, LOG_ERROR,
            "\tBand %d: valid=%d, isDBDC=%d, Band=%d, CBW=%d, CentCh/PrimCh=%d/%d, prim_ch_idx=%d, txStream=%d", band,
            band == 0 || cfg.dbdc_mode, cfg.dbdc_mode, band, pAd->pHdevCfg->PhyCtrl[band].RadioCtrl.Bw,
            cfg.CentralChannel, cfg.Channel, 0, pAd->Antenna >> 4 & 0xF);
    LOG(LOG_HW, LOG_ERROR, "%s() todo ", __func__);
}

void ql5290_rf_init(VSMP_ADAPTER *) {}

void ql5290_bbp_adjust(VSMP_ADAPTER *pAd, u8 channel)
{
    COMMON_CONFIG &cfg = pAd->CommonCfg;
    const bool is_5g = is_5g_channel(channel);
    const u8 rf_cap = is_5g ? RF_CAP_5G : RF_CAP_2G;
    if (!HcIsRfSupport(pAd, rf_cap))
        return;

    u8 bw = BW_20, ext_cha = EXT_CHA_NONE;
    if (!get_ht_cent_ch(pAd, &bw, &ext_cha, channel)) {
        bw = BW_20;
        ext_cha = EXT_CHA_NONE;
        cfg.CentralChannel = channel;
    }
    if (HcGetPhyModeByRf(pAd, rf_cap) & WMODE_AC && is_5g && bw == BW_40 && cfg.vht_bw != VHT_BW_20_40M &&
        cfg.vht_cent_ch != cfg.CentralChannel) {
        freq_cfg_adjust(HT_BW_40M, cfg.vht_bw, &bw);
        cfg.vht_cent_ch = vht_cent_ch_freq(channel, cfg.vht_bw);
    }

    LOG(LOG_HW, LOG_OFF, "%s():rf_bw=%d, ext_ch=%d, PrimCh=%d, HT-CentCh=%d, VHT-CentCh=%d", __func__, bw, ext_cha,
        channel, cfg.CentralChannel, cfg.vht_cent_ch);
    HcBbpSetBwByChannel(pAd, bw, channel);
    LOG(LOG_HW, LOG_TRACE, "%s() : %s, ChannelWidth=%d, Channel=%d, ExtChanOffset=%d ", __func__, get_bw_str(bw), bw,
        channel, ext_cha);
}

void ql5290_antenna_default_reset(VSMP_ADAPTER *pAd, u16 *antenna)
{
    const u8 paths_max = pAd->chipCap.max_path_num;
    // A count of 0, or one above the maximum, means all paths.
    const auto limited = [paths_max](u8 paths) { return paths && paths < paths_max ? paths : paths_max; };
    u16 word = 0;
    vs54xx_eeprom_read16(pAd, EEPROM_ANTENNA, &word);
    const u8 tx_paths = limited(word >> 4 & 0xF), rx_paths = limited(word & 0xF);
    *antenna = u16(tx_paths << 4 | rx_paths);
    pAd->RfIcType = RF_IC_TYPE_QL5290;
    LOG(LOG_HW, LOG_ERROR, "%s(): TxPath = %d, RxPath = %d", __func__, tx_paths, rx_paths);

    // When both bands run at the same time, each uses two of the chip's four paths. A band uses only one path if its
    // count in the EEPROM is 1, or if the chip has fewer than four.
    u16 shares = 0;
    if (paths_max == 4)
        vs54xx_eeprom_read16(pAd, EEPROM_DBDC_PATHS, &shares);
    const auto share = [paths_max, shares](u32 bit) -> u8 {
        const u8 paths = shares >> (8 + bit) & 3;
        return paths_max < 4 || paths == 1 ? 1 : 2;
    };
    for (u32 band = 0; band < HDEV_BAND_NUM; band++) {
        pAd->DbdcRxPath[band] = share(4 * band);
        pAd->DbdcTxPath[band] = share(4 * band + 2);
    }
    LOG(LOG_HW, LOG_ERROR, "%s(): DBDC 2G TxPath = %d, 2G RxPath = %d", __func__, pAd->DbdcTxPath[0],
        pAd->DbdcRxPath[0]);
    LOG(LOG_HW, LOG_ERROR, "%s(): DBDC 5G TxPath = %d, 5G RxPath = %d", __func__, pAd->DbdcTxPath[1],
        pAd->DbdcRxPath[1]);
}

u8 ql5290_get_rf_ic_by_band(VSMP_ADAPTER *, u32 band)
{
    if (band >= HDEV_BAND_NUM)
        return RF_CAP_2G | RF_CAP_5G;
    return band == 0 ? RF_CAP_2G : RF_CAP_5G;
}

bool ql5290_check_is_cal_free_ic(VSMP_ADAPTER *pAd)
{
    for (const u16 offset : kNeverBlank) {
        u8 value = 0;
        if (read_efuse_byte(pAd, offset, &value) != STATUS_OK || value == 0)
            return false;
    }
    return true;
}

// Copies the factory calibration from the eFuse to the EEPROM image, completely or not at all. Stops as soon as the
// firmware doesn't answer, since waiting for each byte would take minutes.
bool ql5290_cal_free_data_get(VSMP_ADAPTER *pAd)
{
    LOG(LOG_HW, LOG_TRACE, "%s", __func__);
    u8 values[std::size(kCalFreeOffsets)];
    for (u32 i = 0; i < std::size(values); i++) {
        // this byte stays as it is if the eFuse has no block for its offset
        values[i] = pAd->e2p_buffer[kCalFreeOffsets[i]];
        if (read_efuse_byte(pAd, kCalFreeOffsets[i], &values[i]) == EFUSE_NO_ANSWER)
            return false;
    }
    for (u32 i = 0; i < std::size(values); i++)
        pAd->e2p_buffer[kCalFreeOffsets[i]] = values[i];
    return true;
}

Status ql5290_check_cal_free_merge(VSMP_ADAPTER *pAd)
{
    for (const u16 offset : kCalFreeOffsets) {
        u8 value = 0;
        const Status status = read_efuse_byte(pAd, offset, &value);
        if (status != STATUS_OK)
            return status;
        if (value != pAd->e2p_buffer[offset])
            return STATUS_FAIL;
    }
    return STATUS_OK;
}

void ql5290_fill_efuse_buffer(VSMP_ADAPTER *pAd, void *payload)
{
    CMD_EFUSE_BUFFER_MODE *buffer = static_cast<CMD_EFUSE_BUFFER_MODE *>(payload);
    buffer->length = sizeof(buffer->content);
    os_move_mem(buffer->content, pAd->e2p_buffer + BUFFER_MODE_START, sizeof(buffer->content));
}

// Checks every 25 s whether the heartbeat counters of both processors still change. A processor whose counter is
// unchanged in two checks in a row has stopped. The command thread then prints the firmware's logs: this function runs
// in the 100 ms tick, and must not wait for the chip.
void ql5290_heart_beat_check(VSMP_ADAPTER *pAd)
{
    HEART_BEAT &beat = pAd->HeartBeat;
    if (beat.Stopped || pAd->Mlme.PeriodicRound % HEART_BEAT_ROUNDS)
        return;

    const bool n9 = detect_lost_heartbeat(&beat.N9, reg_read(pAd, REG_N9_HEART_BEAT));
    const bool cr4 = detect_lost_heartbeat(&beat.Cr4, chip_read(pAd, CR4_HEART_BEAT));
    if (!n9 && !cr4)
        return;

    constexpr char reasons[][32] = {"CR4 heart beat stop!!\n", "N9 heart beat stop!!\n",
                                    "N9 and CR4 heart beat stop!!\n"};
    const char(&reason)[32] = reasons[n9 + (n9 && cr4)];
    beat.Stopped = 1;
    LOG(LOG_HW, LOG_OFF, "[%s]:%s", VsmpOsGetNetDevName(pAd->net_dev), reason);
    // If there is no memory for this command, only the firmware's log is missing.
    ignore_failure(VSEnqueueInternalCmd(pAd, CMDTHREAD_HEART_BEAT_LOST, reason, sizeof(reason)));
}

const CMD_HDLR_ROW ql5290_commands[] = {{CMDTHREAD_HEART_BEAT_LOST, handle_lost_heartbeat}, {CMDTHREAD_END}};
