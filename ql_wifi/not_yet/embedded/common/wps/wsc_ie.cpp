/*
 * The builders return a length of 0 and leave their spans unwritten; received WPS elements are not
 * parsed and the u16 output is untouched.
 */
#include "ql_wifi/embedded/common/wps/wsc.h"

void WscCheckWpsIeFromWpsAP(VSMP_ADAPTER *, std::span<const u8>, u16 *) {}
u32 WscBuildProbeReqIE(VSMP_ADAPTER *, u8, u8, std::span<u8>) { return 0; }
u32 WscBuildAssocReqIE(VSMP_ADAPTER *, u8, std::span<u8>) { return 0; }
u32 WscBuildAssocRespIE(VSMP_ADAPTER *, u8, std::span<u8>) { return 0; }
void WscShowState(VSMP_ADAPTER *, u32, const WSC_SELECTED *) {}
