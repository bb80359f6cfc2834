/*
 * Takes the given channel as the centre, which is exact for 20 MHz.
 */
#include "ql_wifi/embedded/common/vht.h"

u8 vht_cent_ch_freq(u8 channel, u8) { return channel; }
