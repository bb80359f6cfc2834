#include "tests/embedded/common/ring_board.h"

#include "ql_wifi/chip/ql5290.h"
#include "ql_wifi/embedded/common/cmm_data_pci.h"
#include "ql_wifi/embedded/common/cmm_mac_pci.h"
#include "ql_wifi/embedded/common/rx_ring.h"
#include "ql_wifi/embedded/tx_rx/rx_dispatch.h"
#include "ql_wifi/hw_ctrl/cmm_chip_ql.h"
#include "ql_wifi/hw_ctrl/hdev.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"

#include "platform/kernel/sched.h"

#include <cstring>
#include <gtest/gtest.h>

RingBoard::RingBoard()
    : bound(kernel, card), dev(kern::netdev_alloc(0)), bss(pAd->ApCfg.MBSSID[0]), station(pAd->MacTab.Content[STATION])
{
    pAd->MACVersion = CHIP_REV_E3;
    ql5290_init(pAd);
    pAd->archOps.archFillRxBlkAndPktProcess = QLFillRxBlkAndPacketProcess;
    pAd->Flags = fVSMP_ADAPTER_START_UP | fVSMP_ADAPTER_MLME_INITIALIZED;

    bss.wdev.if_dev = dev;
    pAd->wdev_list[0] = &bss.wdev;
    station.EntryType = ENTRY_TYPE_STA_CLIENT;
    station.wcid = STATION;
    station.wdev = &bss.wdev;
    station.pMbss = &bss;

    EXPECT_EQ(0, HcCfgInit(pAd));
    VSMPInitHifAdapterBlock(pAd);
    EXPECT_EQ(STATUS_OK, VSMPAllocTxRxRingMemory(pAd));
    EXPECT_EQ(STATUS_OK, VSMPInitTxRxRingMemory(pAd));
    ql_asic_init_txrx_ring(pAd);
    VS54XXDMAEnable(pAd);
}

RingBoard::~RingBoard()
{
    VS54XXDMADisable(pAd);
    VSMPResetTxRxRingMemory(pAd);
    VSMPFreeTxRxRingMemory(pAd);
    HcCfgExit(pAd);
    kern::netdev_free(dev);
}

static void fill(u8 *bytes, std::size_t length)
{
    static u8 first;
    first++;
    for (std::size_t i = 0; i < length; i++)
        bytes[i] = u8(first + i * 7);
}

NDIS_PACKET *RingBoard::packet(std::size_t length, u8 wcid)
{
    NDIS_PACKET *pkt = VsmpOSNetPktAlloc(pAd, u32(length));
    u8 *bytes = kern::packet_put(pkt, u32(length));
    fill(bytes, length);
    bytes[0] = 0x02; // to one station
    packet_marks(pkt).wcid = wcid;
    return pkt;
}

NDIS_PACKET *RingBoard::managementPacket(std::size_t length)
{
    NDIS_PACKET *pkt = VsmpOSNetPktAlloc(pAd, u32(TXD_LEN + length));
    u8 *bytes = kern::packet_put(pkt, u32(TXD_LEN + length));
    fill(bytes + TXD_LEN, length);
    const MGMT_TX_INFO info = {.length = u32(length), .hdr_len = 24, .q_idx = 16, .omac_idx = 0};
    EXPECT_EQ(0, write_tmac_info(pAd, txd_at(bytes), &info, {}));
    return pkt;
}

void RingBoard::served(u64 us)
{
    for (const u64 end = kern::now_us() + us; kern::now_us() < end;) {
        kernel.run(100);
        VSMPHandleTxRingDmaDoneInterrupt(pAd, 0x1);
        u32 pending = 0;
        do {
            RX_BLK block = {}, *pRxBlk = &block;
            u8 again;
            if (NDIS_PACKET *pkt = GetPacketFromRxRing(pAd, &pRxBlk, &again, &pending, 0))
                free_received(pAd, pRxBlk, pkt);
        } while (pending);
        RxRing1DoneInterruptHandle(pAd);
    }
}
