#include "ql_wifi/os/linux/event.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

#include <linux/wireless.h>

static u32 kernel_event_code(u32 type)
{
    switch (type) {
    case VSMP_OS_WIRELESS_EVENT_CUSTOM:
        return IWEVCUSTOM;
    case VSMP_OS_WIRELESS_EVENT_AP_ADDR:
        return SIOCGIWAP;
    case VSMP_OS_WIRELESS_EVENT_ASSOC_REQ_IE:
        return IWEVASSOCREQIE;
    case VSMP_OS_WIRELESS_EVENT_SCAN_DONE:
        return SIOCGIWSCAN;
    case VSMP_OS_WIRELESS_EVENT_EXPIRED:
        return IWEVEXPIRED;
    }
    LOG(LOG_OS, LOG_ERROR, "Unknown event: 0x%x\n", type);
    return type;
}

void VsmpOSWrielessEventSendExt(NetDevice *dev, u32 type, int flags, const u8 *src_addr, const u8 *data, u32 data_len,
                                u16 family)
{
    const u32 event = kernel_event_code(type);
    iwreq_data request;
    os_zero_mem(&request, sizeof request);

    // iwreq_data is a union. For these three events it contains a MAC address, for all others a length and flags.
    if (event == SIOCGIWAP || event == IWEVEXPIRED || event == IWEVREGISTERED) {
        request.ap_addr.sa_family = family;
        if (src_addr)
            os_move_mem(request.ap_addr.sa_data, src_addr, ADDR_LEN);
    } else {
        request.data.length = data ? u16(data_len) : 0;
        request.data.flags = flags >= 0 ? u16(flags) : 0;
    }
    kern::wireless_send_event(dev, event, &request, reinterpret_cast<const char *>(data));
}

void VsmpOSWrielessEventSend(NetDevice *dev, u32 type, int flags, const u8 *src_addr, const u8 *data, u32 data_len)
{
    VsmpOSWrielessEventSendExt(dev, type, flags, src_addr, data, data_len, 0);
}
