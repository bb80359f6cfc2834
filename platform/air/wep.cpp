#include "platform/air/wep.h"

#include <numeric>
#include <utility>

namespace air {

u32 computeCrc32(std::span<const u8> bytes)
{
    u32 sum = ~0u;
    for (u8 byte : bytes) {
        sum ^= byte;
        for (u32 bit = 0; bit < 8; bit++)
            sum = sum >> 1 ^ (sum & 1 ? 0xEDB88320 : 0);
    }
    return ~sum;
}

Bytes arc4(std::span<const u8> key, std::span<const u8> text)
{
    std::array<u8, 256> box;
    std::iota(box.begin(), box.end(), u8{0});
    for (u32 i = 0, j = 0; i < 256; i++) {
        j = (j + box[i] + key[i % key.size()]) & 0xFF;
        std::swap(box[i], box[j]);
    }
    Bytes result(text.begin(), text.end());
    u8 i = 0, j = 0;
    for (u8 &byte : result) {
        i++, j = u8(j + box[i]);
        std::swap(box[i], box[j]);
        byte ^= box[u8(box[i] + box[j])];
    }
    return result;
}

static Bytes wepSeed(std::span<const u8> iv, std::span<const u8> key)
{
    Bytes seed(iv.begin(), iv.begin() + 3);
    add(seed, key);
    return seed;
}

Bytes wepEncrypt(std::span<const u8> body, std::span<const u8> key, u8 key_id, const std::array<u8, 3> &iv)
{
    Bytes text(body.begin(), body.end());
    const u32 sum = computeCrc32(body);
    add16(text, sum);
    add16(text, sum >> 16);
    Bytes sealed(iv.begin(), iv.end());
    sealed.push_back(u8(key_id << 6));
    add(sealed, arc4(wepSeed(iv, key), text));
    return sealed;
}

Bytes wepDecrypt(std::span<const u8> sealed, std::span<const u8> key)
{
    if (sealed.size() < 8)
        return {};
    Bytes text = arc4(wepSeed(sealed, key), sealed.subspan(4));
    const std::size_t length = text.size() - 4;
    const u32 sum = get16(text, length) | u32(get16(text, length + 2)) << 16;
    text.resize(length);
    return computeCrc32(text) == sum ? text : Bytes{};
}

} // namespace air
