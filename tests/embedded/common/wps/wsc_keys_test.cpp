#include "ql_wifi/embedded/common/wps/wsc_keys.h"

#include "ql_wifi/embedded/common/wps/big_integer.h"
#include "tests/fixtures/bare_adapter.h"
#include "tests/fixtures/bytes.h"

#include <gtest/gtest.h>
#include <openssl/bn.h>
#include <openssl/hmac.h>

namespace {

struct Bn { // a BIGNUM of libcrypto, which computes the expected results
    BIGNUM *number;
    explicit Bn(const Bytes &bytes) : number(BN_bin2bn(bytes.data(), int(bytes.size()), nullptr)) {}
    Bn(const Bn &) = delete;
    ~Bn() { BN_free(number); }
    Bytes bytes() const
    {
        Bytes out(std::size_t(BN_num_bytes(number)));
        BN_bn2bin(number, out.data());
        return out;
    }
};

Bytes dh_group_prime()
{
    BIGNUM *group = BN_get_rfc3526_prime_1536(nullptr);
    Bytes out(WSC_PUBLIC_KEY_LEN);
    BN_bn2bin(group, out.data());
    BN_free(group);
    return out;
}

Bytes libcrypto_mod_exp(const Bytes &base, const Bytes &exponent)
{
    const Bn b{base}, e{exponent}, p{dh_group_prime()}, result{{}};
    BN_CTX *context = BN_CTX_new();
    BN_mod_exp(result.number, b.number, e.number, p.number, context);
    BN_CTX_free(context);
    return result.bytes();
}

Bytes primeMinus(u32 n)
{
    Bytes number = dh_group_prime(); // the last byte of the prime is 0xFF
    number.back() = u8(number.back() - n);
    return number;
}

} // namespace

TEST(WscKeys, DiffieHellmanPowersMatchLibcrypto)
{
    BareAdapter board;
    const Bytes ones(192, 0xFF), thin = [] {
        Bytes bytes(192);
        bytes[0] = 0x80, bytes[100] = 1;
        return bytes;
    }();
    const Bytes padded = parseHex("00 00 02"), below_prime(192, 0xFE);
    for (const Bytes &base : {padded, parseHex("01 00 00 00 00"), primeMinus(2), primeMinus(77), below_prime})
        for (const Bytes &exponent : {parseHex("01"), parseHex("02"), parseHex("06 00"), thin, ones}) {
            u8 out[WSC_PUBLIC_KEY_LEN];
            u32 len = sizeof out;
            ASSERT_TRUE(DH_SecretKey_Generate(board.pAd, base, dh_group_prime(), exponent, out, &len));
            // A result may be shorter than the modulus, which has 192 bytes: 2^1536 leaves a remainder of 184 bytes.
            EXPECT_EQ(libcrypto_mod_exp(base, exponent), Bytes(out, out + len));
        }
}

TEST(WscKeys, InvalidDiffieHellmanInputIsRefused)
{
    BareAdapter board;
    const Bytes one = parseHex("01"), private_value = parseHex("12 34 56");
    Bytes even = dh_group_prime(), other = dh_group_prime();
    even.back() = 0xFE, other[50] ^= 1;
    const struct {
        const char *what;
        Bytes peer, p, private_value;
        u32 room;
    } cases[] = {
        {"0", Bytes(192), dh_group_prime(), private_value, 192},
        {"1", one, dh_group_prime(), private_value, 192},
        {"1 with leading zeros", parseHex("00 00 01"), dh_group_prime(), private_value, 192},
        {"-1", primeMinus(1), dh_group_prime(), private_value, 192},
        {"0 in disguise", dh_group_prime(), dh_group_prime(), private_value, 192},
        {"the greatest", Bytes(192, 0xFF), dh_group_prime(), private_value, 192},
        {"too long", Bytes(193, 2), dh_group_prime(), private_value, 192},
        {"no peer", {}, dh_group_prime(), private_value, 192},
        {"no private value", parseHex("05"), dh_group_prime(), {}, 192},
        {"no room", parseHex("05"), dh_group_prime(), private_value, 191},
        {"even modulus", parseHex("05"), even, private_value, 192},
        {"other group", parseHex("05"), other, private_value, 192},
    };
    for (const auto &c : cases) {
        u8 out[192] = {7};
        u32 len = c.room;
        EXPECT_FALSE(DH_SecretKey_Generate(board.pAd, c.peer, c.p, c.private_value, out, &len)) << c.what;
        EXPECT_EQ(c.room, len) << c.what;
        EXPECT_EQ(7, out[0]) << c.what;
    }
}

// For signed numbers, dividend = quotient * divisor + remainder.
TEST(BigInteger, QuotientTimesDivisorPlusRemainderIsDividend)
{
    BIG_INTEGER a, b, quotient, remainder, product, sum;
    const Bytes wide(190, 0xA5), narrow = parseHex("FF 00 00 00 01 02 03");
    ASSERT_TRUE(BigInteger_Bin2BI(wide, &a) && BigInteger_Bin2BI(narrow, &b));
    a.Signed = -1;
    BigInteger_Div(a, b, &quotient, &remainder);
    EXPECT_EQ(-1, quotient.Signed);
    EXPECT_EQ(-1, BigInteger_UnsignedCompare(remainder, b));
    BigInteger_Mul(quotient, b, &product);
    BigInteger_Add(product, remainder, &sum);
    u8 out[192];
    u32 len = 189;
    BigInteger_BI2Bin(sum, out, &len);
    EXPECT_EQ(0u, len) << "one byte short";
    len = sizeof out;
    BigInteger_BI2Bin(sum, out, &len);
    EXPECT_EQ(wide, Bytes(out, out + len));
    BigInteger_Sub(sum, a, &sum);
    EXPECT_EQ(1u, sum.IntegerLength);
    EXPECT_EQ(1, sum.Signed);
}

TEST(WscKeys, EachPinHalfHasItsOwnPsk)
{
    WSC_REG_DATA data{};
    const Bytes key(32, 0x42);
    std::copy(key.begin(), key.end(), data.AuthKey);
    const auto hmac = [&](std::string_view digits) {
        u8 mac[32];
        HMAC(EVP_sha256(), key.data(), int(key.size()), reinterpret_cast<const u8 *>(digits.data()), digits.size(), mac,
             nullptr);
        return Bytes(mac, mac + 16);
    };
    for (const auto &[pin, first, second] : {std::tuple{"12345670", "1234", "5670"}, std::tuple{"0042", "00", "42"}}) {
        data.PinLen = u8(std::string_view(pin).size());
        std::copy(pin, pin + data.PinLen, data.PIN);
        u8 psk[16];
        WscGenPSK1(data, psk);
        EXPECT_EQ(hmac(first), Bytes(psk, psk + 16));
        WscGenPSK2(data, psk);
        EXPECT_EQ(hmac(second), Bytes(psk, psk + 16));
    }
}
