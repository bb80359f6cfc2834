// Whole numbers for the key exchange: up to 1536 bits, and the products of two such numbers. A function may write its
// result over one of its operands.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct VSMP_ADAPTER;

constexpr u32 MODULUS_WORDS = 48, MODULUS_LEN = 4 * MODULUS_WORDS;
constexpr u32 BIG_INTEGER_WORDS = 2 * MODULUS_WORDS + 1; // one more for a carry

struct BIG_INTEGER {
    u32 IntegerArray[BIG_INTEGER_WORDS]; // the least significant word first; 0 behind those in use
    u32 ArrayLength, IntegerLength;      // words and bytes in use: one of each for 0
    s32 Signed;                          // 1 or -1
};

int BigInteger_Bin2BI(std::span<const u8> bytes, BIG_INTEGER *);          // in network order. FALSE: over MODULUS_LEN
void BigInteger_BI2Bin(const BIG_INTEGER &, u8 *out, u32 *len);           // no leading zeros. *len 0: too little room
u8 BigInteger_GetByteValue(const BIG_INTEGER &, u32 nth);                 // 1: the least significant byte
int BigInteger_UnsignedCompare(const BIG_INTEGER &, const BIG_INTEGER &); // 1, 0 or -1

void BigInteger_Add(const BIG_INTEGER &, const BIG_INTEGER &, BIG_INTEGER *sum);
void BigInteger_Sub(const BIG_INTEGER &, const BIG_INTEGER &, BIG_INTEGER *difference);
void BigInteger_Mul(const BIG_INTEGER &, const BIG_INTEGER &, BIG_INTEGER *product); // of two 1536-bit numbers
void BigInteger_Square(const BIG_INTEGER &, BIG_INTEGER *square);
void BigInteger_Div(const BIG_INTEGER &dividend, const BIG_INTEGER &divisor, BIG_INTEGER *quotient,
                    BIG_INTEGER *remainder);

// The modulus of the 1536-bit group. Reduction and powers work with no other: its lowest word is all ones, which makes
// the factor of each reduction step 1.
extern const u8 WPS_DH_P_VALUE[MODULUS_LEN];
void BigInteger_Montgomery_Reduction(const BIG_INTEGER &, const BIG_INTEGER &modulus, BIG_INTEGER *result);
// FALSE: another modulus, or no memory.
[[nodiscard]] int BigInteger_Montgomery_ExpMod(VSMP_ADAPTER *, const BIG_INTEGER &base, const BIG_INTEGER &exponent,
                                               const BIG_INTEGER &modulus, BIG_INTEGER *result);
