// Safe access to the bytes of a received frame. Bytes behind the end of the frame read as 0, and ranges there are
// empty.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct FrameView {
    std::span<const u8> left;

    bool has(u32 bytes) const { return left.size() >= bytes; }
    u32 size() const { return u32(left.size()); }
    u8 byte(u32 at) const { return at < left.size() ? left[at] : 0; }
    u16 get_le16(u32 at) const { return u16(byte(at) | byte(at + 1) << 8); }
    u16 get_be16(u32 at) const { return u16(byte(at) << 8 | byte(at + 1)); }
    u32 get_be32(u32 at) const { return u32(get_be16(at)) << 16 | get_be16(at + 2); }

    FrameView from(u32 at) const { return {at < left.size() ? left.subspan(at) : std::span<const u8>{}}; }
    // Removes the next bytes from the view and returns them. If the view has fewer bytes, it becomes empty, and the
    // result is empty, too.
    std::span<const u8> consume_bytes(u32 bytes)
    {
        const std::span<const u8> taken = has(bytes) ? left.first(bytes) : std::span<const u8>{};
        left = has(bytes) ? left.subspan(bytes) : std::span<const u8>{};
        return taken;
    }
};

template <class T, u32 N>
bool starts_with_bytes(std::span<T> body, const u8 (&with)[N])
{
    return body.size() >= N && __builtin_memcmp(body.data(), with, N) == 0;
}

struct FrameElement {
    u8 id;
    std::span<const u8> body;
    std::span<const u8> whole; // the element with its ID and length
    bool valid() const { return whole.size() >= 2; }
};

// Removes the next element from the view and returns it. The result is not valid() at the end of the view, or if the
// element is longer than the rest of the view.
inline FrameElement next_element(FrameView *view)
{
    if (!view->has(2) || !view->has(2u + view->left[1])) {
        view->left = {};
        return {};
    }
    const std::span<const u8> whole = view->consume_bytes(2u + view->left[1]);
    return {whole[0], whole.subspan(2), whole};
}
