// Sends events of the wireless extensions to user space.
#pragma once

#include "ql_wifi/os/linux/types.h"

enum : u32 {
    VSMP_OS_WIRELESS_EVENT_CUSTOM = 1,
    VSMP_OS_WIRELESS_EVENT_AP_ADDR = 2,
    VSMP_OS_WIRELESS_EVENT_ASSOC_REQ_IE = 3,
    VSMP_OS_WIRELESS_EVENT_SCAN_DONE = 4,
    VSMP_OS_WIRELESS_EVENT_EXPIRED = 5,
};
void VsmpOSWrielessEventSend(NetDevice *, u32 type, int flags, const u8 *src_addr, const u8 *data, u32 data_len);
void VsmpOSWrielessEventSendExt(NetDevice *, u32 type, int flags, const u8 *src_addr, const u8 *data, u32 data_len,
                                u16 family);
