/*
 * The channel check returns at once and leaves the adapter unchanged.
 */
#include "ql_wifi/embedded/common/channels/channel.h"

void N_ChannelCheck(VSMP_ADAPTER *, u8, u8) {}
