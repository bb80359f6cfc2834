#include "ql_wifi/txbf/cmm_txbf_ql.h"

void ql_WrapTxBFInit(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const ASSOC_REQ_INFO *, u8) {}
int ql_WrapClientSupportsETxBF(VSMP_ADAPTER *, const u8 *) { return FALSE; }
int ql_WrapClientSupportsVhtETxBF(VSMP_ADAPTER *, const u8 *) { return FALSE; }
int ql_AsicBfStaRecUpdate(VSMP_ADAPTER *, WDEV *, u8, u8) { return TRUE; }
int ql_AsicBfStaRecRelease(VSMP_ADAPTER *, u8, u8) { return TRUE; }
void ql_AsicClientBfCap(VSMP_ADAPTER *, MAC_TABLE_ENTRY *) {}
int ql_Trigger_Sounding_Packet(VSMP_ADAPTER *, u8, u32, u8, u8, const u8 *) { return STATUS_OK; }
int StaRecBfUpdate(const MAC_TABLE_ENTRY *, CMD_STAREC_BF_T *) { return 1; } // zeros would spoil the whole record
