/*
 * Returns a length of 0 and leaves the span unwritten.
 */
#include "ql_wifi/embedded/common/wps/wsc_messages.h"

u32 BuildMessageNACK(VSMP_ADAPTER *, WSC_CTRL *, std::span<u8>) { return 0; }
