// Private "show" commands for the state of carrier sense, airtime, error recovery and beacons.
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/start_stop/ser.h"
#include "ql_wifi/embedded/common/tasks/irq.h"
#include "ql_wifi/embedded/tx_rx/rx_dispatch.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/mac/mib.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

namespace {

bool show_wtbl_state(VSMP_ADAPTER *pAd, char *)
{
    HcWtblRecDump(pAd);
    return true;
}

// --- smart carrier sense --------------------------------------------------------------------------------------------
void print_smart_carrier_sense(const SMART_CARRIER_SENSE_CTRL &scs, u32 band)
{
#define ROW(text, ...) LOG(LOG_RX, LOG_OFF, text, band, __VA_ARGS__)
    const auto cck_dbm = [](s32 threshold) { return threshold - 256; };
    const auto ofdm_dbm = [](s32 threshold) { return (threshold - 512) / 2; };
    LOG(LOG_RX, LOG_OFF, "************** Bnad%d  Information************* \n", band);
    ROW(" Bnad%d SCSEnable = %d\n", scs.SCSEnable);
    ROW(" Bnad%d SCSStatus = %d\n", scs.SCSStatus);
    ROW(" Bnad%d SCSMinRssi = %d\n", scs.SCSMinRssi);
    ROW(" Bnad%d CckPdBlkTh = %d (%ddBm)\n", scs.CckPdBlkTh, cck_dbm(scs.CckPdBlkTh));
    ROW(" Bnad%d OfdmPdBlkTh = %d(%ddBm)\n", scs.OfdmPdBlkTh, ofdm_dbm(scs.OfdmPdBlkTh));
    ROW(" Bnad%d Traffic TH = %d\n", scs.TrafficThreshold);
    ROW(" Bnad%d MinRssiTolerance = %d\n", scs.MinRssiTolerance);
    ROW(" Bnad%d SCSThTolerance = %d\n", scs.ThTolerance);
    ROW(" Bnad%d One sec TxByte = %d\n", scs.OneSecTxCount);
    ROW(" Bnad%d One sec RxByte = %d\n", scs.OneSecRxCount);
    ROW(" Bnad%d RTS count = %d\n", scs.RtsCount);
    ROW(" Bnad%d RTS retry count = %d\n", scs.RtsRtyCount);
    LOG(LOG_RX, LOG_OFF, "=========CCK============= \n");
    ROW(" Bnad%d CCK false-CCA= %d\n", scs.CckFalseCcaCount);
    ROW(" Bnad%d CCK false-CCA up bond= %d\n", scs.CckUpBoundary);
    ROW(" Bnad%d CCK false-CCA low bond= %d\n", scs.CckLowBoundary);
    ROW(" Bnad%d CCK fixed RSSI boundary= %d (%ddBm)\n", scs.FixedCckBoundary, cck_dbm(scs.FixedCckBoundary));
    LOG(LOG_RX, LOG_OFF, "=========OFDM============= \n");
    ROW(" Bnad%d OFDM false-CCA= %d\n", scs.OfdmFalseCcaCount);
    ROW(" Bnad%d OFDM false-CCA up bond= %d\n", scs.OfdmUpBoundary);
    ROW(" Bnad%d OFDM false-CCA low bond= %d\n", scs.OfdmLowBoundary);
    ROW(" Bnad%d OFDM fixed RSSI boundary= %d(%ddBm)\n", scs.FixedOfdmBoundary, ofdm_dbm(scs.FixedOfdmBoundary));
}

bool Show_SCSinfo_proc(VSMP_ADAPTER *pAd, char *)
{
    for (u32 band = 0; is_ql5290(pAd) && band < HcGetAmountOfBand(pAd); band++)
        print_smart_carrier_sense(pAd->SCSCtrl[band], band);
    return true;
}

// --- recovery, beacons, condition numbers ---------------------------------------------------------------------------
bool ShowSerProc(VSMP_ADAPTER *pAd, char *)
{
    LOG(LOG_ANY, LOG_OFF, "%s,::E R , stat=0x%08X\n", __func__, ErrRecoveryCurStat(&pAd->SerCurStat));
    VSMPHandleInterruptSerDump(pAd);
    SerTimeLogDump(pAd);
    return true;
}

bool ShowBcnProc(VSMP_ADAPTER *pAd, char *arg)
{
    const s32 wanted = arg && *arg ? os_str_tol(arg, nullptr, 10) : -1;
    for (s32 band = 0; band < s32(HDEV_BAND_NUM); band++) {
        if (wanted != -1 && wanted != band)
            continue;
        LOG(LOG_ANY, LOG_OFF, "%s, Band %d \n", __func__, band);
        LOG(LOG_ANY, LOG_OFF, "===============================\n");
        dump_bcn_debug_info(pAd, u32(band));
    }
    LOG(LOG_ANY, LOG_OFF, "===============================\n");
    return true;
}

bool ShowCnInfoProc(VSMP_ADAPTER *pAd, char *)
{
    constexpr u32 control = 0x1066C, running = 0xD0;
    if (pAd->ConditionNumberCount != CONDITION_NUMBER_NUM && (reg_read(pAd, control) & 0xF0) == running)
        set_channel_condition_reports_enabled(pAd, false);
    LOG(LOG_ANY, LOG_OFF, "Dump condition number:\n");
    for (const s32 number : pAd->ConditionNumber)
        LOG(LOG_ANY, LOG_OFF, "CN = %d\n", number);
    return true;
}

constexpr PRIV_CMD_ENTRY kShow[] = {
    {"wtbl_stat", show_wtbl_state},
    {"SCSInfo", Show_SCSinfo_proc},
    {"MibBucket", Show_MibBucket_Proc},
    {"serinfo", ShowSerProc},
    {"bcninfo", ShowBcnProc, CMD_FOR_ANY, CMD_NEEDS_ADMIN},    // starts a log of the firmware
    {"cn_info", ShowCnInfoProc, CMD_FOR_ANY, CMD_NEEDS_ADMIN}, // ends a measurement of the channel condition
};

} // namespace

const COMMAND_FILE status_cmds{.show = kShow};
