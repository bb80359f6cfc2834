/*
 * Gives MCS 7, the top single-stream HT rate, whatever the arguments; VHT setup is ignored.
 */
#include "ql_wifi/embedded/common/modes/ht_station.h"

#include "ql_wifi/embedded/common/modes/vht.h"

u8 get_ht_max_mcs(const VSMP_ADAPTER *, const u8 *, const u8 *) { return 7; }
void vsmp_set_vht(VSMP_ADAPTER *, DESIRED_HT_PHY_INFO *) {}
