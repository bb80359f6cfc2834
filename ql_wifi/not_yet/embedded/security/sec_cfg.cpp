/*
 * Maps any cipher value to hardware suite 0.
 */
#include "ql_wifi/embedded/security/sec_cfg.h"

u8 SecHWCipherSuitMapping(u32) { return 0; }
