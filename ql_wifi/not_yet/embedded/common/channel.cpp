/*
 * The channel check ignores its arguments and changes nothing.
 */
#include "ql_wifi/embedded/common/channel.h"

void N_ChannelCheck(VSMP_ADAPTER *, u8, u8) {}
