// Events of the firmware. An event that answers a command is passed to the sender that waits for the answer. An
// extended event that answers no command is passed to the handler in its FW_EVENT_ROW.
#pragma once

#include "ql_wifi/mcu/fw_ids.h"
#include "ql_wifi/records/fw_cmd.h"

struct FW_RXD {
    le16 length; // length of header and payload in bytes
    le16 pkt_type;
    u8 eid; // EVENT_ID_*
    u8 seq_num;
    // The header of some events ends after these two bytes: replies of the ROM code, and EVENT_ID_CMD_RESULT.
    u8 reserved6[2];
    u8 ext_eid; // EXT_EVENT_ID_*
    u8 reserved9[2];
    u8 s2d_index; // processor that sent the event: 0 for the N9, 2 for the CR4
};
WIRE_SIZE(FW_RXD, 12);

struct FW_EVENT { // a parsed event
    u8 eid, seq, ext_eid, s2d_index;
    std::span<const u8> payload;
};

// The handler of an extended event that answers no command. The handler runs in the bottom half. Work that sleeps or
// writes files must be queued with VSEnqueueInternalCmd().
struct FW_EVENT_ROW {
    u8 ext_eid;
    u16 min_len; // minimum length of the payload in bytes; a shorter event is dropped before it reaches the handler
    void (*handler)(VSMP_ADAPTER *, const FW_EVENT &);
};

// Handles a received event. CHIP_OPS::RxEventHandler points to this function. data: the event's FW_RXD, within the
// packet.
void DuvozQLRxEventHandler(VSMP_ADAPTER *, const u8 *data, NDIS_PACKET *);

// Logs the status that the firmware reports for a command. event_id: EVENT_ID_CMD_RESULT or EVENT_ID_EXT_EVENT, whose
// payloads differ.
void GenericEventHandler(u8 event_id, std::span<const u8> payload);

// True: a reply has the length that the command's sender expects. expect_size says which length this is:
// - 0: the sender expects no payload, and the result is always false
// - FW_ANY_LENGTH: any length
// - other values: exactly this number of bytes, and the reply must be an extended event. With CMD_FLAG_RSP_LEN_GE, any
//   event with at least this number of bytes will do.
constexpr bool is_expected_reply_len(u8 eid, u32 length, const CMD_MSG_ATTR &attr)
{
    const bool any = attr.expect_size == FW_ANY_LENGTH;
    if (length < attr.expect_size)
        return any;
    if (attr.expect_size == 0)
        return false;
    if (eid == EVENT_ID_EXT_EVENT && length == attr.expect_size)
        return true;
    return any || attr.ctrl_flags & CMD_FLAG_RSP_LEN_GE;
}
