/*
 * Counts rounds in the adapter and calls MlmeWakeUp on every tenth: counting from 0, calls 10, 20
 * and so on.
 */
#include "ql_wifi/embedded/common/tasks/mlme_periodic.h"

#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/records/adapter.h"

void MlmePeriodicExec(void *, VSMP_ADAPTER *pAd)
{
    if (++pAd->Mlme.PeriodicRound % 10 == 0)
        MlmeWakeUp(pAd);
}
void AsicRxAntEvalTimeout(void *, void *, void *, void *) {}
