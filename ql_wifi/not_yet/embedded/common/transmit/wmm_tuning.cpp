#include "ql_wifi/embedded/common/transmit/wmm_tuning.h"

void ql_dynamic_wmm_be_tx_op(VSMP_ADAPTER *, u32) {}
