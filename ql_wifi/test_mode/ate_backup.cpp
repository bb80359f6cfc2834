#include "ql_wifi/test_mode/ate_backup.h"

#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/mcu/cmd_register.h"
#include "ql_wifi/mcu/cmd_test.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/ate_radio.h"

#include <algorithm>

// --- saved registers -----------------------------------------------------------------------------------------------

static constexpr u32 TYPE_MAC_LAST = 4, TYPE_UNKNOWN = 6;
static constexpr int INVALID_TYPE = 2, BACKUP_FULL = 3;

template <class Matches>
static ATE_BK_CR *find_backup_entry(VSMP_ADAPTER *pAd, const char *line, const char *caller, Matches matches)
{
    for (ATE_BK_CR &entry : pAd->ATECtrl.BkCr)
        if (matches(entry)) {
            LOG(LOG_BF, LOG_TRACE, line, caller, &entry - pAd->ATECtrl.BkCr);
            return &entry;
        }
    return nullptr;
}

int QlTestModeBkCr(VSMP_ADAPTER *pAd, u32 offset, u32 type)
{
    if (type == ATE_BK_TYPE_FREE || type > TYPE_UNKNOWN)
        return INVALID_TYPE;
    if (type == TYPE_UNKNOWN) {
        LOG(LOG_BF, LOG_ERROR, "%s:bk-type not supported\n", __func__);
        return 0;
    }
    // If the register is already saved, the saved value stays, because it is from before the test.
    if (find_backup_entry(pAd, "%s:update bk entry %d\n", __func__,
                          [=](const ATE_BK_CR &entry) { return entry.type == type && entry.offset == offset; }))
        return 0;
    ATE_BK_CR *entry = find_backup_entry(pAd, "%s:find emptyp bk entry %d\n", __func__,
                                         [](const ATE_BK_CR &entry) { return entry.type == ATE_BK_TYPE_FREE; });
    if (!entry)
        return BACKUP_FULL;
    if (type == ATE_BK_TYPE_HIF) {
        REG_ACCESS access{offset, 0};
        if (const int status = QlCmdMultipleMacRegAccessRead(pAd, &access, 1))
            return status;
        *entry = {.offset = offset, .value = access.Value, .type = type};
    } else if (!pAd->bRegAccessBlocked) { // a blocked access reads 0, which must not be restored
        *entry = {.offset = offset, .value = chip_read(pAd, offset), .type = type};
    }
    return 0;
}

int QlTestModeRestoreCr(VSMP_ADAPTER *pAd, u32 offset)
{
    ATE_BK_CR *entry = find_backup_entry(pAd, "%s:find entry %d\n", __func__, [=](const ATE_BK_CR &entry) {
        return entry.type != ATE_BK_TYPE_FREE && entry.offset == offset;
    });
    if (!entry)
        return ATE_BK_NOT_SAVED;
    int status = 0;
    if (entry->type > TYPE_MAC_LAST)
        status = CmdIOWrite32(pAd, entry->offset, entry->value);
    else
        chip_write(pAd, entry->offset, entry->value);
    if (status == 0)
        entry->type = ATE_BK_TYPE_FREE;
    return status;
}

// --- settings of the firmware --------------------------------------------------------------------------------------
namespace {

constexpr u8 NOT_PER_BAND = 0xFF;

struct FUNCTION_ROW {
    u8 function;
    u8 band_param; // index of the command's parameter that contains the band, or NOT_PER_BAND
    // Value of the setting while no test runs. To restore the setting, the test command is sent with this value as its
    // first parameter. Not used if the row has a function "restore".
    u8 default_value;
    // Restores the setting. Null: the test command with default_value restores it.
    int (*restore)(VSMP_ADAPTER *, u8 band) = nullptr;
};

// enable_all_rx_paths() enables all receive paths of the band, and enable_all_tx_streams() all transmit streams. The
// start of the access point then selects the paths and streams that it uses.
int enable_all_rx_paths(VSMP_ADAPTER *pAd, u8 band) { return QlATESetRxPath(pAd, ate_path_mask_per_band(pAd), band); }
int enable_all_tx_streams(VSMP_ADAPTER *pAd, u8 band)
{
    return QlATESetTxStream(pAd, u32(std::popcount(ate_path_mask_per_band(pAd))), band);
}

constexpr FUNCTION_ROW kFunctions[] = {
    {ATE_RX_PATH, 1, 0, enable_all_rx_paths},
    {ATE_TX_STREAM, 1, 0, enable_all_tx_streams},
    {ATE_TSSI, 1, TRUE},
    {ATE_DPD, 1, TRUE},
    {ATE_TEMP_COMP, 1, TRUE},
    {ATE_RX_FILTER_LEN, 1, FALSE},
    {ATE_SET_FREQ_OFFSET, NOT_PER_BAND, 0,
     [](VSMP_ADAPTER *pAd, u8) { return QlCmdSetFreqOffset(pAd, pAd->ATECtrl.BkFreqOffset); }},
    {ATE_ANTENNA_PORT, NOT_PER_BAND, 0},
    {ATE_SLOT_TIME, 6, 0, [](VSMP_ADAPTER *pAd, u8 band) { return AsicResendSlotTime(pAd, band); }},
    {ATE_TXPWR_CTRL, NOT_PER_BAND, TRUE},
    {ATE_BK_CLOCKS, NOT_PER_BAND, 0, [](VSMP_ADAPTER *pAd, u8) { return QlCmdClockSwitchDisable(pAd, FALSE); }},
};
static_assert(std::size(kFunctions) <= 8 * sizeof(ATE_BAND_INFO::ChangedFunctions));

int restore_fw_setting(VSMP_ADAPTER *pAd, const FUNCTION_ROW &row, u8 band)
{
    if (row.restore)
        return row.restore(pAd, band);
    CMD_ATE_TEST test{.testing = ate_running(pAd), .function = row.function, .param = {row.default_value}};
    if (row.band_param != NOT_PER_BAND)
        test.param[row.band_param] = band;
    return QlCmdATETest(pAd, test);
}

} // namespace

void ate_track_fw_setting(VSMP_ADAPTER *pAd, u8 function, std::span<const u8> param)
{
    const auto row = std::find_if(std::begin(kFunctions), std::end(kFunctions),
                                  [function](const FUNCTION_ROW &row) { return row.function == function; });
    if (!ate_running(pAd) || row == std::end(kFunctions))
        return;
    const u8 band = row->band_param == NOT_PER_BAND ? u8(0) : param[row->band_param];
    if (band < HDEV_BAND_NUM)
        pAd->ATECtrl.Band[band].ChangedFunctions |= u16(1 << (row - kFunctions));
}

int ate_restore_fw_settings(VSMP_ADAPTER *pAd)
{
    int status = 0;
    for (u8 band = 0; band < HDEV_BAND_NUM; band++) {
        u16 &changed = pAd->ATECtrl.Band[band].ChangedFunctions;
        for (u32 i = 0; i < std::size(kFunctions); i++)
            if (changed >> i & 1)
                status = first_failure(
                    status, send_with_one_retry([=] { return restore_fw_setting(pAd, kFunctions[i], band); }));
        changed = 0;
    }
    return status;
}
