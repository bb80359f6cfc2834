/*
 * The WMM tuning hooks leave the EDCA settings as they are.
 */
#include "ql_wifi/embedded/common/transmit/wmm_tuning.h"

void ql_dynamic_wmm_be_tx_op(VSMP_ADAPTER *, u32) {}
void CCI_ACI_scenario_maintain(VSMP_ADAPTER *) {}
void Mumimo_scenario_maintain(VSMP_ADAPTER *) {}
