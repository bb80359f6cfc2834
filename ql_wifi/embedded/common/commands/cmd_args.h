// Copies the arguments of private commands and ioctls from user space. os/linux/text.h has functions that parse them.
// The functions in request_target.h return the interface to which a command applies.
#pragma once

#include "ql_wifi/os/linux/user.h"
#include "ql_wifi/records/netdev.h"

#include <span>

// returns the band of the request's interface; 0 if the interface is bound to no band
u8 band_of_request(VSMP_ADAPTER *);

// Copies the text from the request's user-space buffer, and terminates the copy. Returns 0, -T_EFAULT if the buffer
// can't be read, or -T_EINVAL if the text is too long. Such a text is not shortened, because its beginning alone would
// be a different value.
int copy_request_text(const IOCTL_REQ_DATA *, std::span<char> text);

// Copies a record from the request's user-space buffer. Returns 0, or -T_EINVAL if the buffer is shorter than the
// record. Returns -T_EFAULT if the buffer can't be read; the contents of the record are undefined then.
template <class Record>
int copy_request_record(const IOCTL_REQ_DATA *req, Record *record)
{
    if (req->length < sizeof *record)
        return -T_EINVAL;
    return copy_from_user(record, req->pointer, sizeof *record) ? 0 : -T_EFAULT;
}
