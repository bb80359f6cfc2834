#include "ql_wifi/txbf/cmm_txbf.h"

void TxBfProfileTagPrint(VSMP_ADAPTER *, u8, const u8 *) {}
void TxBfProfileDataPrint(VSMP_ADAPTER *, u16, const u8 *) {}
void TxBfProfilePnPrint(u8, const u8 *) {}
void TxBfProfileMemAllocMap(const u8 *) {}
void StaRecBfRead(VSMP_ADAPTER *, const u8 *) {}
bool is_mu_capable(VSMP_ADAPTER *, u8) { return false; }
