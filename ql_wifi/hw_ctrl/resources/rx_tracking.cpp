#include "ql_wifi/hw_ctrl/resources/rx_tracking.h"

#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

static constexpr u8 NONE = 0xFF;
static constexpr u32 REG_TA_COMPARE[HDEV_BAND_NUM] = {0x21210, 0x21310};
static constexpr u32 TA_COMPARE_UPDATE = 0x400000;

void RxTrackingInit(WDEV *wdev)
{
    os_fill_mem(&wdev->rx_tracking, sizeof wdev->rx_tracking, NONE);
    wdev->rx_tracking.switch_count = 0;
}

static void set_tracked_transmitter(VSMP_ADAPTER *pAd, u8 band, const u8 *addr, u8 tid)
{
    const u32 low = u32(addr[0]) | u32(addr[1]) << 8 | u32(addr[2]) << 16 | u32(addr[3]) << 24;
    const u32 high = u32(addr[4]) | u32(addr[5]) << 8;
    reg_write(pAd, REG_TA_COMPARE[band], low);
    reg_write(pAd, REG_TA_COMPARE[band] + 4, high | TA_COMPARE_UPDATE | (tid & 0xFu) << 16);
}

void TaTidRecAndCmp(VSMP_ADAPTER *pAd, const RX_BLK *rx_blk, u16 sn, u8 tid)
{
    if (rx_blk->wcid >= MAX_LEN_OF_TR_TABLE)
        return;
    const TR_ENTRY &peer = pAd->MacTab.tr_entry[rx_blk->wcid];
    WDEV *wdev = peer.wdev;
    if (!wdev || !(wdev->wdev_type & (WDEV_TYPE_APCLI | WDEV_TYPE_STA)))
        return;

    RX_TRACKING &last = wdev->rx_tracking;
    const bool taken_over = last.last_wcid != NONE && last.last_omac == rx_blk->bss_idx &&
                            last.last_wcid != rx_blk->wcid && last.last_tid == tid;
    if (taken_over) {
        LOG(LOG_HW, LOG_INFO, "last Widx = %d, muar_idx = %x, last TID = %d", last.last_wcid, last.last_omac,
            last.last_tid);
        LOG(LOG_HW, LOG_INFO, "new Widx = %d, muar_idx = %x, last TID = %d", rx_blk->wcid, rx_blk->bss_idx, tid);
        set_tracked_transmitter(pAd, HcGetBandByWdev(wdev), peer.Addr, tid);
        last.switch_count++;
    }

    last.last_wcid = rx_blk->wcid;
    last.last_omac = rx_blk->bss_idx;
    if (tid < std::size(last.last_sn))
        last.last_sn[tid] = sn;
    last.last_tid = tid;
}
