// Parses the arguments of private commands (the text after "="), and copies data from the user-space buffer of an
// ioctl. The functions in interfaces/request_target.h return the interface to which a command applies.
#pragma once

#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/os/linux/user.h"
#include "ql_wifi/records/netdev.h"

#include <span>

// Returns the number at the beginning of the text. Returns 0 if the text is null or does not begin with a number.
inline s32 parse_number(const char *text, u32 base = 10) { return text ? os_str_tol(text, nullptr, base) : 0; }

// Reads numbers that are separated by one of the separators. A "-" directly behind a separator makes the next number
// negative. Returns how many numbers were read. Reading stops at the first text that is no number, and when `numbers`
// is full.
u32 parse_number_list(const char *text, std::span<s32> numbers, const char *separators = "-", u32 base = 10);

// Reads pairs of hexadecimal digits up to the end of the text, and returns the number of bytes read. Returns 0 if the
// text is empty, has an odd number of digits, contains another character, or is too long for `bytes`. The contents of
// `bytes` are undefined then.
u32 read_hex_bytes(const char *text, std::span<u8> bytes);

// Reads bytes from a text like "0a:1b:...", with two digits each, until `bytes` is full. Returns the text behind the
// last byte. Returns null if the text has another form; the contents of `bytes` are undefined then.
const char *parse_colon_bytes(const char *text, std::span<u8> bytes);

// Reads a MAC address like "aa:bb:cc:dd:ee:ff". Returns the text behind the address. Returns null and stores nothing if
// the text does not begin with an address.
const char *parse_colon_mac(const char *text, u8 *addr);

// Reads a hexadecimal number. If it has more than eight digits, the last eight count. An empty text is read as 0.
// Returns FALSE and stores nothing if the text contains any other character.
int parse_hex_string(const char *text, u32 *value);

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
