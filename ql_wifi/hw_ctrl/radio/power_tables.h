// Transmit power of each channel. The limits are loaded from two files of the board maker. The second file has the
// limits for beamforming. The power itself is stored in the EEPROM image.
#pragma once

#include "ql_wifi/records/adapter.h"

// QlSingleSkuLoadParam() loads the power limits of each channel from ql5290-sku.dat, and QlBfBackOffLoadTable() loads
// the limits for beamforming from ql5290-sku-bf.dat. If the file doesn't exist, there are no limits, and the result is
// true. If the file can't be read or there is no memory, the list of limits is empty, and the result is false.
bool QlSingleSkuLoadParam(VSMP_ADAPTER *);
bool QlBfBackOffLoadTable(VSMP_ADAPTER *);
void QlSingleSkuUnloadParam(VSMP_ADAPTER *); // may also be called if nothing was loaded
void QlBfBackOffUnloadTable(VSMP_ADAPTER *);

// Returns the power offset that the firmware reported for a rate, in units of 0.5 dB. Returns 0 unless test mode
// applies the power limits.
s8 SKUTxPwrOffsetGet(VSMP_ADAPTER *, u8 band, u8 bw, u8 phy_mode, u8 mcs, u8 nss, u8 spe);

// --- frequency of a channel, and its power in the EEPROM image -------------------------------------------------------
u8 TxPowerGetChBand(u8 band, u8 central_channel); // returns 1 for 5 GHz, 0 for 2.4 GHz
u32 QlATECh2Freq(u32 channel, u32 channel_band);  // returns MHz, or 0 for an unknown channel
// Returns the offset in the EEPROM image at which the transmit power of this antenna on this channel is stored. Returns
// 0 for an unknown channel or antenna.
u32 QlATEGetTxPwrGroup(u8 channel, u8 channel_band, u8 antenna);
