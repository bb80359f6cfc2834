/*
 * Multicast filter init, reset and member deletion have no effect.
 */
#include "ql_wifi/embedded/common/multicast/igmp_snoop.h"

void IgmpGroupDelMembers(VSMP_ADAPTER *, const u8 *, WDEV *, u8) {}
void MulticastFilterTableInit(VSMP_ADAPTER *) {}
void MultiCastFilterTableReset(VSMP_ADAPTER *) {}
