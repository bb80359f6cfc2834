// Sends events of the wireless extensions to user space. Also contains functions that other kernel modules may call.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct IOCTL_REQ_DATA;

enum : u32 {
    VSMP_OS_WIRELESS_EVENT_CUSTOM = 1,
    VSMP_OS_WIRELESS_EVENT_AP_ADDR = 2,
    VSMP_OS_WIRELESS_EVENT_ASSOC_REQ_IE = 3,
    VSMP_OS_WIRELESS_EVENT_SCAN_DONE = 4,
    VSMP_OS_WIRELESS_EVENT_EXPIRED = 5,
};
int VsmpOSWrielessEventSend(NetDevice *, u32 type, int flags, const u8 *src_addr, const u8 *data, u32 data_len);
int VsmpOSWrielessEventSendExt(NetDevice *, u32 type, int flags, const u8 *src_addr, const u8 *data, u32 data_len,
                               u16 family);

void AP_E2PROM_IOCTL_PostCtrl(IOCTL_REQ_DATA *, const char *text);
int VsPrivIoctlSetVal();

int VsmpOsMemIORead(VSMP_ADAPTER *, u32 offset, u32 *value);
int VsmpOsRfRead(VSMP_ADAPTER *, u32 rf_idx, u32 offset, u32 *value);
int VsmpOsRfTest();
int VsmpOsTxRxHookRegister(void *hook);
int VsmpOsTxRxHookUnRegister(void *hook);
