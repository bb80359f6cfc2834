#include "ql_wifi/embedded/common/transmit/air_time.h"

#include "ql_wifi/embedded/common/modes/mlme_rates.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/records/adapter.h"

static constexpr u32 divide_rounding_up(u32 a, u32 b) { return (a + b - 1) / b; }

u16 VSMPCalcDuration(VSMP_ADAPTER *pAd, u8 rate, u32 len)
{
    constexpr u8 rate_1m = 0;
    constexpr u32 ofdm_frame = 26; // us: preamble, SIGNAL field and signal extension
    if (rate >= RATE_IDX_NUM)
        return ofdm_frame;
    const u32 units = RateIdTo500Kbps[rate];
    if (rate >= RATE_IDX_6M)
        return u16(ofdm_frame + 4 * divide_rounding_up(4 * len + 11, units));
    const bool short_preamble = rate != rate_1m && flags_any(&pAd->OpStatusFlags, OP_STATUS_SHORT_PREAMBLE);
    return u16((short_preamble ? 96 : 192) + divide_rounding_up(16 * len, units));
}
