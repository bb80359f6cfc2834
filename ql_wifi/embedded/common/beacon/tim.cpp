#include "ql_wifi/embedded/common/beacon/tim.h"

#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/mcu/cmd_offload.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"

// --- TIM element of beacons -----------------------------------------------------------------------------------------
static constexpr u8 GROUP_TRAFFIC = 0x01;

void set_tim_bit(MBSS_ENTRY *bss, u16 aid, bool on)
{
    u8(&bitmap)[sizeof(BCN_BUF::TimBitmaps)] = bss->wdev.bcn_buf.TimBitmaps;
    if (aid / 8 >= sizeof bitmap)
        return;
    const u8 bit = u8(1 << aid % 8);
    u8 &byte = bitmap[aid / 8];
    byte = u8(on ? byte | bit : byte & ~bit);
}

static u8 tim_station_bits(const BCN_BUF &buf, u32 byte)
{
    return byte ? buf.TimBitmaps[byte] : u8(buf.TimBitmaps[0] & ~GROUP_TRAFFIC);
}

u32 BcnTimUpdate(VSMP_ADAPTER *pAd, const WDEV *wdev, std::span<u8> room)
{
    const BCN_BUF &buf = wdev->bcn_buf;
    u32 first = 0, last = sizeof buf.TimBitmaps - 1;
    while (last > 0 && !tim_station_bits(buf, last))
        last--;
    while (first < last && !tim_station_bits(buf, first))
        first++;
    first &= ~1u;

    const u32 bitmap = last - first + 1;
    if (room.size() < 5 + bitmap)
        return 0;
    room[0] = IE_TIM;
    room[1] = u8(3 + bitmap);
    room[2] = pAd->ApCfg.DtimCount;
    room[3] = pAd->ApCfg.DtimPeriod;
    room[4] = u8(first | (pAd->ApCfg.DtimCount == 0 ? buf.TimBitmaps[0] & GROUP_TRAFFIC : 0));
    os_move_mem(&room[5], &buf.TimBitmaps[first], bitmap);
    return 5 + bitmap;
}

// --- separate TIM frames --------------------------------------------------------------------------------------------
static constexpr u32 TIM_PKT_SIZE = 256;
static constexpr u8 ACTION_TIM = 0;

struct TimFrame {
    FrameHeader header;
    u8 category, action, check_beacon, timestamp[8];
    u8 id, length, dtim_count, dtim_period;
    u8 bitmap[12]; // the firmware fills in the bitmap
};
WIRE_SIZE(TimFrame, 51);

bool wdev_tim_buf_init(VSMP_ADAPTER *pAd, TIM_BUF *buf)
{
    if (buf->TimPkt)
        LOG(LOG_TX, LOG_OFF, "%s():TimPkt is allocated!\n", __func__);
    else if (VSMPAllocateNdisPacket(pAd, &buf->TimPkt, nullptr, 0, nullptr, TIM_PKT_SIZE) != STATUS_OK)
        return false;
    buf->bTimSntReq = TRUE;
    return true;
}

static Status write_tmac_info_tim(VSMP_ADAPTER *pAd, WDEV *wdev, TMAC_TXD *descriptor, TX_RATE_WORD rate, u32 length)
{
    const MGMT_TX_INFO info{.bm = 1,
                            .length = length,
                            .hdr_len = sizeof(FrameHeader),
                            .q_idx = HcGetBcnQueueIdx(pAd, wdev),
                            .sub_type = u8(FrameKind::Action),
                            .omac_idx = wdev->OmacIdx,
                            .bcn_offload = wdev->bcn_buf.BcnUpdateMethod == BCN_UPDATE_BY_FW};
    os_zero_mem(descriptor, sizeof *descriptor);
    return write_tmac_info(pAd, descriptor, &info, rate);
}

static void compose_tim_frame(VSMP_ADAPTER *pAd, WDEV *wdev, u8 *data)
{
    TimFrame frame{.category = CATEGORY_UNPROTECTED_WNM,
                   .action = ACTION_TIM,
                   .id = IE_TIM,
                   .length = 2 + sizeof frame.bitmap,
                   .dtim_count = pAd->ApCfg.DtimCount,
                   .dtim_period = pAd->ApCfg.DtimPeriod};
    MgtMacHeaderInit(pAd, &frame.header, FrameKind::Action, FALSE, BROADCAST_ADDR, wdev->if_addr, wdev->bssid);
    os_fill_mem(frame.bitmap, sizeof frame.bitmap, 0xA0);

    BhOff no_readers;
    os_move_mem(data + pAd->chipCap.tx_hw_hdr_len, &frame, sizeof frame);
    // TIM frames are sent at 9 Mbit/s on 5 GHz, and at 6 Mbit/s on 2.4 GHz.
    const TX_RATE_WORD rate{.MCS = is_5g_channel(wdev->channel), .MODE = MODE_OFDM};
    // fails only for a WLAN index that no BSS has
    ignore_failure(write_tmac_info_tim(pAd, wdev, txd_at(data), rate, sizeof frame));
}

void APMakeBssTimFrame(VSMP_ADAPTER *pAd, u32 apidx)
{
    WDEV *wdev = &pAd->ApCfg.MBSSID[apidx].wdev;
    TIM_BUF &buf = wdev->bcn_buf.tim_buf;
    if (buf.bTimSntReq != TRUE)
        return;
    if (!buf.TimPkt) {
        LOG(LOG_TX, LOG_ERROR, "%s():Invalid TimPkt for MBSS[%d]\n", __func__, apidx);
        return;
    }
    if (!WdevSearchByAddress(pAd, wdev->if_addr)) // the interface is not registered, so it can't send
        return;
    buf.TimIELocation = offsetof(TimFrame, id);
    compose_tim_frame(pAd, wdev, buf.TimPkt->data);
    VS54xx_UpdateBcnAndTimToMcu(pAd, wdev, sizeof(TimFrame), buf.TimIELocation, TRUE);
}

void APMakeAllTimFrame(VSMP_ADAPTER *pAd)
{
    for (u32 i = 0; i < pAd->ApCfg.BssidNum && i < MAX_MBSSID_NUM; i++)
        APMakeBssTimFrame(pAd, i);
}
