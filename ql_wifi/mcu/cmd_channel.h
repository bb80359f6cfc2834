// Commands to the firmware: channel switches with the power limits of the channel, antennas, and off-channel periods.
#pragma once

#include "ql_wifi/records/channel.h"
#include "ql_wifi/records/chip.h"

inline bool is_5g_channel(const CHANNEL_SWITCH_CFG &cfg)
{
    return cfg.Channel_Band || is_5g_channel(cfg.ControlChannel);
}

// These commands return 0 or an error, and -1 if the central channel is 0. QlCmdChannelSwitch() sets `unanswered` to 1
// if the command was sent, but no usable answer came.
[[nodiscard]] int QlCmdChannelSwitch(VSMP_ADAPTER *, CHANNEL_SWITCH_CFG, u8 *unanswered = nullptr);
// Sets the number of TX streams and the receive antennas. At 160 MHz, also changes TxStream to 2 or 4, since each
// stream needs two antennas.
[[nodiscard]] int QlCmdSetTxRxPath(VSMP_ADAPTER *, CHANNEL_SWITCH_CFG *);
// Sets channel and antennas of a receive path for a background scan. The words contain one value in each byte, from the
// lowest byte on. channel_word: control channel, central channel, width (BW_*), TX streams. path_word: mask of receive
// antennas, reason, band.
[[nodiscard]] int QlCmdBgndScan(VSMP_ADAPTER *, u32 channel_word, u32 path_word);
// The lowest byte is the function, the next byte the status.
[[nodiscard]] int QlCmdBgndScanNotify(VSMP_ADAPTER *, u32 function_and_status);
[[nodiscard]] int CmdChPrivilege(VSMP_ADAPTER *, u8 request, u8 control_channel, u8 central_channel, u8 bw);

// The functions below read power limits from the driver's tables. band: 0 for 2.4 GHz, 1 for 5 GHz. If no row of a
// table has the channel, the caller's array stays unchanged.
constexpr u32 SKU_POWER_NUM = 53; // limits of 49 rates, then the reductions for 1 to 4 streams
void ql_FillSkuParameter(VSMP_ADAPTER *, u8 channel, u8 band, u8 tx_streams, u8 power[SKU_POWER_NUM]);
void ql_FillBFBackoff(VSMP_ADAPTER *, u8 channel, u8 band, u8 power[3]); // power: for 4, 3 and 2 TX paths
void ql_FillBfBackOffParameter(VSMP_ADAPTER *, u8 nss, u8 gain[4]);
