/*
 * Returns FALSE without touching the data or its length.
 */
#include "ql_wifi/embedded/security/crypto/wep.h"

int VSMPSoftDecryptWEP(const SEC_WEP_KEY *, u8 *, u32 *) { return FALSE; }
