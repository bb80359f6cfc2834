#include "ql_wifi/embedded/common/address_translation/cmm_mat.h"

int MATPktRxNeedConvert(VSMP_ADAPTER *, NetDevice *) { return FALSE; }
int MATEngineRxHandle(VSMP_ADAPTER *, NDIS_PACKET *) { return 0; }
void MATEngineExit(VSMP_ADAPTER *) {}
NDIS_PACKET *MATEngineTxHandle(VSMP_ADAPTER *, NDIS_PACKET *, u32) { return nullptr; }
void MATEngineInit(VSMP_ADAPTER *) {}
