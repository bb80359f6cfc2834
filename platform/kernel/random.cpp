// Random numbers for the driver, from the key stream of the ChaCha20 cipher. The key is Options::seed, so that a run
// can be repeated. With seed 0, the key is random.
#include "platform/kernel/log.h"
#include "platform/kernel/world.h"

#include <array>
#include <bit>
#include <cstring>
#include <random>

namespace kern {
namespace {

struct Stream {
    std::array<u32, 16> input; // input of the cipher: constants, key, block counter, nonce
    std::array<u32, 16> block;
    std::size_t used; // number of bytes of the block that were already returned
};
Stream strong, plain;

void chacha_quarter_round(std::array<u32, 16> &x, int a, int b, int c, int d)
{
    x[a] += x[b], x[d] = std::rotl(x[d] ^ x[a], 16);
    x[c] += x[d], x[b] = std::rotl(x[b] ^ x[c], 12);
    x[a] += x[b], x[d] = std::rotl(x[d] ^ x[a], 8);
    x[c] += x[d], x[b] = std::rotl(x[b] ^ x[c], 7);
}

void next_random_block(Stream &s)
{
    s.block = s.input;
    for (int i = 0; i < 10; i++) {
        for (int column = 0; column < 4; column++)
            chacha_quarter_round(s.block, column, column + 4, column + 8, column + 12);
        for (int column = 0; column < 4; column++)
            chacha_quarter_round(s.block, column, (column + 1) % 4 + 4, (column + 2) % 4 + 8, (column + 3) % 4 + 12);
    }
    for (int i = 0; i < 16; i++)
        s.block[i] += s.input[i];
    s.used = 0;
    if (++s.input[12] == 0)
        s.input[13]++;
}

void draw_random_bytes(Stream &s, std::span<u8> out)
{
    while (!out.empty()) {
        if (s.used == sizeof s.block)
            next_random_block(s);
        const std::size_t n = std::min(out.size(), sizeof s.block - s.used);
        std::memcpy(out.data(), reinterpret_cast<const u8 *>(s.block.data()) + s.used, n);
        s.used += n;
        out = out.subspan(n);
    }
}

Stream make_random_stream(const std::array<u32, 8> &key, u32 nonce)
{
    Stream s{.input = {0x61707865, 0x3320646E, 0x79622D32, 0x6B206574}, .used = sizeof s.block};
    std::copy(key.begin(), key.end(), s.input.begin() + 4);
    s.input[15] = nonce;
    return s;
}

} // namespace

void Kernel::seedRandom(u64 seed)
{
    std::array<u32, 8> key{u32(seed), u32(seed >> 32)};
    if (!seed) {
        std::random_device machine;
        for (u32 &word : key)
            word = machine();
    }
    strong = make_random_stream(key, 0);
    // prandom_u32() has its own stream: its calls do not change the keys that the driver gets with the same seed.
    plain = make_random_stream(key, 1);
}

void random_bytes(std::span<u8> out) { draw_random_bytes(strong, out); }

u32 prandom_u32()
{
    u32 value;
    draw_random_bytes(plain, {reinterpret_cast<u8 *>(&value), sizeof value});
    return value;
}

} // namespace kern
