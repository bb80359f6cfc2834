#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"

#include "ql_wifi/embedded/common/hw_requests/request_thread.h"
#include "ql_wifi/embedded/common/hw_requests/requests.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_mac.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wmm.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>

static constexpr u16 BURST_TXOP = 0x60, EXT_BURST_TXOP = 0x80;
static constexpr u32 BURST_HW_AC = 1; // the chip's index of best effort, which has index 0 in EDCA_SET

static u16 burst_txop(const VSMP_ADAPTER *pAd) { return pAd->ExtTxBurst ? EXT_BURST_TXOP : BURST_TXOP; }

void HW_SET_TX_BURST(VSMP_ADAPTER *pAd, WDEV *wdev, u8 ac, u8 priority, u16 txop, u8 enable)
{
    if (!wdev)
        return;
    LOG(LOG_ANY, LOG_TRACE, "<caller: %pS>\n -%s: enable=%x, ac_type=%x, prio=%x, txop=%x", __builtin_return_address(0),
        __func__, enable, ac, priority, txop);
    post_hw_ctrl_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_SET_TX_BURST, TX_BURST_REQ{wdev, priority, ac, txop, enable});
}

// Merges the TX bursts of all interfaces that use this EDCA set, and sends the TXOP of the burst with the highest
// priority to the chip.
static void apply_merged_tx_burst(VSMP_ADAPTER *pAd, const EDCA_SET *edca)
{
    u32 prios = 0;
    u16 txop[TX_BURST_PRIO_NUM] = {};
    const auto each_sharer = [&](auto act) {
        for (WDEV *wdev : pAd->wdev_list)
            if (wdev && HcGetEdca(pAd, wdev) == edca)
                act(wdev);
    };
    each_sharer([&](const WDEV *wdev) {
        prios |= wdev->asked.TxBurstPrios;
        for (u32 prio = 0; prio < TX_BURST_PRIO_NUM; prio++)
            if (wdev->asked.TxBurstPrios >> prio & 1)
                txop[prio] = std::max(txop[prio], wdev->asked.TxBurstTxop[prio]);
    });
    each_sharer([&](WDEV *wdev) {
        wdev->bss_info_argument.PrioBitmap = prios;
        os_move_mem(wdev->bss_info_argument.TxopArray, txop, sizeof txop);
    });
    const u32 highest = prios ? 31 - __builtin_clz(prios) : 0;
    // If the firmware refuses the command, the interfaces keep their old burst.
    ignore_failure(AsicSetWmmParam(pAd, edca->WmmSet, BURST_HW_AC, WMM_PARAM_TXOP, txop[highest]));
}

void HwCtrlSetTxBurst(VSMP_ADAPTER *pAd, const TX_BURST_REQ &req)
{
    if (!req.pWdev || req.Priority >= TX_BURST_PRIO_NUM)
        return;
    IF_HW_CTRL &asked = req.pWdev->asked;
    if (req.Enable) {
        asked.TxBurstPrios |= 1u << req.Priority;
        asked.TxBurstTxop[req.Priority] = req.Txop;
    } else {
        asked.TxBurstPrios &= ~(1u << req.Priority);
    }
    if (const EDCA_SET *edca = HcGetEdca(pAd, req.pWdev))
        apply_merged_tx_burst(pAd, edca);
}

void release_edca_set(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    const EDCA_SET *edca = HcGetEdca(pAd, wdev);
    HcReleaseEdca(pAd, wdev);
    if (edca && edca->RfCnt)
        apply_merged_tx_burst(pAd, edca);
}

void set_wdev_tx_burst(VSMP_ADAPTER *pAd, WDEV *wdev, u8 enable)
{
    if (!wdev)
        return;
    const TX_BURST_REQ req{.pWdev = wdev,
                           .Ac = 2,
                           .Txop = enable && pAd->CommonCfg.bEnableTxBurst ? burst_txop(pAd) : u16(0),
                           .Enable = enable};
    LOG(LOG_HW, LOG_TRACE, "<caller: %pS>\n -%s: prio=%x, level=%x, enable=%x", __builtin_return_address(0), __func__,
        req.Priority, req.Txop, enable);
    HwCtrlSetTxBurst(pAd, req);
}
