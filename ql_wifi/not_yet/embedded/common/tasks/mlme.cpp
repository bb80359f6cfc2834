/*
 * Init and halt set and clear the MLME-initialized flag in the adapter and start or stop nothing
 * else. The RSSI and SNR helpers return 0 for any input.
 */
#include "ql_wifi/embedded/common/tasks/mlme.h"

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/records/adapter.h"

int MlmeInit(VSMP_ADAPTER *pAd)
{
    flags_set(&pAd->Flags, fVSMP_ADAPTER_MLME_INITIALIZED);
    return STATUS_OK;
}
void MlmeHalt(VSMP_ADAPTER *pAd) { flags_clear(&pAd->Flags, fVSMP_ADAPTER_MLME_INITIALIZED); }
s8 VSMPMaxRssi(VSMP_ADAPTER *, s8, s8, s8) { return 0; }
s8 VSMPMinSnr(VSMP_ADAPTER *, s8, s8) { return 0; }
