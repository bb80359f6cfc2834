// The strong source of random bytes: keys are made of them.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include "platform/kernel/log.h"

struct VSMP_ADAPTER;

inline u8 RandomByte(VSMP_ADAPTER *)
{
    u8 byte;
    kern::random_bytes({&byte, 1});
    return byte;
}
