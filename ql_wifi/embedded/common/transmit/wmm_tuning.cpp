#include "ql_wifi/embedded/common/transmit/wmm_tuning.h"

#include "ql_wifi/embedded/common/frames/frame_header.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/txbf/cmm_txbf_ql.h"

#include <bit>

namespace {

struct Burst {
    u8 priority;
    u16 txop; // units of 32 us; 0: no bursts
};
constexpr Burst MU_MIMO{4, 0xC0}, INTERFERENCE{7, 0xFE}, OTHER_QUEUES_BUSY{8, 0};
constexpr u8 BEST_EFFORT = 2; // number of the best-effort queue in burst requests, where it is only logged

void set_be_tx_burst_enabled(VSMP_ADAPTER *pAd, WDEV *wdev, const Burst &burst, bool enable)
{
    (enable ? enable_tx_burst : disable_tx_burst)(pAd, wdev, BEST_EFFORT, burst.priority, burst.txop);
}

void send_burst_request(VSMP_ADAPTER *pAd, WDEV *wdev, u8 ac, u8 priority, u16 txop, u8 enable, const char *name,
                        void *caller)
{
    if (!wdev || pAd->chipCap.hif_type != HIF_QL)
        return;
    LOG(LOG_SEC, LOG_TRACE, "%s, prio=%d, level=0x%x, <caller: %pS>\n", name, priority, txop, caller);
    HW_SET_TX_BURST(pAd, wdev, ac, priority, txop, enable);
}

// Adds or withdraws requests that forbid bursts of the best-effort queue, for the client links and the main BSS.
void set_be_burst_suppression_enabled(VSMP_ADAPTER *pAd, bool enable)
{
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        if (enable ? link.Enable : link.DevCreated) // a link that was disabled meanwhile still withdraws its request
            set_be_tx_burst_enabled(pAd, &link.wdev, OTHER_QUEUES_BUSY, enable);
    set_be_tx_burst_enabled(pAd, &pAd->ApCfg.MBSSID[0].wdev, OTHER_QUEUES_BUSY, enable);
}

// --- interference ---------------------------------------------------------------------------------------------------

// True: other devices use much of the channel's time, and this band mostly sends. Long bursts then keep the band's
// share of the airtime.
bool needs_interference_burst(u32 others, u32 own, u32 tx_share)
{
    return others >= 41 && others + own >= 91 && tx_share > 90 && own >= 16;
}

const char *detect_interference(const MIB_SECOND_BUCKET &second, u32 band)
{
    const auto percent = [](u32 us) { return us / 10000; };
    const u32 tx = second.MyTxAirtime[band], own = tx + second.MyRxAirtime[band];
    const u32 tx_share = own ? u32(div64_u64(u64(tx) * 100, own)) : 0;
    if (needs_interference_burst(percent(second.OBSSAirtime[band]), percent(own), tx_share))
        return "CCI detected !!!!! Apply TxOP=FE \n";
    if (needs_interference_burst(percent(second.EDCCAtime[band]), percent(own), tx_share))
        return "ACI detected !!!!! Apply TxOP=FE \n";
    return nullptr;
}

WDEV *first_interface_on_band(VSMP_ADAPTER *pAd, u32 band)
{
    for (WDEV *wdev : pAd->wdev_list)
        if (wdev && HcGetBandByWdev(wdev) == band)
            return wdev;
    return nullptr;
}

} // namespace

void enable_tx_burst(VSMP_ADAPTER *pAd, WDEV *wdev, u8 ac, u8 priority, u16 txop)
{
    send_burst_request(pAd, wdev, ac, priority, txop, TRUE, __func__, __builtin_return_address(0));
}
void disable_tx_burst(VSMP_ADAPTER *pAd, WDEV *wdev, u8 ac, u8 priority, u16 txop)
{
    send_burst_request(pAd, wdev, ac, priority, txop, FALSE, __func__, __builtin_return_address(0));
}

u8 query_tx_burst_prio(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    if (!wdev || pAd->chipCap.hif_type != HIF_QL)
        return 0;
    const u32 asked = wdev->asked.TxBurstPrios & ((1u << TX_BURST_PRIO_NUM) - 1);
    const u8 highest = asked ? u8(std::bit_width(asked) - 1) : u8(0);
    LOG(LOG_SEC, LOG_TRACE, "%s, curr: prio=%d, txop=0x%x, <caller: %pS>\n", __func__, highest,
        wdev->asked.TxBurstTxop[highest], __builtin_return_address(0));
    return highest;
}

void ql_dynamic_wmm_be_tx_op(VSMP_ADAPTER *pAd, u32 threshold)
{
    const bool others_wait = pAd->WmmTrafficCount > threshold;
    const bool allowed = flags_any(&pAd->Flags, fVSMP_ADAPTER_DYNAMIC_BE_TXOP);
    pAd->WmmTrafficCount = 0;
    if (others_wait != allowed)
        return;
    set_be_burst_suppression_enabled(pAd, others_wait);
    HW_SET_PBC_CTRL(pAd, nullptr, nullptr, others_wait);
    if (others_wait)
        flags_clear(&pAd->Flags, fVSMP_ADAPTER_DYNAMIC_BE_TXOP);
    else
        flags_set(&pAd->Flags, fVSMP_ADAPTER_DYNAMIC_BE_TXOP);
}

void CCI_ACI_scenario_maintain(VSMP_ADAPTER *pAd)
{
    u32 bands = HcGetAmountOfBand(pAd);
    if (bands > HDEV_BAND_NUM) {
        LOG(LOG_SEC, LOG_ERROR, "It should not happen!!!!!");
        bands = HDEV_BAND_NUM;
    }
    for (u32 band = 0; band < bands; band++) {
        const char *found = detect_interference(pAd->OneSecMibBucket, band);
        u16 &requested_txop = pAd->InterferenceTxop[band];
        if ((found != nullptr) == (requested_txop != 0))
            continue;
        LOG(LOG_SEC, LOG_TRACE, found ? found : "NO CCI /ACI detected !!!!! Apply TxOP=0 \n");
        set_be_tx_burst_enabled(pAd, first_interface_on_band(pAd, band), INTERFERENCE, found != nullptr);
        requested_txop = found ? INTERFERENCE.txop : u16(0);
    }
}

void Mumimo_scenario_maintain(VSMP_ADAPTER *pAd)
{
    u32 capable = 0;
    each_station(pAd, [&](const MAC_TABLE_ENTRY &station) { capable += is_mu_capable(pAd, station.wcid); });
    const bool share = capable >= 2;
    if (share == (pAd->MuMimoTxop != 0))
        return;
    for (WDEV *wdev : pAd->wdev_list)
        if (wdev)
            set_be_tx_burst_enabled(pAd, wdev, MU_MIMO, share);
    pAd->MuMimoTxop = share ? MU_MIMO.txop : u16(0);
}

void ComposeNullFrame(VSMP_ADAPTER *, u8 *frame, const u8 *addr1, const u8 *addr2, const u8 *addr3)
{
    FrameHeader header{.fc0 = FC_NULL_DATA, .fc1 = FC1_TO_DS};
    os_move_mem(header.addr1, addr1, ADDR_LEN);
    os_move_mem(header.addr2, addr2, ADDR_LEN);
    os_move_mem(header.addr3, addr3, ADDR_LEN);
    os_move_mem(frame, &header, sizeof header);
}
