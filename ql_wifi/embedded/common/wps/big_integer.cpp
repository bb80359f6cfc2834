#include "ql_wifi/embedded/common/wps/big_integer.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

#include <bit>

namespace {

void set_big_integer(BIG_INTEGER *number, u32 value)
{
    os_zero_mem(number, sizeof *number);
    number->IntegerArray[0] = value;
    number->ArrayLength = 1;
    number->IntegerLength = value ? 4 - u32(std::countl_zero(value)) / 8 : 1;
    number->Signed = 1;
}

// Sets ArrayLength and IntegerLength from the number's words.
void BigInteger_ClearHighBits(BIG_INTEGER *number)
{
    u32 words = BIG_INTEGER_WORDS;
    while (words > 1 && number->IntegerArray[words - 1] == 0)
        words--;
    const u32 top = number->IntegerArray[words - 1];
    if (words == 1 && top == 0)
        return set_big_integer(number, 0);
    number->ArrayLength = words;
    number->IntegerLength = 4 * words - u32(std::countl_zero(top)) / 8;
}

bool magnitude_equals(const BIG_INTEGER &number, u32 value)
{
    return number.ArrayLength == 1 && number.IntegerArray[0] == value;
}

// --- arithmetic on arrays of words -----------------------------------------------------------------------------------
// Adds words * factor to the words at "to". The carry may also change words behind the first "count" words at "to".
void add_product(u32 *to, const u32 *words, u32 count, u32 factor)
{
    u64 carry = 0;
    for (u32 i = 0; i < count; i++) {
        carry += u64(words[i]) * factor + to[i];
        to[i] = u32(carry);
        carry >>= 32;
    }
    for (to += count; carry; to++) {
        carry += *to;
        *to = u32(carry);
        carry >>= 32;
    }
}

void add_magnitudes(const BIG_INTEGER &a, const BIG_INTEGER &b, BIG_INTEGER *sum)
{
    u64 carry = 0;
    for (u32 i = 0; i < BIG_INTEGER_WORDS; i++) {
        carry += u64(a.IntegerArray[i]) + b.IntegerArray[i];
        sum->IntegerArray[i] = u32(carry);
        carry >>= 32;
    }
}

void subtract_magnitudes(const BIG_INTEGER &bigger, const BIG_INTEGER &smaller, BIG_INTEGER *difference)
{
    u64 borrow = 0;
    for (u32 i = 0; i < BIG_INTEGER_WORDS; i++) {
        const u64 left = u64(bigger.IntegerArray[i]) - smaller.IntegerArray[i] - borrow;
        difference->IntegerArray[i] = u32(left);
        borrow = left >> 63;
    }
}

void add_signed(const BIG_INTEGER &a, const BIG_INTEGER &b, s32 sign_of_b, BIG_INTEGER *result)
{
    const int order = BigInteger_UnsignedCompare(a, b);
    const s32 sign = order >= 0 ? a.Signed : sign_of_b;
    if (a.Signed == sign_of_b)
        add_magnitudes(a, b, result);
    else if (order >= 0)
        subtract_magnitudes(a, b, result);
    else
        subtract_magnitudes(b, a, result);
    result->Signed = sign;
    BigInteger_ClearHighBits(result);
}

bool check_length_or_zero_product(const char *caller, const BIG_INTEGER &a, const BIG_INTEGER &b, BIG_INTEGER *product)
{
    if (a.ArrayLength + b.ArrayLength < BIG_INTEGER_WORDS)
        return true;
    LOG(LOG_SEC, LOG_ERROR, "%s: the product is too long\n", caller);
    set_big_integer(product, 0);
    return false;
}

} // namespace

// --- conversion and comparison ---------------------------------------------------------------------------------------
bool BigInteger_Bin2BI(std::span<const u8> bytes, BIG_INTEGER *number)
{
    if (bytes.size() > MODULUS_LEN)
        return false;
    set_big_integer(number, 0);
    for (u32 i = 0; i < bytes.size(); i++)
        number->IntegerArray[i / 4] |= u32(bytes[bytes.size() - 1 - i]) << 8 * (i % 4);
    BigInteger_ClearHighBits(number);
    return true;
}

u8 BigInteger_GetByteValue(const BIG_INTEGER &number, u32 nth)
{
    return nth && nth <= number.IntegerLength ? u8(number.IntegerArray[(nth - 1) / 4] >> 8 * ((nth - 1) % 4)) : 0;
}

void BigInteger_BI2Bin(const BIG_INTEGER &number, u8 *out, u32 *len)
{
    if (*len < number.IntegerLength) {
        LOG(LOG_SEC, LOG_ERROR, "BigInteger_BI2Bin: length(%d) is not enough.\n", *len);
        *len = 0;
        return;
    }
    *len = number.IntegerLength;
    for (u32 i = 0; i < *len; i++)
        out[i] = BigInteger_GetByteValue(number, *len - i);
}

int BigInteger_UnsignedCompare(const BIG_INTEGER &a, const BIG_INTEGER &b)
{
    if (a.IntegerLength != b.IntegerLength)
        return a.IntegerLength > b.IntegerLength ? 1 : -1;
    for (u32 i = a.ArrayLength; i-- > 0;)
        if (a.IntegerArray[i] != b.IntegerArray[i])
            return a.IntegerArray[i] > b.IntegerArray[i] ? 1 : -1;
    return 0;
}

// --- arithmetic ------------------------------------------------------------------------------------------------------
void BigInteger_Add(const BIG_INTEGER &a, const BIG_INTEGER &b, BIG_INTEGER *sum) { add_signed(a, b, b.Signed, sum); }
void BigInteger_Sub(const BIG_INTEGER &a, const BIG_INTEGER &b, BIG_INTEGER *rest)
{
    add_signed(a, b, -b.Signed, rest);
}

void BigInteger_Mul(const BIG_INTEGER &a, const BIG_INTEGER &b, BIG_INTEGER *product)
{
    if (!check_length_or_zero_product(__func__, a, b, product))
        return;
    BIG_INTEGER result;
    set_big_integer(&result, 0);
    for (u32 i = 0; i < b.ArrayLength; i++)
        add_product(result.IntegerArray + i, a.IntegerArray, a.ArrayLength, b.IntegerArray[i]);
    result.Signed = a.Signed * b.Signed;
    BigInteger_ClearHighBits(&result);
    *product = result;
}

// Squares a number. Each product of two different words occurs twice in the result, so it is computed once and doubled.
void BigInteger_Square(const BIG_INTEGER &number, BIG_INTEGER *square)
{
    if (!check_length_or_zero_product(__func__, number, number, square))
        return;
    BIG_INTEGER result;
    set_big_integer(&result, 0);
    const u32 count = number.ArrayLength, *const words = number.IntegerArray;
    u32 *const to = result.IntegerArray;
    for (u32 i = 0; i + 1 < count; i++)
        add_product(to + 2 * i + 1, words + i + 1, count - i - 1, words[i]);
    u64 carry = 0;
    u32 lost_bit = 0;
    for (u32 i = 0; i < count; i++) {
        const u64 own = u64(words[i]) * words[i];
        for (u32 half = 0; half < 2; half++) {
            u32 &word = to[2 * i + half];
            carry += u64(word << 1 | lost_bit) + u32(own >> 32 * half);
            lost_bit = word >> 31;
            word = u32(carry);
            carry >>= 32;
        }
    }
    BigInteger_ClearHighBits(&result);
    *square = result;
}

// Divides bit by bit. This is slow, but the driver needs a division only for modular powers with the exponent 1 or 2.
void BigInteger_Div(const BIG_INTEGER &dividend, const BIG_INTEGER &divisor, BIG_INTEGER *quotient,
                    BIG_INTEGER *remainder)
{
    if (magnitude_equals(divisor, 0)) {
        LOG(LOG_SEC, LOG_ERROR, "BigInteger_Div: second operand is zero.\n");
        return;
    }
    set_big_integer(quotient, 0);
    set_big_integer(remainder, 0);
    for (u32 bit = 32 * dividend.ArrayLength; bit-- > 0;) {
        BigInteger_Add(*remainder, *remainder, remainder);
        remainder->IntegerArray[0] |= dividend.IntegerArray[bit / 32] >> bit % 32 & 1;
        if (BigInteger_UnsignedCompare(*remainder, divisor) < 0)
            continue;
        subtract_magnitudes(*remainder, divisor, remainder);
        BigInteger_ClearHighBits(remainder);
        quotient->IntegerArray[bit / 32] |= 1u << bit % 32;
    }
    quotient->Signed = remainder->Signed = dividend.Signed * divisor.Signed;
    BigInteger_ClearHighBits(quotient);
    BigInteger_ClearHighBits(remainder);
}

// --- modular exponentiation ------------------------------------------------------------------------------------------
const u8 WPS_DH_P_VALUE[MODULUS_LEN] = {
    0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xC9, 0x0F, 0xDA, 0xA2, 0x21, 0x68, 0xC2, 0x34, 0xC4, 0xC6,
    0x62, 0x8B, 0x80, 0xDC, 0x1C, 0xD1, 0x29, 0x02, 0x4E, 0x08, 0x8A, 0x67, 0xCC, 0x74, 0x02, 0x0B, 0xBE, 0xA6,
    0x3B, 0x13, 0x9B, 0x22, 0x51, 0x4A, 0x08, 0x79, 0x8E, 0x34, 0x04, 0xDD, 0xEF, 0x95, 0x19, 0xB3, 0xCD, 0x3A,
    0x43, 0x1B, 0x30, 0x2B, 0x0A, 0x6D, 0xF2, 0x5F, 0x14, 0x37, 0x4F, 0xE1, 0x35, 0x6D, 0x6D, 0x51, 0xC2, 0x45,
    0xE4, 0x85, 0xB5, 0x76, 0x62, 0x5E, 0x7E, 0xC6, 0xF4, 0x4C, 0x42, 0xE9, 0xA6, 0x37, 0xED, 0x6B, 0x0B, 0xFF,
    0x5C, 0xB6, 0xF4, 0x06, 0xB7, 0xED, 0xEE, 0x38, 0x6B, 0xFB, 0x5A, 0x89, 0x9F, 0xA5, 0xAE, 0x9F, 0x24, 0x11,
    0x7C, 0x4B, 0x1F, 0xE6, 0x49, 0x28, 0x66, 0x51, 0xEC, 0xE4, 0x5B, 0x3D, 0xC2, 0x00, 0x7C, 0xB8, 0xA1, 0x63,
    0xBF, 0x05, 0x98, 0xDA, 0x48, 0x36, 0x1C, 0x55, 0xD3, 0x9A, 0x69, 0x16, 0x3F, 0xA8, 0xFD, 0x24, 0xCF, 0x5F,
    0x83, 0x65, 0x5D, 0x23, 0xDC, 0xA3, 0xAD, 0x96, 0x1C, 0x62, 0xF3, 0x56, 0x20, 0x85, 0x52, 0xBB, 0x9E, 0xD5,
    0x29, 0x07, 0x70, 0x96, 0x96, 0x6D, 0x67, 0x0C, 0x35, 0x4E, 0x4A, 0xBC, 0x98, 0x04, 0xF1, 0x74, 0x6C, 0x08,
    0xCA, 0x23, 0x73, 0x27, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF,
};

// R^2 modulo WPS_DH_P_VALUE, where R is 2^1536. A number is converted to its Montgomery form by multiplying it by R,
// modulo the modulus. A Montgomery reduction divides by R.
static constexpr u8 kSquareOfR[MODULUS_LEN] = {
    0xE3, 0xB3, 0x3C, 0x72, 0x59, 0x54, 0x1C, 0x01, 0xEE, 0x9C, 0x9A, 0x21, 0x6C, 0xC1, 0xEB, 0xD2, 0xAE, 0x59,
    0x41, 0x04, 0x79, 0x29, 0xA1, 0xC7, 0xE9, 0xC3, 0xFA, 0x02, 0xCC, 0x24, 0x56, 0xEF, 0x10, 0x26, 0x30, 0xFA,
    0x9A, 0x36, 0xA5, 0x1F, 0x57, 0xB5, 0x93, 0x48, 0x67, 0x98, 0x44, 0x60, 0x0B, 0xE4, 0x96, 0x47, 0xA8, 0x7C,
    0x7B, 0x37, 0xF8, 0x05, 0x65, 0x64, 0x96, 0x9B, 0x7F, 0x02, 0xDC, 0x54, 0x1A, 0x4E, 0xD4, 0x05, 0x3F, 0x54,
    0xD6, 0x2A, 0x0E, 0xEA, 0xB2, 0x70, 0x52, 0x1B, 0x22, 0xC2, 0x96, 0xE9, 0xD4, 0x6F, 0xEC, 0x23, 0x8E, 0x1A,
    0xBD, 0x78, 0x02, 0x23, 0xB7, 0x6B, 0xB8, 0xFE, 0x61, 0x21, 0x19, 0x6B, 0x7E, 0x88, 0x1C, 0x72, 0x9C, 0x7E,
    0x04, 0xB9, 0xF7, 0x96, 0x07, 0xCD, 0x0A, 0x62, 0x8E, 0x43, 0x41, 0x30, 0x04, 0xA5, 0x41, 0xFF, 0x93, 0xAE,
    0x1C, 0xEB, 0xB0, 0x04, 0xA7, 0x50, 0xDB, 0x10, 0x2D, 0x39, 0xB9, 0x05, 0x2B, 0xB4, 0x7A, 0x58, 0xF1, 0x70,
    0x7E, 0x8C, 0xD2, 0xAC, 0x98, 0xB5, 0xFB, 0x62, 0x8F, 0x23, 0x31, 0xB1, 0x3B, 0x01, 0xE0, 0x18, 0xF4, 0x66,
    0xEE, 0x5F, 0xBC, 0xD4, 0x9D, 0x68, 0xD0, 0xAB, 0x92, 0xE1, 0x83, 0x97, 0xF2, 0x45, 0x8E, 0x0E, 0x3E, 0x21,
    0x67, 0x47, 0x8C, 0x73, 0xF1, 0x15, 0xD2, 0x7D, 0x32, 0xC6, 0x95, 0xE0,
};

void BigInteger_Montgomery_Reduction(const BIG_INTEGER &number, const BIG_INTEGER &modulus, BIG_INTEGER *result)
{
    BIG_INTEGER work = number;
    for (u32 i = 0; i < MODULUS_WORDS; i++)
        add_product(work.IntegerArray + i, modulus.IntegerArray, MODULUS_WORDS, work.IntegerArray[i]);
    set_big_integer(result, 0);
    os_move_mem(result->IntegerArray, work.IntegerArray + MODULUS_WORDS, sizeof work.IntegerArray - MODULUS_LEN);
    BigInteger_ClearHighBits(result);
    if (BigInteger_UnsignedCompare(*result, modulus) >= 0)
        BigInteger_Sub(*result, modulus, result);
}

namespace {

// The numbers of a calculation are on the heap, because a kernel stack has only 8 KB.
struct POWERS {
    // of_base[n] is base^n for n = 1 to 15, and of_base[0] is not used. The numbers in of_base and power are in
    // Montgomery form.
    BIG_INTEGER of_base[16];
    BIG_INTEGER power, product;
    const BIG_INTEGER *modulus;
};

void montgomery_multiply(POWERS *p, const BIG_INTEGER &a, const BIG_INTEGER &b, BIG_INTEGER *result)
{
    BigInteger_Mul(a, b, &p->product);
    BigInteger_Montgomery_Reduction(p->product, *p->modulus, result);
}

// Applies the next four bits of the exponent: power becomes power^16 * base^digit.
void apply_exponent_digit(POWERS *p, u32 digit)
{
    for (u32 bit = 0; bit < 4; bit++) {
        BigInteger_Square(p->power, &p->product);
        BigInteger_Montgomery_Reduction(p->product, *p->modulus, &p->power);
    }
    if (digit)
        montgomery_multiply(p, p->power, p->of_base[digit], &p->power);
}

// Computes base^exponent modulo p->modulus. False: the modulus is not WPS_DH_P_VALUE.
bool compute_modular_power(POWERS *p, const BIG_INTEGER &base, const BIG_INTEGER &exponent, BIG_INTEGER *result)
{
    BigInteger_Bin2BI(WPS_DH_P_VALUE, &p->product);
    if (BigInteger_UnsignedCompare(*p->modulus, p->product) != 0)
        return false;
    if (magnitude_equals(base, 0) || magnitude_equals(base, 1)) {
        *result = base;
        return true;
    }
    if (magnitude_equals(exponent, 1) || magnitude_equals(exponent, 2)) {
        p->product = base;
        if (magnitude_equals(exponent, 2))
            BigInteger_Square(base, &p->product);
        BigInteger_Div(p->product, *p->modulus, &p->power, result);
        return true;
    }
    BigInteger_Bin2BI(kSquareOfR, &p->power);
    montgomery_multiply(p, base, p->power, &p->of_base[1]);
    for (u32 i = 2; i < 16; i++)
        montgomery_multiply(p, p->of_base[i - 1], p->of_base[1], &p->of_base[i]);
    BigInteger_Montgomery_Reduction(p->power, *p->modulus, &p->power); // power = 1, in Montgomery form
    for (u32 nth = exponent.IntegerLength; nth > 0; nth--) {
        const u8 byte = BigInteger_GetByteValue(exponent, nth);
        apply_exponent_digit(p, byte >> 4);
        apply_exponent_digit(p, byte & 0xF);
    }
    BigInteger_Montgomery_Reduction(p->power, *p->modulus, result);
    return true;
}

} // namespace

bool BigInteger_Montgomery_ExpMod(VSMP_ADAPTER *pAd, const BIG_INTEGER &base, const BIG_INTEGER &exponent,
                                  const BIG_INTEGER &modulus, BIG_INTEGER *result)
{
    POWERS *powers = os_alloc_zeroed<POWERS>(pAd);
    if (!powers) {
        LOG(LOG_SEC, LOG_ERROR, "%s():Alloc memory failed\n", __func__);
        return false;
    }
    powers->modulus = &modulus;
    const bool done = compute_modular_power(powers, base, exponent, result);
    os_zero_mem(powers, sizeof *powers);
    os_free_mem(powers);
    return done;
}
