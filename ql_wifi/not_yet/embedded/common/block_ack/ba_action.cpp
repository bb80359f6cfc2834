#include "ql_wifi/embedded/common/block_ack/ba_action.h"

#include "ql_wifi/records/adapter.h"

void BATableInit(VSMP_ADAPTER *) {}
void ba_timeout_flush(VSMP_ADAPTER *pAd) { pAd->ba_flush_pending = 0; }
int ba_reordering_resource_init(VSMP_ADAPTER *, u32) { return TRUE; }
void ba_reordering_resource_release(VSMP_ADAPTER *) {}
void BAOriSessionSetUp(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, u8, u16, u32, u8) {}
void BARecSessionTearDown(VSMP_ADAPTER *, u8, u8, u8) {}
void ORIBATimerTimeout(VSMP_ADAPTER *) {}
void BASessionTearDownALL(VSMP_ADAPTER *, u8) {}
void BAOriSessionTearDown(VSMP_ADAPTER *, u8, u8, u8, u8) {}
