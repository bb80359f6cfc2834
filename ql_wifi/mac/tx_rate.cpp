#include "ql_wifi/mac/tx_rate.h"

#include "ql_wifi/os/linux/log.h"

u16 tx_rate_to_tmi_rate(u8 mode, u8 mcs, u8 nsts, u8 stbc, u8 preamble)
{
    constexpr u8 cck_long[] = {0, 1, 2, 3}, cck_short[] = {5, 6, 7};
    constexpr u8 ofdm[] = {0xB, 0xF, 0xA, 0xE, 0x9, 0xD, 0x8, 0xC};

    switch (mode) {
    case MODE_CCK:
        if (preamble)
            return mcs < std::size(cck_long) ? cck_long[mcs] : 0;
        return mcs < std::size(cck_short) ? cck_short[mcs] : 0;
    case MODE_OFDM:
        return mcs < std::size(ofdm) ? ofdm[mcs] | MODE_OFDM << 6 : 0;
    case MODE_HTMIX:
    case MODE_HTGREENFIELD:
    case MODE_VHT:
        return (mcs & 0x3F) | mode << 6 | ((nsts - 1) & 3) << 9 | (stbc == 1) << 11;
    default:
        LOG(LOG_HW, LOG_ERROR, "%s():Invalid mode(mode=%d)\n", __func__, mode);
        return 0;
    }
}

u8 get_nsts_by_mcs(u8 mode, u8 mcs, u8 stbc, u8 vht_nss)
{
    u8 streams = 1;
    if (mode == MODE_VHT)
        streams = vht_nss;
    else if ((mode == MODE_HTMIX || mode == MODE_HTGREENFIELD) && mcs != 32)
        streams = mcs / 8 + 1;
    else
        return 1;
    return stbc && streams == 1 ? 2 : streams;
}
