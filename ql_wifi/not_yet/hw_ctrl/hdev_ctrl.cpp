#include "ql_wifi/hw_ctrl/hdev_ctrl.h"

#include "ql_wifi/records/wdev.h"

u8 HcGetRadioChannel(VSMP_ADAPTER *) { return 1; }
u8 HcGetRadioPhyMode(VSMP_ADAPTER *) { return WMODE_2G; }
int HcUpdateChannel(VSMP_ADAPTER *, u8) { return 0; }

AUTO_CH_CTRL *HcGetAutoChCtrl(VSMP_ADAPTER *)
{
    static AUTO_CH_CTRL first_band;
    return &first_band;
}
