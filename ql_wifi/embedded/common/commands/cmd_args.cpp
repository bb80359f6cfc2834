#include "ql_wifi/embedded/common/commands/cmd_args.h"

#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>

int copy_request_text(const IOCTL_REQ_DATA *req, std::span<char> text)
{
    os_zero_mem(text.data(), u32(text.size()));
    if (!copy_from_user(text.data(), req->pointer, std::min<u32>(req->length, u32(text.size()))))
        return -T_EFAULT;
    return std::find(text.begin(), text.end(), 0) == text.end() ? -T_EINVAL : 0;
}

u8 band_of_request(VSMP_ADAPTER *pAd)
{
    const WDEV *wdev = wdev_of_request(pAd);
    return wdev ? HcGetBandByWdev(wdev) : 0;
}
