// The frame that a band sends: descriptor, header and payload in the band's buffer.
#pragma once

#include "ql_wifi/records/ate.h"

struct VSMP_ADAPTER;

extern const u8 TemplateFrame[ATE_HEADER_LEN]; // a new card's header

// Builds it as the band is set. 1: no buffer, or a length that can't be.
[[nodiscard]] int QL_ATEGenPkt(VSMP_ADAPTER *, u8 band);
[[nodiscard]] int ql_ate_mcs32_handle(VSMP_ADAPTER *, u8 wcid, u8 bw);

// Frames that last PktTxTime.
u32 ql_ate_get_txlen_by_pkt_tx_time(const ATE_BAND_INFO &); // 0: no such rate
struct ATE_FRAME_KIND {
    u8 HdrLen;
    u8 NeedQos, NeedAmsdu, NeedAmpdu;
};
ATE_FRAME_KIND ql_ate_get_hlen_by_pkt_tx_time(const ATE_BAND_INFO &, u32 length);
u8 ant_to_spe_idx(u32 paths); // the spatial extension of a set of antennas
