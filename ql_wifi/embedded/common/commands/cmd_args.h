// The words behind a command's "=", cut up, and what a request's own buffer holds. Whose request it is, tell the
// functions "..._of_request" of interfaces/wdev.h.
#pragma once

#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/os/linux/user.h"
#include "ql_wifi/records/netdev.h"

#include <span>

// What the text begins with; 0 for what is no number.
inline s32 parse_number(const char *text, u32 base = 10) { return text ? os_str_tol(text, nullptr, base) : 0; }

// Numbers with one of the separators between them. A "-" right behind a separator makes the next one negative.
// Answers how many stand in front of anything else; those that don't fit are left unread.
u32 parse_number_list(const char *text, std::span<s32> numbers, const char *separators = "-", u32 base = 10);

// Pairs of hexadecimal digits up to the text's end. 0: none, half a pair, something else, or more than fit; what was
// read by then is of no use.
u32 read_hex_bytes(const char *text, std::span<u8> bytes);

// "0a:1b:..." with two digits each, as many as there is room for. Answers what follows them; null: something else, and
// what was read by then is of no use.
const char *parse_colon_bytes(const char *text, std::span<u8> bytes);

// "aa:bb:cc:dd:ee:ff" with no other separators. Answers what follows it; null, and nothing is stored, for no address.
const char *parse_colon_mac(const char *text, u8 *addr);

// Digits alone, the last eight of which count. An empty text is 0. FALSE: something else, and nothing is stored.
int parse_hex_string(const char *text, u32 *value);

u8 band_of_request(VSMP_ADAPTER *); // band 0 for an interface that is bound to none

// The text that the request's buffer holds, with a terminator. 0, -T_EFAULT when it can't be read, -T_EINVAL when it is
// longer than the room: half a value would be another one.
int copy_request_text(const IOCTL_REQ_DATA *, std::span<char> text);

// The record that the request's buffer holds. 0, -T_EINVAL when the buffer is shorter, -T_EFAULT when it can't be
// read; the record is of no use then.
template <class Record>
int copy_request_record(const IOCTL_REQ_DATA *req, Record *record)
{
    if (req->length < sizeof *record)
        return -T_EINVAL;
    return copy_from_user(record, req->pointer, sizeof *record) ? 0 : -T_EFAULT;
}
