// Events of the firmware: replies go to the command that waits for them, all others to the handler that has a row for
// them.
#pragma once

#include "ql_wifi/mcu/fw_ids.h"
#include "ql_wifi/records/fw_cmd.h"

struct FW_RXD {
    le16 length; // header and payload
    le16 pkt_type;
    u8 eid; // EVENT_ID_*
    u8 seq_num;
    u8 reserved6[2]; // the ROM code's replies end here
    u8 ext_eid;      // EXT_EVENT_ID_*
    u8 reserved9[2];
    u8 s2d_index; // 0 from the N9, 2 from the CR4
};
WIRE_SIZE(FW_RXD, 12);

struct FW_EVENT { // taken apart
    u8 eid, seq, ext_eid, s2d_index;
    std::span<const u8> payload;
};

// An extended event that no command waits for. Its handler runs in the bottom half: what must sleep or write
// files goes to the internal command queue.
struct FW_EVENT_ROW {
    u8 ext_eid;
    u16 min_len; // bytes of payload; a shorter event is refused before the handler
    void (*handler)(VSMP_ADAPTER *, const FW_EVENT &);
};

// The chip's event hook: data from FW_RXD on, within the packet.
void DuvozQLRxEventHandler(VSMP_ADAPTER *, const u8 *data, NDIS_PACKET *);

// Logs the result that the firmware reports for a command, by event 1 or by the generic extended event.
void GenericEventHandler(u8 event_id, std::span<const u8> payload);

// Whether a reply of this length is what its sender expects. An extended one may have exactly that length; any
// other must be allowed to be longer, or to have any length.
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
