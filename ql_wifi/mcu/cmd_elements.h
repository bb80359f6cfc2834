// Commands that carry typed elements: a header that counts them, then one element behind the other.
#pragma once

#include "ql_wifi/mcu/fw_cmd.h"

struct TLV_HEADER {
    le16 tag, length; // of the whole element
};
WIRE_SIZE(TLV_HEADER, 4);

// Writes the element's header, copies all of it and adds it to the caller's totals. Returns the place behind it.
u8 *pTlvAppend(u8 *place, u16 tag, u16 length, void *element, u32 *total, u8 *count);

// Elements of one command, in the order in which they are added.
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
    u8 index;    // of the BSS, or of the own address
    u8 wlan_idx; // of the station
    le16 count;  // elements that follow
    u8 format;   // 1
    u8 muar_idx; // of the station
    u8 reserved6[2];
};
WIRE_SIZE(RecordHeader, 8);

struct RecordReply { // followed by the elements once more
    ExtCmdResult result;
    RecordHeader record;
};
WIRE_SIZE(RecordReply, 16);

// For send_built_cmd. Null: no memory.
CMD_MSG *alloc_record_cmd(VSMP_ADAPTER *, const FwOp &, RecordHeader, std::span<const u8> elements);
template <u16 SIZE>
CMD_MSG *alloc_record_cmd(VSMP_ADAPTER *pAd, const FwOp &op, RecordHeader header, const TlvList<SIZE> &list)
{
    header.count = list.count;
    header.format = 1;
    return alloc_record_cmd(pAd, op, header, std::span(list.bytes, list.used));
}
