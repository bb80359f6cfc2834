/*
 * Answers FALSE and leaves both channel arguments unwritten.
 */
#include "ql_wifi/embedded/common/modes/ht.h"

int get_ht_cent_ch(VSMP_ADAPTER *, u8 *, u8 *, u8) { return FALSE; }
