/*
 * Channel and path commands return 0 without sending anything. The backoff buffer and both
 * calibration results stay unwritten, so a 0 does not mean they were filled.
 */
#include "ql_wifi/mcu/cmd_channel.h"

int QlCmdChannelSwitch(VSMP_ADAPTER *, CHANNEL_SWITCH_CFG) { return 0; }
int QlCmdSetTxRxPath(VSMP_ADAPTER *, const CHANNEL_SWITCH_CFG *) { return 0; }
void ql_FillBFBackoff(VSMP_ADAPTER *, u8, u8, u8 *) {}
int QlCmdGetRXDCOCCalResult(VSMP_ADAPTER *, u8, CAL_TARGET, DCOC_RESULT *) { return 0; }
int QlCmdGetTXDPDCalResult(VSMP_ADAPTER *, u8, CAL_TARGET, DPD_RESULT *) { return 0; }
