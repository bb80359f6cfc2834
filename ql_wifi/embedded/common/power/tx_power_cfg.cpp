#include "ql_wifi/embedded/common/power/tx_power_cfg.h"

#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/cmd_radio.h"
#include "ql_wifi/mcu/cmd_tx_power.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

bool TxPowerSKUCtrl(VSMP_ADAPTER *pAd, u8 enable, u8 band)
{
    return QlCmdTxPowerSKUCtrl(pAd, enable, band) == STATUS_OK;
}
bool TxPowerPercentCtrl(VSMP_ADAPTER *pAd, u8 enable, u8 band)
{
    return QlCmdTxPowerPercentCtrl(pAd, enable, band) == STATUS_OK;
}
bool TxPowerBfBackoffCtrl(VSMP_ADAPTER *pAd, u8 enable, u8 band)
{
    return QlCmdTxBfBackoffCtrl(pAd, enable, band) == STATUS_OK;
}
bool TxPowerBoundCtrl(VSMP_ADAPTER *pAd, u8 enable) { return QlCmdTxPwrUppBoundCtrl(pAd, enable) == STATUS_OK; }
bool TxPowerRfTxAnt(VSMP_ADAPTER *pAd, u8 enable, u8 wf0, u8 wf1, u8 wf2, u8 wf3)
{
    return QlCmdTxPwrRfTxAntCtrl(pAd, enable, wf0, wf1, wf2, wf3) == STATUS_OK;
}
bool TxPowerShowInfo(VSMP_ADAPTER *pAd, u8 enable) { return !enable || QlCmdTxPwrShowInfo(pAd, enable) == STATUS_OK; }
bool TOAECtrlCmd(VSMP_ADAPTER *pAd, u8 control) { return QlCmdTOAECalCtrl(pAd, control) == STATUS_OK; }
bool EDCCACtrlCmd(VSMP_ADAPTER *pAd, u8 band, u8 control) { return QlCmdEDCCACtrl(pAd, band, control) == STATUS_OK; }
bool MUPowerCtrlCmd(VSMP_ADAPTER *pAd, u8 force, u8 value, u8 band)
{
    return QlCmdMUPowerCtrl(pAd, force, value, band) == STATUS_OK;
}
bool BFNDPATxDCtrlCmd(VSMP_ADAPTER *pAd, u8 manual, u8 tx_mode, u8 rate, u8 bw, u8 power_offset)
{
    return QlCmdBFNDPATxDCtrl(pAd, manual, tx_mode, rate, bw, power_offset) == STATUS_OK;
}
bool TemperatureCtrl(VSMP_ADAPTER *pAd, u8 manual, s8 temperature)
{
    return QlCmdTemperatureCtrl(pAd, manual, temperature) == STATUS_OK;
}
bool TxPowerTpcFeatureForceCtrl(VSMP_ADAPTER *pAd, s8 power, u8 band, u8 central_channel)
{
    return QlCmdTpcFeatureCtrl(pAd, power, band, central_channel) == STATUS_OK;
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
