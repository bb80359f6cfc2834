#include "ql_wifi/embedded/ap/msg_routing.h"

int ApCliMsgTypeSubst(VSMP_ADAPTER *, std::span<const u8>, u32 *, u32 *) { return FALSE; }
