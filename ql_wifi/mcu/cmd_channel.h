// Commands to the firmware: channel switches with the power limits of the channel, antennas, and off-channel periods.
#pragma once

#include "ql_wifi/records/channel.h"
#include "ql_wifi/records/chip.h"

inline bool is_5g_channel(const CHANNEL_SWITCH_CFG &cfg)
{
    return cfg.Channel_Band || is_5g_channel(cfg.ControlChannel);
}

// All these commands except QlCmdBgndScanNotify() contain a central channel, and return STATUS_INVALID if it is 0.
Status QlCmdChannelSwitch(VSMP_ADAPTER *, CHANNEL_SWITCH_CFG);
// Sets the number of TX streams and the receive antennas. At 160 and 80+80 MHz, each stream needs two antennas. The
// function then changes TxStream to the number of antennas: 1 becomes 2, and any other value becomes 4.
Status QlCmdSetTxRxPath(VSMP_ADAPTER *, CHANNEL_SWITCH_CFG *);
// Sets the channel and the antennas of a receive path for an off-channel period. Each byte of the two words contains
// one value, from the lowest byte on:
// - channel_word: control channel, central channel, channel width (BW_*), number of TX streams
// - path_word: mask of receive antennas, reason, band
Status QlCmdBgndScan(VSMP_ADAPTER *, u32 channel_word, u32 path_word);
// Notifies the firmware that a background scan starts or ends. function_and_status: the lowest byte is the function,
// the next byte is the status.
Status QlCmdBgndScanNotify(VSMP_ADAPTER *, u32 function_and_status);
Status CmdChPrivilege(VSMP_ADAPTER *, u8 request, u8 control_channel, u8 central_channel, u8 bw);

// SKU_POWER_NUM is the number of power values for a channel. First come the limits of 49 rates in half dBm. Then
// follow, for 1 to 4 streams, the differences from the limit for 4 streams, in half dB.
//
// The functions below copy power values from the driver's tables into the caller's array. band: 0 for 2.4 GHz, 1 for 5
// GHz. If a table has no row for the channel or the number of streams, the array stays unchanged. The table of
// ql_FillBfBackOffParameter() is always empty.
constexpr u32 SKU_POWER_NUM = 53;
void ql_FillSkuParameter(VSMP_ADAPTER *, u8 channel, u8 band, u8 tx_streams, u8 power[SKU_POWER_NUM]);
void ql_FillBFBackoff(VSMP_ADAPTER *, u8 channel, u8 band, u8 power[3]); // power: the limits for 4, 3 and 2 TX paths
void ql_FillBfBackOffParameter(VSMP_ADAPTER *, u8 nss, u8 gain[4]);
