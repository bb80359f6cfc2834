// ReplyText collects the text that answers an ioctl. It never becomes longer than the caller's buffer.
//
//     ReplyText text(pAd, req);
//     for (const MAC_TABLE_ENTRY &entry : ...)
//         if (!text.add("%02x ...\n", entry.Addr[0], ...))
//             break;
//     return text.send(req);
#pragma once

#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/netdev.h"

#include <span>

// Copies the bytes to the caller's buffer, and sets the request's length to the number of bytes copied. Bytes that
// don't fit are cut off. Returns 0, or -T_EFAULT with an unchanged length.
int copy_reply_to_caller(IOCTL_REQ_DATA *, std::span<const u8> bytes);

class ReplyText {
  public:
    ReplyText(VSMP_ADAPTER *, const IOCTL_REQ_DATA *);
    ~ReplyText();
    ReplyText(const ReplyText &) = delete;

    // Appends formatted text. Returns false and appends nothing if the text does not fit. After that, all further calls
    // fail, even for shorter texts.
    template <class... Args>
    bool add(const char *format, const Args &...args)
    {
        if (room == used)
            return false;
        const u32 len = os_format({text + used, room - used + 1}, format, args...);
        return commit_text_if_fits(len);
    }

    const char *c_str() const { return text ? text : ""; }
    // copies the text without its terminator to the caller's buffer; returns 0, -T_ENOMEM or -T_EFAULT
    int send(IOCTL_REQ_DATA *) const;

  private:
    bool commit_text_if_fits(u32 len);
    char *text; // null: out of memory
    // length of the longest text that fits, without the terminator. After a text did not fit, `room` is lowered to
    // `used`, so that all further calls of add() fail
    u32 room;
    u32 used;
};
