#include "ql_wifi/embedded/ap/radar/ap_dfs.h"

#include "ql_wifi/records/adapter.h"

void DfsParamInit(VSMP_ADAPTER *pAd)
{
    DFS_PARAMETERS &dfs = pAd->DfsParameter;
    for (u32 detector = 0; detector < 2; detector++)
        dfs.DfsChBand[detector] = dfs.RadarDetected[detector] = FALSE;
    dfs.PrimBand = dfs.RddStarted = dfs.RddTpState = 0;
    dfs.CountryRegionChanged = dfs.PulseDbgMode = dfs.DetRateMode = 0;
    dfs.DfsStopWifi = dfs.DfsScanRunning = dfs.Class2DeauthDisable = 0;
    dfs.ZeroWaitCacSecond = 0;
    dfs.dbdc_mode = pAd->CommonCfg.dbdc_mode;
    pAd->Dot11_H.ZeroWaitChMovingTime = 3;
}
