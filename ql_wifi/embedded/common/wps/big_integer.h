// Integers for the Diffie-Hellman key exchange of WPS: numbers of up to 1536 bits, and the products of two such
// numbers. Except for BigInteger_Div(), a function may write its result over one of its operands,
// but not over the modulus.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct VSMP_ADAPTER;

constexpr u32 MODULUS_WORDS = 48, MODULUS_LEN = 4 * MODULUS_WORDS;
// Room for the product of two numbers of MODULUS_WORDS words, and for a carry.
constexpr u32 BIG_INTEGER_WORDS = 2 * MODULUS_WORDS + 1;

struct BIG_INTEGER {
    u32 IntegerArray[BIG_INTEGER_WORDS]; // least significant word first. Unused words are 0
    u32 ArrayLength, IntegerLength;      // words and bytes in use. Both are 1 for the number 0
    s32 Signed;                          // sign of the number: 1 or -1
};

// Reads a number in network byte order. False: there are more than MODULUS_LEN bytes.
bool BigInteger_Bin2BI(std::span<const u8> bytes, BIG_INTEGER *);
// Writes a number in network byte order, without leading zeros. Before the call, *len is the size of "out". After the
// call, *len is the number of bytes written, or 0 if "out" is too small.
void BigInteger_BI2Bin(const BIG_INTEGER &, u8 *out, u32 *len);
// Returns a byte of the number. "nth" is 1 for the least significant byte.
u8 BigInteger_GetByteValue(const BIG_INTEGER &, u32 nth);
// Compares two numbers without their signs. Returns 1, 0 or -1.
int BigInteger_UnsignedCompare(const BIG_INTEGER &, const BIG_INTEGER &);

void BigInteger_Add(const BIG_INTEGER &, const BIG_INTEGER &, BIG_INTEGER *sum);
void BigInteger_Sub(const BIG_INTEGER &, const BIG_INTEGER &, BIG_INTEGER *difference);
// Multiplies two numbers. If they have more than 2 * MODULUS_WORDS words together, the product is 0.
void BigInteger_Mul(const BIG_INTEGER &, const BIG_INTEGER &, BIG_INTEGER *product);
void BigInteger_Square(const BIG_INTEGER &, BIG_INTEGER *square);
// The quotient and the remainder must not be the dividend or the divisor.
void BigInteger_Div(const BIG_INTEGER &dividend, const BIG_INTEGER &divisor, BIG_INTEGER *quotient,
                    BIG_INTEGER *remainder);

// The modulus of the 1536-bit Diffie-Hellman group. The two Montgomery functions work only with this modulus. They
// leave out a multiplication, which is only right because the lowest word of the modulus is all ones.
extern const u8 WPS_DH_P_VALUE[MODULUS_LEN];
void BigInteger_Montgomery_Reduction(const BIG_INTEGER &, const BIG_INTEGER &modulus, BIG_INTEGER *result);
// Computes base^exponent modulo the modulus. False: the modulus is not WPS_DH_P_VALUE, or there is no memory.
[[nodiscard]] bool BigInteger_Montgomery_ExpMod(VSMP_ADAPTER *, const BIG_INTEGER &base, const BIG_INTEGER &exponent,
                                                const BIG_INTEGER &modulus, BIG_INTEGER *result);
