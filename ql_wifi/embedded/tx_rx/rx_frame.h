// What checks a received frame, and takes it on by its type.
#pragma once

#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/rxd.h"

bool vsmp_chk_rx_err(VSMP_ADAPTER *, RX_BLK *);           // false rejects
inline bool can_skip_rx_error_check(const RX_BLK *pRxBlk) // true for most frames: the chip reports no error
{
    constexpr u32 flaws = rxd::FcsErr.mask | rxd::CipherMis.mask | rxd::CipherLenMis.mask | rxd::IcvErr.mask |
                          rxd::TkipMicErr.mask | rxd::DeAmsduFail.mask;
    return !(pRxBlk->rmac_info->word[rxd::FcsErr.word] & flaws) && !pRxBlk->pRxInfo->HTC;
}

// Each takes the block's packet.
void dev_rx_mgmt_frm(VSMP_ADAPTER *, RX_BLK *);
void dev_rx_ctrl_frm(VSMP_ADAPTER *, RX_BLK *);

// Sets WCID and entry of the station together: later code reads pEntry instead of looking it up.
inline void set_sender(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, u8 wcid)
{
    pRxBlk->wcid = wcid;
    pRxBlk->pEntry = wcid < HcGetMaxStaNum(pAd) ? &pAd->MacTab.Content[wcid] : nullptr;
}

// Counters: of every frame, and of those that their sender was allowed to send.
inline void count_rx_frame(VSMP_ADAPTER *pAd)
{
    pAd->RxFrameCnt++;
    pAd->OneSecRxFrameCnt++;
}
inline void count_bss_rx(MBSS_ENTRY *bss, u32 size) // sent to us alone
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

void count_rx_drop(VSMP_ADAPTER *, const RX_BLK *, bool error); // with the BSS that the frame was for
