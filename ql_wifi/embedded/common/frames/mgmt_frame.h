// Management frames, put together from pieces.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <initializer_list>

struct FramePiece {
    const void *data;
    u32 length;
};

// Copies the pieces one behind the other and returns their length together. The buffer has room for them.
u32 MakeOutgoingFrame(u8 *buffer, std::initializer_list<FramePiece>);
