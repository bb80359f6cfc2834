/*
 * No WPS message or EAP failure is built or sent.
 */
#include "ql_wifi/embedded/common/wps/wsc_frame.h"

void WscSendMessage(VSMP_ADAPTER *, WSC_CTRL *, u8, std::span<const u8>) {}
void WscSendEapFail(VSMP_ADAPTER *, WSC_CTRL *, u8) {}
