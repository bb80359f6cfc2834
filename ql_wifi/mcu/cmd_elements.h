// Builds commands whose payload is a list of TLV elements (tag, length, value). A header in front of the list contains
// the number of elements.
#pragma once

#include "ql_wifi/mcu/fw_cmd.h"

struct TLV_HEADER {
    le16 tag, length; // length: bytes of the whole element, this header included
};
WIRE_SIZE(TLV_HEADER, 4);

// Fills in the header of an element, and copies the element to `place`. Adds the element's length to `total`, and 1 to
// `count`. Returns the address after the copied element. If `element` is null, only logs an error and returns `place`.
u8 *pTlvAppend(u8 *place, u16 tag, u16 length, void *element, u32 *total, u8 *count);

// A list of elements, in the order in which they are added. An element that does not fit into SIZE bytes is left out.
template <u16 SIZE>
struct TlvList {
    u8 bytes[SIZE];
    u32 used = 0;
    u8 count = 0;

    template <class Element>
    void add(Element element)
    {
        static_assert(Wire<Element> && sizeof(Element) <= SIZE);
        const bool fits = used + sizeof(Element) <= SIZE;
        pTlvAppend(bytes + used, Element::TAG, sizeof(Element), fits ? &element : nullptr, &used, &count);
    }
};

// --- records of stations, BSSs and own addresses ------------------------------------------------------------------
struct RecordHeader {
    u8 index;    // index of the BSS or of the own MAC address
    u8 wlan_idx; // index of the station in the chip's station table
    le16 count;  // number of elements that follow
    u8 format;   // always 1
    u8 muar_idx; // index of the own MAC address that the station sends to
    u8 reserved6[2];
};
WIRE_SIZE(RecordHeader, 8);

// Reply to a record command. A copy of the command's elements follows this header.
struct RecordReply {
    ExtCmdResult result;
    RecordHeader record;
};
WIRE_SIZE(RecordReply, 16);

// Builds a command that sends a record: the header, then the elements. Returns a message for send_built_cmd(), or null
// if there is no memory.
CMD_MSG *alloc_record_cmd(VSMP_ADAPTER *, const FwOp &, RecordHeader, std::span<const u8> elements);
template <u16 SIZE>
CMD_MSG *alloc_record_cmd(VSMP_ADAPTER *pAd, const FwOp &op, RecordHeader header, const TlvList<SIZE> &list)
{
    header.count = list.count;
    header.format = 1;
    return alloc_record_cmd(pAd, op, header, std::span(list.bytes, list.used));
}
