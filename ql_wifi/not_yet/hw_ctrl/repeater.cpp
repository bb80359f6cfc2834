/*
 * Returns 0 without switching the repeater function.
 */
#include "ql_wifi/not_yet/elsewhere.h"

int AsicSetReptFuncEnable(VSMP_ADAPTER *, u8) { return 0; }
