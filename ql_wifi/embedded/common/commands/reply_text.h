// What goes back to the caller of a request: never more than its room.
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

// Cut to the room, and the request's length says how much it is. 0, or -T_EFAULT with the length as it was.
int copy_reply_to_caller(IOCTL_REQ_DATA *, std::span<const u8> bytes);

class ReplyText {
  public:
    ReplyText(VSMP_ADAPTER *, const IOCTL_REQ_DATA *);
    ~ReplyText();
    ReplyText(const ReplyText &) = delete;

    // False: no room for the whole piece. The text ends in front of it, and takes nothing any more.
    template <class... Args>
    bool add(const char *format, const Args &...args)
    {
        if (room == used)
            return false;
        const u32 len = os_format({text + used, room - used + 1}, format, args...);
        return commit_text_if_fits(len);
    }

    const char *c_str() const { return text ? text : ""; }
    int send(IOCTL_REQ_DATA *) const; // without a terminator. 0, -T_ENOMEM or -T_EFAULT

  private:
    bool commit_text_if_fits(u32 len);
    char *text; // null: no memory
    u32 room;   // shrinks to what is used when the text ends
    u32 used;
};
