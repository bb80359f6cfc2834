// Commands to the firmware: the record of a station, and its block-ack sessions. Both commands wait for the answer.
// They return the firmware's status (0 on success), 1 if the command was not sent or no usable answer came, or 3 if
// there was no memory for the message.
#pragma once

#include "ql_wifi/mcu/cmd_elements.h"
#include "ql_wifi/records/chip.h"

// Sends the record of a station. If the firmware refuses a record that connects or disconnects the station, sends a
// record that only disconnects the station, and then the refused record again.
Status CmdExtStaRecUpdate(VSMP_ADAPTER *, STA_REC_CFG);
Status CmdExtStaRecBaUpdate(VSMP_ADAPTER *, STA_REC_BA_CFG);

// True: the firmware's record of the station disables A-MSDUs, because TxAggAdjsut is on and the station can't receive
// four streams.
bool tx_check_for_agg_adjust(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);
