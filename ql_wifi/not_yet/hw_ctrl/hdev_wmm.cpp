#include "ql_wifi/hw_ctrl/hdev_wmm.h"

#include "ql_wifi/records/wdev.h"

EDCA_SET *HcGetEdca(VSMP_ADAPTER *, const WDEV *wdev)
{
    return wdev->pHObj ? &wdev->pHObj->pHdev->pHdevCfg->pWmmSet[wdev->pHObj->WmmIdx] : nullptr;
}
