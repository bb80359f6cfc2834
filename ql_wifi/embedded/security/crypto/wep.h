// WEP in software.
#pragma once

#include "ql_wifi/records/security.h"

// In place, from the IV on; the length becomes the payload's. FALSE: another key, or a damaged frame.
int VSMPSoftDecryptWEP(const SEC_WEP_KEY *, u8 *frame, u32 *len);
