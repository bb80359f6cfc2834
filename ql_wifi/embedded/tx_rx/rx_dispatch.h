// Reads the descriptor of a received buffer. For an 802.11 frame, the RX_BLK is filled. A report of the chip is handled
// at once.
#pragma once

#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/rxd.h"

#include <span>

// Fills the RX_BLK for a received frame, and removes the descriptor from the packet. Returns the length of the
// descriptor with its padding. 0: the buffer contained a report, which was handled, or an incomplete frame.
u16 QLFillRxBlkAndPacketProcess(VSMP_ADAPTER *, RX_BLK *, NDIS_PACKET *);

// For a buffer that the driver drops: frees the tokens in it if the buffer is a token report. Not called at present.
void pkt_alloc_fail_handle(VSMP_ADAPTER *, RX_BLK *, NDIS_PACKET *);
inline bool is_token_report(std::span<const u8> buffer)
{
    return buffer.size() >= sizeof(le32) && buffer[3] >> 5 == RMAC_RX_PKT_TYPE_TX_FREE_NOTIFY;
}
void free_tokens_of_unread_buffer(VSMP_ADAPTER *, std::span<const u8> buffer);

// Handlers for the chip's reports. The caller keeps the packet.
void txs_handler(VSMP_ADAPTER *, RX_BLK *, NDIS_PACKET *);
void rxv_handler(VSMP_ADAPTER *, RX_BLK *, NDIS_PACKET *);
void tmr_handler(VSMP_ADAPTER *, RX_BLK *, NDIS_PACKET *);
void tx_free_event_handler(VSMP_ADAPTER *, RX_BLK *, NDIS_PACKET *);
void rx_mcu_event_handler(VSMP_ADAPTER *, RX_BLK *, NDIS_PACKET *);

// The functions below copy data from a receive vector into the RX_BLK: the rate, and for some frames the signal
// strength. kind: RXV_OF_REPORT for an RXV_ENTRY from a report, RXV_OF_FRAME for the RXD_VECTOR in a frame's
// descriptor.
enum : u8 { RXV_OF_REPORT = 1, RXV_OF_FRAME = 2 };
// Copies signal strength and rate. For data frames, this function is called only during a factory test. Otherwise,
// their rx_signal stays 0.
void store_rx_signal_and_rate(RX_BLK *, const RXD_VECTOR *);
void parse_report_vector(VSMP_ADAPTER *, u8 kind, RX_BLK *, const RXV_ENTRY *);
inline void store_rx_rate_words(RX_BLK *pRxBlk, const le32 *vector)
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
    store_rx_rate_words(pRxBlk, of_frame->word);
    if ((pRxBlk->pHeader[0] & type_mask) != data)
        store_rx_signal_and_rate(pRxBlk, of_frame);
}
u16 rx_vector_rate(const u32 (&words)[2]); // decodes RX_BLK::rate_words or LastRxRateWords; returns a rate_bits() value
// True: the frame's Order bit means that the frame contains two aggregated frames. Stations with a chip of this vendor
// send such frames at CCK and OFDM rates. False: the bit means that the frame has an HT control field.
inline bool order_bit_marks_aggregate(const MAC_TABLE_ENTRY *from, const RX_BLK *pRxBlk)
{
    return rx_vector_rate(pRxBlk->rate_words) >> 13 < MODE_HTMIX && from->CapFlags & STA_CAP_AGGREGATION;
}
void ParseRxVStat(VSMP_ADAPTER *, const RXV_ENTRY *);
// Switches the chip's reports of channel condition numbers on or off, for all bands.
void set_channel_condition_reports_enabled(VSMP_ADAPTER *, bool on);

void dump_rxblk(VSMP_ADAPTER *, const RX_BLK *);
