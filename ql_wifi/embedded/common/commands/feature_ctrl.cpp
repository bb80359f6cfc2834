#include "ql_wifi/embedded/common/commands/feature_ctrl.h"

#include "ql_wifi/mcu/cmd_tx_power.h"

int TxPowerSKUCtrl(VSMP_ADAPTER *pAd, u8 enable, u8 band) { return QlCmdTxPowerSKUCtrl(pAd, enable, band) == 0; }
int TxPowerPercentCtrl(VSMP_ADAPTER *pAd, u8 enable, u8 band)
{
    return QlCmdTxPowerPercentCtrl(pAd, enable, band) == 0;
}
int TxPowerBfBackoffCtrl(VSMP_ADAPTER *pAd, u8 enable, u8 band) { return QlCmdTxBfBackoffCtrl(pAd, enable, band) == 0; }
