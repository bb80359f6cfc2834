/*
 * The lock timeout reopens WPS setup on one BSS; the attack check returns 1 and the ACL insert
 * returns 0 without keeping state.
 */
#include "ql_wifi/embedded/common/wps/wsc_v2.h"

#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/records/adapter.h"

void WscOnOff(VSMP_ADAPTER *, u32, u8) {}
void WscSetupLockTimeout(VSMP_ADAPTER *pAd, u32 apidx)
{
    // The count is cleared with the lock, so counting starts again from zero. apidx must be a
    // valid MBSSID index.
    pAd->ApCfg.MBSSID[apidx].WscControl.bSetupLock = pAd->ApCfg.MBSSID[apidx].WscControl.PinAttackCount = 0;
}
int WscCheckPinAttackCount(VSMP_ADAPTER *, WSC_CTRL *) { return 1; }
u32 WscAddEntryToAclList(VSMP_ADAPTER *, u32, const u8 *) { return 0; }
