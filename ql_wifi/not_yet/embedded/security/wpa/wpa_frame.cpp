/*
 * The TKIP MIC check returns TRUE without computing one; deauthentication sends nothing.
 */
#include "ql_wifi/embedded/security/wpa/wpa_frame.h"

int vsmp_chk_tkip_mic(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, RX_BLK *) { return TRUE; }
void MlmeDeAuthAction(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, u16, u8) {}
