// Error check and counters for received frames, and the handlers for management and control frames.
#pragma once

#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/rxd.h"

bool vsmp_chk_rx_err(VSMP_ADAPTER *, RX_BLK *); // False: the frame must be dropped
// True for most frames: the chip reports no error, and there is no HT control field.
inline bool can_skip_rx_error_check(const RX_BLK *pRxBlk)
{
    constexpr u32 flaws = rxd::FcsErr.mask | rxd::CipherMis.mask | rxd::CipherLenMis.mask | rxd::IcvErr.mask |
                          rxd::TkipMicErr.mask | rxd::DeAmsduFail.mask;
    return !(pRxBlk->rmac_info->word[rxd::FcsErr.word] & flaws) && !pRxBlk->pRxInfo->HTC;
}

// Both functions handle a frame, and take over the packet in the RX_BLK.
void dev_rx_mgmt_frm(VSMP_ADAPTER *, RX_BLK *);
void dev_rx_ctrl_frm(VSMP_ADAPTER *, RX_BLK *);

// Sets the sender's WCID and its station table entry together. Later code reads pEntry instead of looking the entry up.
inline void set_sender(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, u8 wcid)
{
    pRxBlk->wcid = wcid;
    pRxBlk->pEntry = wcid < HcGetMaxStaNum(pAd) ? &pAd->MacTab.Content[wcid] : nullptr;
}

// count_rx_frame() counts every received frame. count_bss_rx() and count_station_rx() count only data frames of known
// stations.
inline void count_rx_frame(VSMP_ADAPTER *pAd)
{
    pAd->RxFrameCnt++;
    pAd->OneSecRxFrameCnt++;
}
inline void count_bss_rx(MBSS_ENTRY *bss, u32 size) // counts a unicast frame
{
    bss->counters.ReceivedByteCount += size;
    bss->counters.RxCount++;
}
inline void count_station_rx(MAC_TABLE_ENTRY *from, u32 size)
{
    from->RxBytes += size;
    from->OneSecRxBytes += size;
    from->RxPackets++;
}

// Counts a unicast frame that is dropped, for the BSS that received it. error: also counts a receive error.
void count_rx_drop(VSMP_ADAPTER *, const RX_BLK *, bool error);
