#include "ql_wifi/test_mode/ate_cal.h"

#include "ql_wifi/records/adapter.h"

int QlATE_DCOC_Cal_Store_Proc(VSMP_ADAPTER *, u32) { return 0; }
int QlATE_DPD_Cal_Store_Proc(VSMP_ADAPTER *, u32) { return 0; }
int QlATE_PA_Trim_Proc(VSMP_ADAPTER *, const u32 *) { return 0; }
int QlATE_Pre_Cal_Proc(VSMP_ADAPTER *, u8, u32) { return 0; }
int QL_ATERFTestCB(VSMP_ADAPTER *, const u8 *, u32) { return 0; }
int QL_ATESetCapWiFiSpectrum(VSMP_ADAPTER *, const ICAP_PARAM &) { return 0; }
int QL_ATEGetCapWiFiSpectrum(VSMP_ADAPTER *, ICAP_STATUS *) { return 0; }
