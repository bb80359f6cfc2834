#include "ql_wifi/embedded/common/profile/profile_igmp.h"

#include "ql_wifi/embedded/common/profile/multi_profile.h"
#include "ql_wifi/embedded/common/profile/profile_keys.h"

#include <algorithm>

void vsmp_read_igmp_snoop_from_file(VSMP_ADAPTER *pAd, char *value, const char *text)
{
    if (!VSMPGetKeyParameter("IgmpSnEnable", value, 128, text, KEEP_SPACES))
        return;
    const VALUE_LIST values = split_values(value);
    for (u32 i = 0; i < std::min(values.num, HDEV_BAND_NUM); i++) {
        const u8 band = vsmp_band_index_get_by_order(pAd, i);
        pAd->IgmpSnEnable[band] = u8(parse_decimal(values.at[i]));
        LOG(LOG_CFG, LOG_TRACE, " Band[%d]-IGMP Snooping Enable=%d\n", band, pAd->IgmpSnEnable[band]);
    }
}
