// Builds the messages of a WPS exchange (M1 to M8, M2D, DONE, ACK and NACK), and reads M1 to M8 and M2D. The
// authenticator of a message also covers the message before it, so RegData keeps the last message sent and the last one
// received. wsc_roles.cpp selects the response to a received message.
#pragma once

#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/wsc.h"

#include <span>

struct VSMP_ADAPTER;

// Message types of WPS (values of WSC_ID_MSG_TYPE, up to 0x0F), and the driver's own numbers for other events of a WPS
// exchange.
enum : u8 {
    WSC_MSG_M1 = 0x04,
    WSC_MSG_M2 = 0x05,
    WSC_MSG_M2D = 0x06,
    WSC_MSG_M3 = 0x07,
    WSC_MSG_M4 = 0x08,
    WSC_MSG_M5 = 0x09,
    WSC_MSG_M6 = 0x0A,
    WSC_MSG_M7 = 0x0B,
    WSC_MSG_M8 = 0x0C,
    WSC_MSG_WSC_ACK = 0x0D,
    WSC_MSG_WSC_NACK = 0x0E,
    WSC_MSG_WSC_DONE = 0x0F,
    WSC_MSG_EAP_RSP_ID = 0x21, // the peer has sent a registrar's identity, so the interface is the enrollee
    WSC_MSG_EAP_RSP_ID_REGISTRAR = 0x22,
    WSC_MSG_EAP_RSP_ID_ENROLLEE = 0x23,
    WSC_MSG_EAP_REQ_ID = 0x25,
    WSC_MSG_WSC_START = 0x26,
    WSC_MSG_EAP_FAIL = 0x27,
    WSC_MSG_WSC_FRAG_ACK = 0x28,
    WSC_MSG_UNKNOWN = 0xFF,
};

// Errors of a WPS exchange. Values up to 18 are configuration errors of the WPS standard. Only this driver uses the
// higher values.
enum : u32 {
    WSC_ERR_DECRYPTION = 2,
    WSC_ERR_PBC_OVERLAP = 12,
    WSC_ERR_NO_CREDENTIAL = 15,
    WSC_ERR_RHASH = 18,
    WSC_ERR_NO_MEMORY = 252,
    WSC_ERR_MISSING_ATTR = 253,
    WSC_ERR_EHASH = 254,
    WSC_ERR_AUTHENTICATOR = 255,
};

// Buffer size for a WSC_BUILDER: 1024 bytes, and the user-defined attribute (ExtraTag) with 4 + 247 bytes.
constexpr u32 WSC_MSG_ROOM = 1024 + 4 + 247;

// Writes a message into "room" and returns its length. 0: the message could not be built.
using WSC_BUILDER = u32 (*)(VSMP_ADAPTER *, WSC_CTRL *, std::span<u8> room);

// Builds a message and passes it to "send". Doesn't call "send" if there was no memory (STATUS_NO_RESOURCE) or the
// message could not be built (STATUS_FAIL).
template <class Send>
Status build_and_send_wps_message(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, WSC_BUILDER build, Send send)
{
    u8 *room = nullptr;
    if (os_alloc_mem(pAd, &room, WSC_MSG_ROOM) != STATUS_OK)
        return STATUS_NO_RESOURCE;
    const u32 len = build(pAd, wsc, {room, WSC_MSG_ROOM});
    if (len != 0)
        send(std::span<const u8>(room, len));
    os_free_mem(room);
    return len != 0 ? STATUS_OK : STATUS_FAIL;
}

u32 BuildMessageM1(VSMP_ADAPTER *, WSC_CTRL *, std::span<u8> room);
u32 BuildMessageM2(VSMP_ADAPTER *, WSC_CTRL *, std::span<u8> room);
u32 BuildMessageM2D(VSMP_ADAPTER *, WSC_CTRL *, std::span<u8> room);
u32 BuildMessageM3(VSMP_ADAPTER *, WSC_CTRL *, std::span<u8> room);
u32 BuildMessageM4(VSMP_ADAPTER *, WSC_CTRL *, std::span<u8> room);
u32 BuildMessageM5(VSMP_ADAPTER *, WSC_CTRL *, std::span<u8> room);
u32 BuildMessageM6(VSMP_ADAPTER *, WSC_CTRL *, std::span<u8> room);
u32 BuildMessageM7(VSMP_ADAPTER *, WSC_CTRL *, std::span<u8> room);
u32 BuildMessageM8(VSMP_ADAPTER *, WSC_CTRL *, std::span<u8> room);
u32 BuildMessageDONE(VSMP_ADAPTER *, WSC_CTRL *, std::span<u8> room);
u32 BuildMessageACK(VSMP_ADAPTER *, WSC_CTRL *, std::span<u8> room);
u32 BuildMessageNACK(VSMP_ADAPTER *, WSC_CTRL *, std::span<u8> room);

// Stores the values of a received message. Returns 0, or WSC_ERR_* if the message is invalid. M2D is never refused.
using WSC_PARSER = u32 (*)(VSMP_ADAPTER *, WSC_CTRL *, std::span<const u8> message);
u32 ProcessMessageM1(VSMP_ADAPTER *, WSC_CTRL *, std::span<const u8> message);
// True: the device password ID in the peer's M1 is not that of the push button, so the peer uses a PIN.
bool peer_uses_pin(const WSC_CTRL &);
u32 ProcessMessageM2(VSMP_ADAPTER *, WSC_CTRL *, std::span<const u8> message);
u32 ProcessMessageM2D(VSMP_ADAPTER *, WSC_CTRL *, std::span<const u8> message);
u32 ProcessMessageM3(VSMP_ADAPTER *, WSC_CTRL *, std::span<const u8> message);
u32 ProcessMessageM4(VSMP_ADAPTER *, WSC_CTRL *, std::span<const u8> message);
u32 ProcessMessageM5(VSMP_ADAPTER *, WSC_CTRL *, std::span<const u8> message);
u32 ProcessMessageM6(VSMP_ADAPTER *, WSC_CTRL *, std::span<const u8> message);
u32 ProcessMessageM7(VSMP_ADAPTER *, WSC_CTRL *, std::span<const u8> message);
u32 ProcessMessageM8(VSMP_ADAPTER *, WSC_CTRL *, std::span<const u8> message);
