// The elements of management frames: each frame is a list of rows, each row a condition and a writer.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct VSMP_ADAPTER;
struct WDEV;
struct ASSOC_REQ_INFO;

enum class FrameKind : u8 { // subtypes of management frames
    AssocReq = 0,
    AssocRsp = 1,
    ReassocReq = 2,
    ReassocRsp = 3,
    ProbeReq = 4,
    ProbeRsp = 5,
    Beacon = 8,
    Disassoc = 10,
    Auth = 11,
    Deauth = 12,
    Action = 13,
    ActionNoAck = 14,
};

struct FrameContext {
    VSMP_ADAPTER *pAd;
    WDEV *wdev;
    FrameKind kind;
    u8 channel;                    // that the frame goes out on: a probe request's is not the interface's
    const ASSOC_REQ_INFO *request; // of the station that is answered, or null
};

// Writes the whole element, header included, and returns its length; 0 where it doesn't fit: nothing is written.
using ElementWriter = u32 (*)(const FrameContext &, std::span<u8> room);

// One element of a plain body.
template <Wire Body>
u32 put_element(std::span<u8> room, u8 id, const Body &body)
{
    if (room.size() < 2 + sizeof body)
        return 0;
    room[0] = id;
    room[1] = sizeof body;
    __builtin_memcpy(&room[2], &body, sizeof body);
    return 2 + sizeof body;
}

struct ElementRow {
    bool (*wanted)(const FrameContext &); // null: always
    ElementWriter write;
};
