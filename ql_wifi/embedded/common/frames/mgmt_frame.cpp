#include "ql_wifi/embedded/common/frames/mgmt_frame.h"

#include "ql_wifi/os/linux/memory.h"

u32 MakeOutgoingFrame(u8 *buffer, std::initializer_list<FramePiece> pieces)
{
    u32 total = 0;
    for (const FramePiece &piece : pieces) {
        if (piece.length)
            os_move_mem(buffer + total, piece.data, piece.length);
        total += piece.length;
    }
    return total;
}
