// What a received buffer is: a frame, whose RX_BLK is filled, or one of the chip's reports, which is dealt with here.
#pragma once

#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/rxd.h"

#include <span>

// Fills the block, and takes the descriptor off the packet. Returns the descriptor's length. 0: it was a report, or no
// whole frame.
u16 QLFillRxBlkAndPacketProcess(VSMP_ADAPTER *, RX_BLK *, NDIS_PACKET *);

// A buffer that goes back unread: only tokens that it returns are taken.
int pkt_alloc_fail_handle(VSMP_ADAPTER *, RX_BLK *, NDIS_PACKET *);
inline bool is_token_report(std::span<const u8> buffer)
{
    return buffer.size() >= sizeof(le32) && buffer[3] >> 5 == RMAC_RX_PKT_TYPE_TX_FREE_NOTIFY;
}
void free_tokens_of_unread_buffer(VSMP_ADAPTER *, std::span<const u8> buffer);

// The reports. The packet stays the caller's.
int txs_handler(VSMP_ADAPTER *, RX_BLK *, NDIS_PACKET *);
int rxv_handler(VSMP_ADAPTER *, RX_BLK *, NDIS_PACKET *);
int tmr_handler(VSMP_ADAPTER *, RX_BLK *, NDIS_PACKET *);
int tx_free_event_handler(VSMP_ADAPTER *, RX_BLK *, NDIS_PACKET *);
int rx_mcu_event_handler(VSMP_ADAPTER *, RX_BLK *, NDIS_PACKET *);

// Rate and signal into the block.
enum : u8 { RXV_OF_REPORT = 1, RXV_OF_FRAME = 2 };           // an RXV_ENTRY, an RXD_VECTOR
void store_rx_signal_and_rate(RX_BLK *, const RXD_VECTOR *); // not for data frames, of which no code needs the signal
void parse_report_vector(VSMP_ADAPTER *, u8 kind, RX_BLK *, const RXV_ENTRY *);
inline void store_rx_rate(RX_BLK *pRxBlk, const le32 *vector)
{
    pRxBlk->rate_words[0] = vector[0];
    pRxBlk->rate_words[1] = vector[1];
}
inline void ParseRxVPacket(VSMP_ADAPTER *pAd, u8 kind, RX_BLK *pRxBlk, const void *vector)
{
    constexpr u8 type_mask = 0x0C, data = 0x08;
    if (kind != RXV_OF_FRAME)
        return parse_report_vector(pAd, kind, pRxBlk, static_cast<const RXV_ENTRY *>(vector));
    const auto *of_frame = static_cast<const RXD_VECTOR *>(vector);
    store_rx_rate(pRxBlk, of_frame->word);
    if ((pRxBlk->pHeader[0] & type_mask) != data)
        store_rx_signal_and_rate(pRxBlk, of_frame);
}
u16 rx_vector_rate(const u32 (&words)[2]); // as rate_bits(): of RX_BLK.rate_words and LastRxRateWords
// True: the Order bit of a frame marks two aggregated frames, as stations with a chip of this vendor send them at CCK
// and OFDM rates. False: it marks an HT control field.
inline bool order_bit_marks_aggregate(const MAC_TABLE_ENTRY *from, const RX_BLK *pRxBlk)
{
    return rx_vector_rate(pRxBlk->rate_words) >> 13 < MODE_HTMIX && from->CapFlags & STA_CAP_AGGREGATION;
}
void ParseRxVStat(VSMP_ADAPTER *, const RXV_ENTRY *);
// Switches the chip's reports with condition numbers on or off, for all bands.
void set_channel_condition_reports_enabled(VSMP_ADAPTER *, bool on);

void dump_rxblk(VSMP_ADAPTER *, const RX_BLK *);
