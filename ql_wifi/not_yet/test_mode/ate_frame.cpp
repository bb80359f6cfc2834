#include "ql_wifi/test_mode/ate_frame.h"

#include "ql_wifi/records/adapter.h"

int QL_ATEGenPkt(VSMP_ADAPTER *, u8) { return 0; }
u32 ate_frame_len(const ATE_BAND_INFO &) { return 0; }
int ql_ate_mcs32_handle(VSMP_ADAPTER *, u8, u8) { return 0; }
u32 ql_ate_get_txlen_by_pkt_tx_time(const ATE_BAND_INFO &) { return 0; }
ATE_FRAME_KIND ql_ate_get_hlen_by_pkt_tx_time(const ATE_BAND_INFO &, u32) { return {}; }
u8 ant_to_spe_idx(u32) { return 0; }
