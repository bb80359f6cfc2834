// Private commands for smart carrier sense. They apply to the band of the interface that receives the command.
#include "ql_wifi/chip/ql5290_scs.h"
#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

static bool Set_SCSEnable_Proc(VSMP_ADAPTER *pAd, char *value)
{
    constexpr u32 least_threshold = 501;
    const WDEV *wdev = wdev_of_request(pAd);
    if (!wdev)
        return false;
    const u8 band = HcGetBandByWdev(wdev);
    const u32 wanted = u32(os_str_tol(value, nullptr, 10));
    LOG(LOG_CFG, LOG_OFF, "%s()  BandIdx=%d, SCSEnable=%d \n", __func__, band, wanted);
    if (!pAd->chipOps.SetSCS || (wanted > 1 && wanted < least_threshold))
        return false;
    pAd->chipOps.SetSCS(pAd, band, wanted);
    return true;
}

static bool Set_SCSCfg_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const WDEV *wdev = wdev_of_request(pAd);
    s32 wanted[10];
    if (!wdev)
        return false;
    if (parse_number_list(value, wanted) != std::size(wanted)) {
        LOG(LOG_CFG, LOG_ERROR, "Format Error!\n");
        LOG(LOG_CFG, LOG_ERROR,
            "iwpriv vn0 set SCSCfg=[MinRssiTolerance]-[ThTolerance]-[TrafficThreshold]-[OfdmSupport]-[CckUpBoundary]-"
            "[CckLowBoundary]-[OfdmUpBoundary]-[OfdmLowBoundary]-[FixedCckBoundary]-[FixedOfdmBoundary]");
        return false;
    }
    SMART_CARRIER_SENSE_CTRL &ctrl = pAd->SCSCtrl[HcGetBandByWdev(wdev)];
    ctrl.MinRssiTolerance = wanted[0];
    ctrl.ThTolerance = u32(wanted[1]);
    ctrl.TrafficThreshold = u32(wanted[2]);
    ctrl.OfdmSupport = u8(wanted[3]);
    ctrl.CckUpBoundary = u16(wanted[4]);
    ctrl.CckLowBoundary = u16(wanted[5]);
    ctrl.OfdmUpBoundary = u16(wanted[6]);
    ctrl.OfdmLowBoundary = u16(wanted[7]);
    ctrl.FixedCckBoundary = wanted[8];
    ctrl.FixedOfdmBoundary = wanted[9];
    return true;
}

// Sets the thresholds of packet detection. value: "CCK-OFDM", two numbers in dBm without their minus signs.
static bool Set_SCSPd_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const WDEV *wdev = wdev_of_request(pAd);
    if (!wdev)
        return false;
    s32 below[2];
    const bool fits =
        parse_number_list(value, below) == 2 && below[0] >= 30 && below[0] <= 110 && below[1] >= 30 && below[1] <= 98;
    if (!fits) {
        LOG(LOG_CFG, LOG_ERROR, "Format Error or Out of range \n");
        LOG(LOG_CFG, LOG_ERROR, "CckPdBlkTh  Range: 30~110 dBm (Represents a negative number) \n");
        LOG(LOG_CFG, LOG_ERROR, "OfdmPdBlkTh Range: 30~98  dBm (Represents a negative number) \n");
        return false;
    }
    const u8 band = HcGetBandByWdev(wdev);
    SMART_CARRIER_SENSE_CTRL &ctrl = pAd->SCSCtrl[band];
    ctrl.SCSEnable = 2; // with a value above 1, the periodic adjustment does not change the thresholds
    ctrl.CckPdBlkTh = 256 - below[0];
    ctrl.OfdmPdBlkTh = 2 * (256 - below[1]);
    LOG(LOG_CFG, LOG_ERROR, "Band%d CckPdBlkTh  = -%ddBm (%d)\n", band, below[0], ctrl.CckPdBlkTh);
    LOG(LOG_CFG, LOG_ERROR, "Band%d OfdmPdBlkTh = -%ddBm (%d)\n", band, below[1], ctrl.OfdmPdBlkTh);
    if (band == 0) // the driver never writes the thresholds of band 1
        ql5290_scs_write_thresholds(pAd);
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"SCSEnable", Set_SCSEnable_Proc},
    {"SCSCfg", Set_SCSCfg_Proc},
    {"SCSPd", Set_SCSPd_Proc},
};
const COMMAND_FILE scs_cmds{.set = kSet};
