#include "ql_wifi/embedded/common/power/tx_power_cfg.h"

#include "ql_wifi/embedded/common/modes/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/cmd_radio.h"
#include "ql_wifi/mcu/cmd_tx_power.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

static bool is_command_accepted(int status) { return status == STATUS_OK; }

bool TxPowerSKUCtrl(VSMP_ADAPTER *pAd, u8 enable, u8 band)
{
    return is_command_accepted(QlCmdTxPowerSKUCtrl(pAd, enable, band));
}
bool TxPowerPercentCtrl(VSMP_ADAPTER *pAd, u8 enable, u8 band)
{
    return is_command_accepted(QlCmdTxPowerPercentCtrl(pAd, enable, band));
}
bool TxPowerBfBackoffCtrl(VSMP_ADAPTER *pAd, u8 enable, u8 band)
{
    return is_command_accepted(QlCmdTxBfBackoffCtrl(pAd, enable, band));
}
bool TxPowerBoundCtrl(VSMP_ADAPTER *pAd, u8 enable) { return is_command_accepted(QlCmdTxPwrUppBoundCtrl(pAd, enable)); }
bool TxPowerRfTxAnt(VSMP_ADAPTER *pAd, u8 enable, u8 wf0, u8 wf1, u8 wf2, u8 wf3)
{
    return is_command_accepted(QlCmdTxPwrRfTxAntCtrl(pAd, enable, wf0, wf1, wf2, wf3));
}
bool TxPowerShowInfo(VSMP_ADAPTER *pAd, u8 enable)
{
    return !enable || is_command_accepted(QlCmdTxPwrShowInfo(pAd, enable));
}
bool TOAECtrlCmd(VSMP_ADAPTER *pAd, u8 control) { return is_command_accepted(QlCmdTOAECalCtrl(pAd, control)); }
bool EDCCACtrlCmd(VSMP_ADAPTER *pAd, u8 band, u8 control)
{
    return is_command_accepted(QlCmdEDCCACtrl(pAd, band, control));
}
bool MUPowerCtrlCmd(VSMP_ADAPTER *pAd, u8 force, u8 value, u8 band)
{
    return is_command_accepted(QlCmdMUPowerCtrl(pAd, force, value, band));
}
bool BFNDPATxDCtrlCmd(VSMP_ADAPTER *pAd, u8 manual, u8 tx_mode, u8 rate, u8 bw, u8 power_offset)
{
    return is_command_accepted(QlCmdBFNDPATxDCtrl(pAd, manual, tx_mode, rate, bw, power_offset));
}
bool TemperatureCtrl(VSMP_ADAPTER *pAd, u8 manual, s8 temperature)
{
    return is_command_accepted(QlCmdTemperatureCtrl(pAd, manual, temperature));
}
bool TxPowerTpcFeatureForceCtrl(VSMP_ADAPTER *pAd, s8 power, u8 band, u8 central_channel)
{
    return is_command_accepted(QlCmdTpcFeatureCtrl(pAd, power, band, central_channel));
}

bool TxPowerTpcFeatureCtrl(VSMP_ADAPTER *pAd, WDEV *wdev, s8 power)
{
    if (!wdev)
        return false;
    if (!pAd->CommonCfg.b80211TPC) {
        LOG(LOG_FW, LOG_ERROR, "%s(): (X) b80211TPC=%d\n", __func__, 0);
        return false;
    }
    return TxPowerTpcFeatureForceCtrl(pAd, power, HcGetBandByWdev(wdev),
                                      HcGetCentralChByRf(pAd, wmode_2_rfic(wdev->PhyMode)));
}
