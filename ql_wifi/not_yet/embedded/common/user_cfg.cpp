#include "ql_wifi/embedded/common/user_cfg.h"

#include "ql_wifi/records/adapter.h"

void UserCfgInit(VSMP_ADAPTER *pAd)
{
    pAd->ApCfg.BssidNum = 1;
    pAd->RfIcType = 1;
}
void UserCfgExit(VSMP_ADAPTER *) {}
void CfgInitHook(VSMP_ADAPTER *) {}
