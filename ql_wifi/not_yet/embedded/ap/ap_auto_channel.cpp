#include "ql_wifi/embedded/ap/ap_auto_channel.h"

u8 APAutoSelectChannel(VSMP_ADAPTER *, u32, u8) { return 0; }
