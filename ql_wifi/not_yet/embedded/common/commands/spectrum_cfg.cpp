/*
 * Keeps the low 16 bits of register 0x10C04: 0xABCD1234 gives 0x1234.
 */
#include "ql_wifi/embedded/common/commands/spectrum_cfg.h"

#include "ql_wifi/hw_ctrl/access/registers.h"

u32 Get_Icap_WifiSpec_Capture_Node_Info(VSMP_ADAPTER *pAd) { return reg_read(pAd, 0x10C04) & 0xFFFF; }
