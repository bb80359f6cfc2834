// Writes the elements of management frames. For each type of frame, a table contains the elements in their order: a
// condition, and the function that writes the element.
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
    // For a probe request: the channel on which the request is sent. For other frames: wdev->channel, which during a
    // channel switch is already the new channel.
    u8 channel;
    const ASSOC_REQ_INFO *request; // association request that this frame responds to, or null
    u16 status = 0;                // status code of an association response
};

// Writes a whole element, including ID and length, and returns its total length. Returns 0 and writes nothing if the
// element is not needed or does not fit.
using ElementWriter = u32 (*)(const FrameContext &, std::span<u8> room);

// Writes an element with this body, and returns its total length. Returns 0 and writes nothing if the element does not
// fit.
template <Wire Body>
u32 append_information_element(std::span<u8> room, u8 id, const Body &body)
{
    if (room.size() < 2 + sizeof body)
        return 0;
    room[0] = id;
    room[1] = sizeof body;
    __builtin_memcpy(&room[2], &body, sizeof body);
    return 2 + sizeof body;
}

struct ElementRow {
    bool (*wanted)(const FrameContext &); // condition for the element; null: always written
    ElementWriter write;
};
// Writes the elements one after the other and returns their total length. An element that does not fit is left out.
u32 write_information_elements(const FrameContext &, std::span<const ElementRow>, std::span<u8> room);

// --- conditions -----------------------------------------------------------------------------------------------------
bool uses_ht(const FrameContext &);
bool has_ext_rates(const FrameContext &);
bool uses_spectrum_management(const FrameContext &);         // True: the BSS is on 5 GHz and uses 802.11h
bool uses_vht_and_spectrum_management(const FrameContext &); // True: the BSS is on 5 GHz and uses 802.11h and VHT
// True: a channel switch is announced. wdev->channel is then already the new channel.
bool announces_channel_switch(const FrameContext &);
// True: a channel switch is announced together with the new operating class.
bool announces_ext_channel_switch(const FrameContext &);
bool needs_country_element(const FrameContext &);

// --- element writers, with the ID of the element. Writers for HT and VHT are in common/modes ------------------------
u32 write_ssid_element(const FrameContext &, std::span<u8> room);                   // element ID 0
u32 write_supported_rates_element(const FrameContext &, std::span<u8> room);        // element ID 1
u32 write_ds_parameter_element(const FrameContext &, std::span<u8> room);           // element ID 3
u32 write_country_element(const FrameContext &, std::span<u8> room);                // element ID 7
u32 write_bss_load_element(const FrameContext &, std::span<u8> room);               // element ID 11
u32 write_power_constraint_element(const FrameContext &, std::span<u8> room);       // element ID 32
u32 write_tpc_report_element(const FrameContext &, std::span<u8> room);             // element ID 35
u32 write_channel_switch_element(const FrameContext &, std::span<u8> room);         // element ID 37
u32 write_erp_element(const FrameContext &, std::span<u8> room);                    // element ID 42
u32 write_ext_rates_element(const FrameContext &, std::span<u8> room);              // element ID 50
u32 write_ext_channel_switch_element(const FrameContext &, std::span<u8> room);     // element ID 60
u32 write_obss_scan_element(const FrameContext &, std::span<u8> room);              // element ID 74
u32 write_ext_capabilities_element(const FrameContext &, std::span<u8> room);       // element ID 127
u32 write_power_envelope_element(const FrameContext &, std::span<u8> room);         // element ID 195
u32 write_channel_switch_wrapper_element(const FrameContext &, std::span<u8> room); // element ID 196
// Writes the WPA element, the RSN element or both, depending on the security settings of the BSS.
u32 write_security_elements(const FrameContext &, std::span<u8> room);
// The next four functions write vendor elements, which have the element ID 221.
u32 write_wmm_element(const FrameContext &, std::span<u8> room);
u32 write_bss_wps_element(const FrameContext &, std::span<u8> room);
u32 write_wep_with_wps_element(const FrameContext &, std::span<u8> room);
u32 write_vendor_elements(const FrameContext &, std::span<u8> room);
