// Commands to the firmware: a channel with its power limits, its antennas, and visits to other channels.
#pragma once

#include "ql_wifi/records/channel.h"
#include "ql_wifi/records/chip.h"

inline bool is_5g_channel(const CHANNEL_SWITCH_CFG &cfg)
{
    return cfg.Channel_Band || is_5g_channel(cfg.ControlChannel);
}

// 0, or the status of what went wrong; -1 for a central channel of 0.
[[nodiscard]] int QlCmdChannelSwitch(VSMP_ADAPTER *, CHANNEL_SWITCH_CFG,
                                     u8 *unanswered = nullptr); // as in CMD_MSG_ATTR
[[nodiscard]] int QlCmdSetTxRxPath(VSMP_ADAPTER *,
                                   CHANNEL_SWITCH_CFG *); // at 160 MHz also settles the number of TX streams
// Control channel, central channel, bandwidth and TX streams; antennas, reason and band: a byte each, from bit 0 on.
[[nodiscard]] int QlCmdBgndScan(VSMP_ADAPTER *, u32 channel_word, u32 path_word);
[[nodiscard]] int QlCmdBgndScanNotify(VSMP_ADAPTER *, u32 function_and_status); // a byte each
[[nodiscard]] int CmdChPrivilege(VSMP_ADAPTER *, u8 request, u8 control_channel, u8 central_channel, u8 bw);

// From the tables for a channel of one band (0: 2.4 GHz, 1: 5 GHz); untouched where no row has it.
constexpr u32 SKU_POWER_NUM = 53; // 49 rates, then what 1 to 4 streams take off
void ql_FillSkuParameter(VSMP_ADAPTER *, u8 channel, u8 band, u8 tx_streams, u8 power[SKU_POWER_NUM]);
void ql_FillBFBackoff(VSMP_ADAPTER *, u8 channel, u8 band, u8 power[3]); // for 4, 3 and 2 streams
void ql_FillBfBackOffParameter(VSMP_ADAPTER *, u8 nss, u8 gain[4]);
