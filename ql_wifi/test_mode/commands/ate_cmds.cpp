#include "ql_wifi/test_mode/commands/ate_cmds.h"

#include "ql_wifi/embedded/common/commands/priv_cmd.h"
#include "ql_wifi/hw_ctrl/access/chip_setup.h"
#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/mcu/cmd_test.h"
#include "ql_wifi/mcu/cmd_wtbl.h"
#include "ql_wifi/os/linux/file.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/ate_log.h"
#include "ql_wifi/test_mode/ate_radio.h"
#include "ql_wifi/test_mode/ate_tx.h"
#include "ql_wifi/test_mode/commands/ate_args.h"

#include <algorithm>

#define ECHO(...) LOG(LOG_BF, LOG_OFF, __VA_ARGS__)
#define REFUSE(...) LOG(LOG_BF, LOG_ERROR, __VA_ARGS__)

bool ate_run_command_text(VSMP_ADAPTER *pAd, char *commands)
{
    return run_set_commands(pAd, all_command_files(), commands) == 0;
}

ADDRESS_TEXT format_address(const u8 *a)
{
    ADDRESS_TEXT address;
    os_format(address.text, "%.2x:%.2x:%.2x:%.2x:%.2x:%.2x", a[0], a[1], a[2], a[3], a[4], a[5]);
    return address;
}

// --- commands with one number, for the band of the interface --------------------------------------------------------
namespace {

struct NUMBER_ROW {
    const char *keyword, *name;
    const char *line; // log line with `name` and the command's text. Null: nothing is logged
    Status (*apply)(VSMP_ADAPTER *, u32 number, u8 band);
    u32 mask = ~0u, most = ~0u;
    // Error line with `name` and the number, for a number above `most`. If `missing` is not null, the same line is
    // logged when apply() fails.
    const char *refusal = nullptr;
    const char *missing = nullptr; // error line for a command without text. Null: the text may be missing
};

template <auto FIELD>
Status store_band_field(VSMP_ADAPTER *pAd, u32 number, u8 band)
{
    auto &field = pAd->ATECtrl.Band[band].*FIELD;
    field = std::remove_reference_t<decltype(field)>(number);
    return STATUS_OK;
}

// Switches a power feature of the firmware on or off. type: ATE_CFG_ONOFF_*. On success, stores the new state in
// *stored.
Status set_power_feature_enabled(VSMP_ADAPTER *pAd, u32 type, u32 on, u8 band, u8 *stored = nullptr)
{
    const Status status = QL_ATESetCfgOnOff(pAd, type, u8(on), band);
    if (status == STATUS_OK && stored)
        *stored = u8(on);
    return status;
}
template <u32 TYPE>
Status set_power_feature_enabled(VSMP_ADAPTER *pAd, u32 on, u8 band)
{
    return set_power_feature_enabled(pAd, TYPE, on, band);
}

Status set_power_drop_level(VSMP_ADAPTER *pAd, u32 percent, u8 band)
{
    ECHO("%s: PowerPercentLevel = %d \n", "SetATEPowerPercentCtrl", percent);
    pAd->ATECtrl.Band[band].PowerPercent = percent;
    return QL_ATESetPowerDropLevel(pAd, percent, band);
}

Status set_tx_mode(VSMP_ADAPTER *pAd, u32 mode, u8 band)
{
    pAd->ATECtrl.Band[band].TxMode = u8(mode);
    ECHO("%s: TxMode = %x, band_idx:%u\n", "SetATETxMode", u8(mode), band);
    return STATUS_OK;
}

// Sets the slot time and the SIFS to "gap". Refused outside a test: a running access point would answer its stations
// too late.
Status set_slot_and_sifs(VSMP_ADAPTER *pAd, u32 gap, u8 band)
{
    if (!ate_running(pAd))
        return STATUS_FAIL;
    pAd->ATECtrl.Band[0].IPG = gap;
    return QL_ATESetSlotTime(pAd, gap, gap, band);
}

constexpr char UNEXPECTED[] = "%s(): Unexpected input!!\n", NO_PARAMETERS[] = "%s(): No parameters!! \n";

constexpr NUMBER_ROW kNumberCommands[] = {
    {"ATEMPSDUMP", "SetATEMPSDump", nullptr,
     [](VSMP_ADAPTER *pAd, u32 band, u8) {
         return find_ate_band(pAd, s32(band)) ? QL_SetATEMPSDump(pAd, u8(band)) : STATUS_INVALID;
     }},
    {"ATEMPSTXSTART", "SetATEMPSStart", nullptr,
     [](VSMP_ADAPTER *pAd, u32 on, u8 band) { return on ? QL_MPSTxStart(pAd, band) : QL_MPSTxStop(pAd, band); }},
    {"ATETXSTREAM", "SetATETxStream", nullptr, QlATESetTxStream},
    {"ATERXSTREAM", "SetATERxStream", nullptr, QlATESetRxPath},
    {"ATETXLEN", "SetATETxLength", "%s: TxLength = %s\n", store_band_field<&ATE_BAND_INFO::TxLength>},
    {"ATETXCNT", "SetATETxCount", "%s: TxCount = %s\n",
     [](VSMP_ADAPTER *pAd, u32 count, u8 band) { // 0: sends frames until a stop command
         return store_band_field<&ATE_BAND_INFO::TxCount>(pAd, count ? count : ~0u, band);
     }},
    {"ATEVHTNSS", "SetATEVhtNss", "%s: Nss = %s\n", store_band_field<&ATE_BAND_INFO::Nss>},
    {"ATETXSTBC", "SetATETxStbc", nullptr, store_band_field<&ATE_BAND_INFO::Stbc>, 0xFF, 1, "%s: Out of range (%d)\n"},
    {"ATETXGI", "SetATETxGi", nullptr, store_band_field<&ATE_BAND_INFO::Sgi>, 0xFF, 1, ":%s: Out of range (%d)\n"},
    {"ATETXMODE", "SetATETxMode", nullptr, set_tx_mode},
    {"ATEIPG", "SetATEIpg", "%s: IPG = %s\n", set_slot_and_sifs},
    {"ATETXFREQOFFSET", "SetATETxFreqOffset", "%s: FreqOffset = %s\n",
     [](VSMP_ADAPTER *pAd, u32 offset, u8) { return QL_ATESetTxFreqOffset(pAd, offset); }},
    {"ATEDUTYCYCLE", "set_ate_duty_cycle", "%s(): Duty cycle=%s%%\n", ql_ate_set_duty_cycle, ~0u, 100, UNEXPECTED,
     NO_PARAMETERS},
    {"ATEPKTTXTIME", "set_ate_pkt_tx_time", "%s(): Pkt Tx time=%sus\n", ql_ate_set_pkt_tx_time, ~0u, ~0u, UNEXPECTED,
     NO_PARAMETERS},

    {"ATESINGLESKU", "SetATESingleSKUEn", "%s: SKUEn = %s\n",
     [](VSMP_ADAPTER *pAd, u32 on, u8 band) {
         return set_power_feature_enabled(pAd, ATE_CFG_ONOFF_SINGLE_SKU, on, band, &pAd->TestSkuOn[band]);
     }},
    {"ATEPowerPercent", "SetATEPowerPercentEn", "%s: PowerPercentEn = %s\n",
     [](VSMP_ADAPTER *pAd, u32 on, u8 band) {
         return set_power_feature_enabled(pAd, ATE_CFG_ONOFF_POWER_PERCENT, on, band,
                                          &pAd->ATECtrl.Band[band].PowerPercentEn);
     }},
    {"ATEBFBackoff", "SetATEBFBackoffEn", "%s: BFBackoffEn = %s\n",
     [](VSMP_ADAPTER *pAd, u32 on, u8 band) {
         return set_power_feature_enabled(pAd, ATE_CFG_ONOFF_BF_BACKOFF, on, band,
                                          &pAd->ATECtrl.Band[band].BFBackoffEn);
     }},
    {"ATETempComp", "SetATETempCompEn", "%s: TempCompEn = %s\n", set_power_feature_enabled<ATE_CFG_ONOFF_TEMP_COMP>},
    {"ATETSSI", "SetATETSSIEn", "%s: TSSIEn = %s\n", set_power_feature_enabled<ATE_CFG_ONOFF_TSSI>},
    {"ATETXPOWERCTRL", "SetATETxPowerCtrlEn", "%s: TxPowerCtrlEn = %s\n",
     set_power_feature_enabled<ATE_CFG_ONOFF_TXPWR_CTRL>},
    {"ATEPowerDropLevel", "SetATEPowerPercentCtrl", nullptr, set_power_drop_level, ~0u, 100,
     "%s: Please input X which is 0~100 \n"},
};

bool run_command_row(VSMP_ADAPTER *pAd, const NUMBER_ROW &row, const char *text)
{
    const s8 band = QL_ATEGetBandIdxByIf(pAd);
    if (band < 0)
        return false;
    if (row.missing && is_null_or_empty(text)) {
        REFUSE(row.missing, row.name);
        return false;
    }
    if (row.line)
        ECHO(row.line, row.name, text_or_empty(text));
    const u32 value = u32(parse_number(text)) & row.mask;
    if (value <= row.most && row.apply(pAd, value, u8(band)) == STATUS_OK)
        return true;
    if (row.refusal && (value > row.most || row.missing))
        REFUSE(row.refusal, row.name, value);
    return false;
}

} // namespace

// --- other commands with one number ---------------------------------------------------------------------------------
static bool SetATETxSEnable(VSMP_ADAPTER *pAd, char *text)
{
    pAd->ATECtrl.TxsEnable = u8(parse_number(text));
    return true;
}

static bool SetATEDeqCnt(VSMP_ADAPTER *pAd, char *text)
{
    const u32 count = u32(parse_number(text));
    ECHO("%s: deq_cnt:%d\n", __func__, count);
    if (!count) // with 0, the TX thread would queue no frames
        return false;
    pAd->ATECtrl.TxThread.DequeueCount = count;
    return true;
}

static bool SetATEQid(VSMP_ADAPTER *pAd, char *text)
{
    u16 &queue = pAd->ATECtrl.Band[0].QueIdx;
    queue = u16(parse_number(text));
    ECHO("%s: QID:%u\n", __func__, queue);
    return true;
}

static bool SetATEBFBackoffMode(VSMP_ADAPTER *pAd, char *text)
{
    pAd->BFBackOffMode = u8(parse_number(text));
    ECHO("%s: g_BFBackOffMode = %d\n", __func__, pAd->BFBackOffMode);
    return true;
}

static bool accept_without_effect(VSMP_ADAPTER *, char *) { return true; } // old tools still send these keywords

// --- lists of values for a sequence of frames -----------------------------------------------------------------------
static bool log_mps_usage(u32 type)
{
    REFUSE("%s:[%u]Format: num_itmes:param1:param2:...\n", "SetATEMPSParam", type);
    return false;
}

// Stores a value for each item of the band's multi-packet sequence. The text "3:7:7:9" means three items with the
// values 7, 7 and 9.
static bool SetATEMPSParam(VSMP_ADAPTER *pAd, const char *text, u32 type)
{
    const s8 band = QL_ATEGetBandIdxByIf(pAd);
    if (band < 0)
        return false;
    ECHO("%s: Parm = %s\n", __func__, text_or_empty(text));
    s32 count = 0;
    parse_and_count_numbers(text, {&count, 1});
    if (count < 1 || count > s32(ATE_MAX_MPS_ITEMS))
        return log_mps_usage(type);

    s32 *items; // the number of items, then their values
    if (os_alloc_mem_suspend(pAd, &items, (u32(count) + 1) * sizeof *items) != STATUS_OK) {
        REFUSE("%s: Mem allocate fail\n", __func__);
        return log_mps_usage(type);
    }
    const u32 found = parse_and_count_numbers(text, {items, u32(count) + 1}) - 1;
    bool done = false;
    if (found >= u32(count))
        done = QL_MPSSetParm(pAd, type, u8(band), {reinterpret_cast<const u32 *>(items + 1), u32(count)}) == STATUS_OK;
    else
        REFUSE("%s: Number of items %d is not matched with number of params %d\n", __func__, count, found);
    os_free_mem(items);
    return done;
}

template <u32 TYPE>
static bool set_mps_list(VSMP_ADAPTER *pAd, char *text)
{
    return SetATEMPSParam(pAd, text, TYPE);
}

// --- commands for the logs of a test --------------------------------------------------------------------------------
static bool SetATELOGEnable(VSMP_ADAPTER *pAd, char *text)
{
    constexpr u32 entries = 2000;
    const u32 type = u32(parse_number(text));
    const bool done = QL_ATELogOnOff(pAd, type, ATE_LOG_ON, entries);
    ECHO("%s: log_type:%u, driver:%08x\n", __func__, type, pAd->ATECtrl.en_log);
    return done;
}

static bool SetATELOGDisable(VSMP_ADAPTER *pAd, char *text)
{
    return QL_ATELogOnOff(pAd, u32(parse_number(text)), ATE_LOG_OFF, 0);
}

static bool SetATELOGDump(VSMP_ADAPTER *pAd, char *text)
{
    const u32 type = u32(parse_number(text));
    if (type > ATE_LOG_TYPE_RE_CAL)
        return false;
    if (type) // no log has type 0
        QL_ATEDumpLog(pAd, type);
    ECHO("%s: log_type:%08x, driver:%08x\n", __func__, type, pAd->ATECtrl.en_log);
    return true;
}

// --- MAC settings ---------------------------------------------------------------------------------------------------
// Switches transmission or reception of the MAC. Refused outside a test: the access point could no longer send or
// receive.
static bool SetATEMACTRx(VSMP_ADAPTER *pAd, char *text)
{
    const s8 band = QL_ATEGetBandIdxByIf(pAd);
    s32 number[2] = {}; // ATE_MAC_*, then 1 for on or 0 for off
    parse_and_count_numbers(text, number, 16);
    return band >= 0 && ate_running(pAd) && QlATESetMacTxRx(pAd, u32(number[0]), u8(number[1]), u8(band)) == STATUS_OK;
}

static bool SetATERxFilter(VSMP_ADAPTER *pAd, char *text)
{
    const s8 band = QL_ATEGetBandIdxByIf(pAd);
    if (band < 0)
        return false;
    s32 number[3] = {};
    parse_and_count_numbers(text, number, 16);
    const ATE_RX_FILTER filter{
        .FrameMask = u32(number[2]), .Promiscuous = u8(number[0]), .Report = u8(number[1]), .Band = u8(band)};
    ECHO("%s: Promiscuous:%x, FrameReport:%x, filterMask:%x\n", __func__, filter.Promiscuous, filter.Report,
         filter.FrameMask);
    return QlATESetRxFilter(pAd, filter) == STATUS_OK;
}

// --- addresses and payload of test frames ---------------------------------------------------------------------------
bool ate_is_ap_station(const VSMP_ADAPTER *pAd, u8 wcid)
{
    return !ate_running(pAd) && wcid < MAX_LEN_OF_MAC_TABLE && pAd->MacTab.Content[wcid].EntryType != ENTRY_TYPE_FREE;
}

static bool parse_address(const char *text, u8 *addr)
{
    u8 read[ADDR_LEN];
    const char *rest = text ? parse_colon_mac(text, read) : nullptr;
    if (!rest || *rest)
        return false;
    os_move_mem(addr, read, ADDR_LEN);
    return true;
}

static bool SetATEDa(VSMP_ADAPTER *pAd, char *text)
{
    u8 *addr = pAd->ATECtrl.Band[0].Addr1;
    LOG(LOG_BF, LOG_TRACE, "%s: Da = %s\n", __func__, text_or_empty(text));
    if (!parse_address(text, addr))
        return false;
    LOG(LOG_BF, LOG_TRACE, "%s: (DA = %pM)\n", __func__, addr);
    // If the running access point has a station with this WCID, only the address is stored.
    if (ate_is_ap_station(pAd, ATE_TEST_PEER))
        return true;
    WtblGeneric peer{};
    os_move_mem(peer.peer_addr, addr, ADDR_LEN);
    WtblList<sizeof peer> list;
    list.add(peer);
    ate_mark_station_for_cleanup(pAd, ATE_TEST_PEER);
    return CmdExtWtblUpdate(pAd, ATE_TEST_PEER, WTBL_SET, list.bytes, u16(list.used), true) == STATUS_OK;
}

static bool SetATESa(VSMP_ADAPTER *pAd, char *text)
{
    u8 *addr = pAd->ATECtrl.Band[0].Addr3;
    ECHO("%s: Sa = %s\n", __func__, text_or_empty(text));
    if (!parse_address(text, addr))
        return false;
    LOG(LOG_BF, LOG_TRACE, "%s: (SA = %pM)\n", __func__, addr);
    // Outside a test, the address is only stored: in the firmware, it would replace the access point's address.
    return !ate_running(pAd) || QL_ATEDevInfoUpdate(pAd, 0, 0, addr) == STATUS_OK;
}

static bool SetATEBssid(VSMP_ADAPTER *pAd, char *text)
{
    u8 *addr = pAd->ATECtrl.Band[0].Addr2;
    if (!parse_address(text, addr))
        return false;
    LOG(LOG_BF, LOG_TRACE, "%s: (BSSID = %pM)\n", __func__, addr);
    return true;
}

static bool SetATEPayload(VSMP_ADAPTER *pAd, char *text)
{
    u8 byte[1];
    if (!parse_exact_colon_bytes(text, byte))
        return false;
    pAd->ATECtrl.Band[0].Payload[0] = byte[0];
    LOG(LOG_BF, LOG_TRACE, "Set_ATE_Payload_Proc (repeated pattern = 0x%2x)\n", byte[0]);
    return true;
}

static bool SetATEFixedPayload(VSMP_ADAPTER *pAd, char *text)
{
    constexpr u32 repeated = 1, random = 2;
    u32 &policy = pAd->ATECtrl.Band[0].FixedPayload;
    policy = parse_number(text) ? repeated : random;
    LOG(LOG_BF, LOG_TRACE, "%s: (Fixed Payload  = %u)\n", __func__, policy);
    return true;
}

// --- rates, powers and antennas -------------------------------------------------------------------------------------
static bool CheckMCSValid(u8 tx_mode, u8 mcs)
{
    // Valid MCS indexes of each MODE_*: bit n is 1 if MCS n is valid.
    constexpr u64 valid[] = {0xF0F, 0xFF, 0x1'FFFF'FFFF, 0x1'FFFF'FFFF, 0x3FF};
    if (tx_mode < std::size(valid))
        return mcs < 64 && valid[tx_mode] >> mcs & 1;
    REFUSE("%s: Unrecognizable Tx Mode %d\n", __func__, tx_mode);
    return false;
}

bool SetATETxMcs(VSMP_ADAPTER *pAd, char *text)
{
    ATE_BAND_INFO *band = ate_band_of_request(pAd);
    if (!band)
        return false;
    ECHO("%s: Mcs = %s\n", __func__, text_or_empty(text));
    const u8 mcs = u8(parse_number(text));
    if (!CheckMCSValid(band->TxMode, mcs)) {
        REFUSE("%s: Out of range, refer to rate table.\n", __func__);
        return false;
    }
    band->Mcs = mcs;
    return true;
}

template <u32 ANTENNA, auto SetPower>
static bool set_antenna_power_by_text(VSMP_ADAPTER *pAd, char *text)
{
    const s8 band = QL_ATEGetBandIdxByIf(pAd), power = s8(parse_number(text));
    if (band < 0)
        return false;
    ECHO("SetATETxPower%u: Power%u = %s\n", ANTENNA, ANTENNA, text_or_empty(text));
    return SetPower(pAd, ATE_TXPOWER{.Power = u32(power), .Band = u8(band)}) == STATUS_OK;
}
bool SetATETxPower0(VSMP_ADAPTER *pAd, char *text)
{
    return set_antenna_power_by_text<0, QL_ATESetTxPower0>(pAd, text);
}

bool SetATETxAntenna(VSMP_ADAPTER *pAd, char *text)
{
    constexpr s32 by_extension = 1; // in the text "1:N", N is the index of a spatial extension
    const s8 band = QL_ATEGetBandIdxByIf(pAd);
    if (band < 0)
        return false;
    if (is_null_or_empty(text)) {
        REFUSE("%s: No parameters!! \n", __func__);
        return false;
    }
    const bool has_mode = os_str_chr(text, ':');
    ECHO(has_mode ? "%s: Mode:Value = %s\n" : "%s: Ant = %s\n", __func__, text);
    s32 selection = parse_number(text);
    if (has_mode) {
        s32 number[2] = {};
        parse_and_count_numbers(text, number);
        selection = number[0] == by_extension ? s32(u32(number[1]) | 0x80000000) : pAd->ATECtrl.Band[band].TxAntennaSel;
    }
    return QL_ATESetTxAntenna(pAd, selection, u8(band)) == STATUS_OK;
}

bool SetATERxAntenna(VSMP_ADAPTER *pAd, char *text)
{
    static constexpr NUMBER_ROW row{.name = "SetATERxAntenna",
                                    .line = "%s: Ant = %s\n",
                                    .apply = QL_ATESetRxAntenna,
                                    .mask = 0xFF,
                                    .missing = "%s: No parameters!! \n"};
    return run_command_row(pAd, row, text);
}

// --- registers and the EEPROM image ---------------------------------------------------------------------------------
static bool SetATEReadRF(VSMP_ADAPTER *pAd, char *)
{
    return ShowAllRF.operation(pAd); // returns FALSE if a register could not be read
}

static constexpr u32 IMAGE_WORDS = 512;

void EEReadAll(VSMP_ADAPTER *pAd, std::span<u16, IMAGE_WORDS> words)
{
    for (u32 i = 0; i < words.size(); i++)
        vs54xx_eeprom_read16(pAd, u16(2 * i), &words[i]);
}

static bool SetATEReadE2p(VSMP_ADAPTER *pAd, char *)
{
    constexpr u32 in_line = 16;
    u16 *words;
    if (os_alloc_mem_suspend(pAd, &words, IMAGE_WORDS * sizeof *words) != STATUS_OK)
        return false;
    os_zero_mem(words, IMAGE_WORDS * sizeof *words);
    EEReadAll(pAd, std::span<u16, IMAGE_WORDS>{words, IMAGE_WORDS});
    for (u32 i = 0; i < IMAGE_WORDS; i++) {
        LOG_PIECE(LOG_BF, LOG_OFF, "%4.4x ", words[i]);
        if (i % in_line == in_line - 1)
            LOG_PIECE(LOG_BF, LOG_OFF, "\n");
    }
    os_free_mem(words);
    return true;
}

static constexpr char IMAGE_FILE[] = "/etc/wireless/VS5460AP/e2p.bin";

static bool read_eeprom_image_file(std::span<u8> image)
{
    OS_FILE file;
    if (os_file_open(&file, IMAGE_FILE, OS_FILE_RDONLY, 0)) {
        REFUSE("%s - Error opening file %s\n", "SetATELoadE2p", IMAGE_FILE);
        return false;
    }
    const s32 length = os_file_read(&file, image.data(), u32(image.size()));
    if (length != s32(image.size()))
        REFUSE("%s : error file length (=%d) in e2p.bin\n", "SetATELoadE2p", length);
    if (const int error = os_file_close(&file))
        REFUSE("--> Error %d closing %s\n", -error, IMAGE_FILE);
    return length == s32(image.size());
}

static bool SetATELoadE2p(VSMP_ADAPTER *pAd, char *text)
{
    constexpr u32 size = 1024, written = 512; // bytes: size of the file, and how many of them are written
    const s32 wanted = parse_number(text);
    ECHO("===> %s (value=%d)\n\n", __func__, wanted);
    u8 *image;
    if (os_alloc_mem_suspend(pAd, &image, size) != STATUS_OK)
        return false;
    bool done = wanted && read_eeprom_image_file({image, size});
    for (u16 at = 0; done && at < written && pAd->chipOps.eewrite; at += 2)
        done = pAd->chipOps.eewrite(pAd, at, u16(image[at] | image[at + 1] << 8)) == STATUS_OK;
    os_free_mem(image);
    ECHO("<=== %s (Ret=%d)\n", __func__, done);
    return done;
}

// --- tables of all commands -----------------------------------------------------------------------------------------
static constexpr PRIV_CMD_ENTRY kTextCommands[] = {
    {"ATEMPSPHY", set_mps_list<ATE_MPS_PARAM_PHYMODE>},
    {"ATEMPSRATE", set_mps_list<ATE_MPS_PARAM_RATE>},
    {"ATEMPSPATH", set_mps_list<ATE_MPS_PARAM_PATH>},
    {"ATEMPSLEN", set_mps_list<ATE_MPS_PARAM_PAYLOAD_LEN>},
    {"ATEMPSTXCNT", set_mps_list<ATE_MPS_PARAM_PKT_CNT>},
    {"ATEMPSTXPWR", set_mps_list<ATE_MPS_PARAM_PWR>},
    {"ATEMPSNSS", set_mps_list<ATE_MPS_PARAM_NSS>},
    {"ATEMPSPKTBW", set_mps_list<ATE_MPS_PARAM_PKT_BW>},
    {"ATELOGEN", SetATELOGEnable},
    {"ATELOGDUMP", SetATELOGDump},
    {"ATELOGDIS", SetATELOGDisable},
    {"ATEMACTRX", SetATEMACTRx},
    {"ATERXFILTER", SetATERxFilter},
    {"ATETXSENABLE", SetATETxSEnable},
    {"ATEDEQCNT", SetATEDeqCnt},
    {"ATEQID", SetATEQid},
    {"ATEDA", SetATEDa},
    {"ATESA", SetATESa},
    {"ATEBSSID", SetATEBssid},
    {"ATEPAYLOAD", SetATEPayload},
    {"ATEFIXEDPAYLOAD", SetATEFixedPayload},
    {"ATETXPOW0", SetATETxPower0},
    {"ATETXPOW1", set_antenna_power_by_text<1, QL_ATESetTxPower1>},
    {"ATETXPOW2", set_antenna_power_by_text<2, QL_ATESetTxPower2>},
    {"ATETXPOW3", set_antenna_power_by_text<3, QL_ATESetTxPower3>},
    {"ATETXANT", SetATETxAntenna},
    {"ATERXANT", SetATERxAntenna},
    {"ATETXMCS", SetATETxMcs},
    {"ATERRF", SetATEReadRF},
    {"ATELDE2P", SetATELoadE2p},
    {"ATERE2P", SetATEReadE2p},
    {"BFBackoffMode", SetATEBFBackoffMode},
    {"ADCDump", accept_without_effect},
    {"ATEINITCHAN", accept_without_effect},
    {"ATETXPOWEVAL", accept_without_effect},
    {"ATERXFER", accept_without_effect},
    {"ATEAUTOALC", accept_without_effect},
    {"ATETEMPSENSOR", accept_without_effect},
    {"ATETTR", accept_without_effect},
    {"TxStop", accept_without_effect},
    {"RxStop", accept_without_effect},
    {"EERead", accept_without_effect},
    {"EEWrite", accept_without_effect},
    {"BBPRead", accept_without_effect},
    {"BBPWrite", accept_without_effect},
};

// All rows of kNumberCommands and kTextCommands in one table.
static constexpr auto kSet = [] {
    constexpr auto numbers = commands_of<kNumberCommands>;
    std::array<PRIV_CMD_ENTRY, numbers.size() + std::size(kTextCommands)> rows{};
    std::copy(std::begin(kTextCommands), std::end(kTextCommands),
              std::copy(numbers.begin(), numbers.end(), rows.begin()));
    return rows;
}();
const COMMAND_FILE ate_cmds{.set = kSet};
