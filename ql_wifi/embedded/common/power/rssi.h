// Converts the signal strength that the chip reports for a received frame to dBm.
#pragma once

#include "ql_wifi/records/adapter.h"

constexpr s8 RSSI_NO_SIGNAL = -99; // dBm: result for a receive path that has no signal or does not exist
// dBm: the chip reports this value or less for a receive path that has received nothing. If the station's band does not
// use the path, the value can also be above 0.
constexpr s8 RSSI_NOTHING_HEARD = -110;

inline s8 ConvertToRssi(const VSMP_ADAPTER *pAd, const s8 *raw, u8 chain, u8 channel)
{
    if (chain >= (pAd->Antenna & 0xF) || raw[chain] >= 0 || raw[chain] <= RSSI_NOTHING_HEARD)
        return RSSI_NO_SIGNAL;
    return s8(raw[chain] + pAd->RssiOffset[is_5g_channel(channel)][chain] - pAd->LnaGain);
}
