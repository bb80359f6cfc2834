#include "ql_wifi/embedded/common/tasks/mlme_periodic.h"

#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

static constexpr u32 TICK_MS = 100;

void MlmePeriodicStart(VSMP_ADAPTER *pAd) { VSMPSetTimer(&pAd->Mlme.PeriodicTimer, TICK_MS); }

void MlmePeriodicStop(VSMP_ADAPTER *pAd)
{
    u8 cancelled;
    VSMPCancelTimer(&pAd->Mlme.PeriodicTimer, &cancelled);
}

void MlmePeriodicExecTimer(void *, void *context, void *, void *)
{
    MlmePeriodicExec(nullptr, static_cast<VSMP_ADAPTER *>(context));
}

void APSDPeriodicExec(void *, void *, void *, void *) {}

// --- signals ----------------------------------------------------------------------------------------------------
static u32 rx_paths(const VSMP_ADAPTER *pAd) { return pAd->Antenna & 0xF; }

s8 VSMPMaxRssi(VSMP_ADAPTER *pAd, s8 rssi0, s8 rssi1, s8 rssi2)
{
    constexpr s8 none = -127;
    const u32 paths = rx_paths(pAd);
    s8 largest = none;
    if (paths == 1 && rssi0)
        largest = rssi0;
    if (paths >= 2 && rssi1)
        largest = std::max(rssi0, rssi1);
    if (paths == 3 && rssi2)
        largest = std::max(largest, rssi2);
    return largest == none ? 0 : largest;
}

s8 VSMPMinSnr(VSMP_ADAPTER *pAd, s8 snr0, s8 snr1) { return rx_paths(pAd) >= 2 && snr1 ? std::min(snr0, snr1) : snr0; }
