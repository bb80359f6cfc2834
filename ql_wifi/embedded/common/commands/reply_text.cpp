#include "ql_wifi/embedded/common/commands/reply_text.h"

#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/user.h"

#include <algorithm>

int copy_reply_to_caller(IOCTL_REQ_DATA *req, std::span<const u8> bytes)
{
    const u16 len = u16(std::min<std::size_t>(bytes.size(), req->room));
    if (len && !copy_to_user(req->pointer, bytes.data(), len))
        return -T_EFAULT;
    req->length = len;
    return 0;
}

ReplyText::ReplyText(VSMP_ADAPTER *pAd, const IOCTL_REQ_DATA *req) : text(nullptr), room(req->room), used(0)
{
    if (os_alloc_mem_suspend(pAd, &text, room + 1) == STATUS_OK)
        text[0] = 0;
    else
        room = 0;
}

ReplyText::~ReplyText()
{
    if (text)
        os_free_mem(text);
}

bool ReplyText::commit_text_if_fits(u32 len)
{
    if (len > room - used) {
        text[used] = 0;
        room = used;
        return false;
    }
    used += len;
    return true;
}

int ReplyText::send(IOCTL_REQ_DATA *req) const
{
    return text ? copy_reply_to_caller(req, {reinterpret_cast<const u8 *>(text), used}) : -T_ENOMEM;
}
