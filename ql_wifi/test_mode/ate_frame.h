// Builds the test frame of a band: TX descriptor, 802.11 header and payload in the band's buffer.
#pragma once

#include "ql_wifi/records/ate.h"

struct VSMP_ADAPTER;

// 802.11 header that the test frames of a band have until a command changes it
extern const u8 TemplateFrame[ATE_HEADER_LEN];

// Builds the frame from the band's settings. Returns an error if the band has no buffer, the length is invalid, or the
// firmware refuses the rate.
[[nodiscard]] int QL_ATEGenPkt(VSMP_ADAPTER *, u8 band);
[[nodiscard]] int ql_ate_mcs32_handle(VSMP_ADAPTER *, u8 wcid, u8 bw);

// Length and header of test frames that last PktTxTime.
u32 ql_ate_get_txlen_by_pkt_tx_time(const ATE_BAND_INFO &); // returns bytes, or 0 for an unknown PHY mode
struct ATE_FRAME_KIND {
    u8 HdrLen;
    u8 NeedQos, NeedAmsdu, NeedAmpdu;
};
ATE_FRAME_KIND ql_ate_get_hlen_by_pkt_tx_time(const ATE_BAND_INFO &, u32 length);
u8 ant_to_spe_idx(u32 paths); // returns the spatial extension for a mask of TX paths
