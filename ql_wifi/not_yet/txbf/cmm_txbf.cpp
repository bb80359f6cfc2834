#include "ql_wifi/txbf/cmm_txbf.h"

int ql_Trigger_Sounding_Packet(VSMP_ADAPTER *, u8, u32, u8, u8, const u8 *) { return STATUS_OK; }
