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
    u8 channel;                    // on which the frame is sent: for a probe request it may differ from the interface's
    const ASSOC_REQ_INFO *request; // of the station that is answered, or null
    u16 status = 0;                // of the answer to it
};

// Writes the whole element, header included, and returns its length; 0 where it doesn't fit: nothing is written.
using ElementWriter = u32 (*)(const FrameContext &, std::span<u8> room);

// One element of a plain body.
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
    bool (*wanted)(const FrameContext &); // null: always
    ElementWriter write;
};
// Writes the elements one behind the other and returns their length together. An element that does not fit is left out
// whole, and logged.
u32 write_information_elements(const FrameContext &, std::span<const ElementRow>, std::span<u8> room);

// --- conditions -----------------------------------------------------------------------------------------------------
bool uses_ht(const FrameContext &);
bool has_ext_rates(const FrameContext &);
bool uses_spectrum_management(const FrameContext &);         // 802.11h on 5 GHz
bool uses_vht_and_spectrum_management(const FrameContext &); // 802.11h on 5 GHz, and the BSS has VHT
bool announces_channel_switch(const FrameContext &);         // wdev->channel is then the new channel already
bool announces_ext_channel_switch(const FrameContext &);     // the same, and its operating class is announced, too
bool needs_country_element(const FrameContext &);

// --- writers, by element id. HT and VHT have their own beside their settings ----------------------------------------
u32 write_ssid_element(const FrameContext &, std::span<u8> room);                   // 0
u32 write_supported_rates_element(const FrameContext &, std::span<u8> room);        // 1
u32 write_ds_parameter_element(const FrameContext &, std::span<u8> room);           // 3
u32 write_country_element(const FrameContext &, std::span<u8> room);                // 7
u32 write_bss_load_element(const FrameContext &, std::span<u8> room);               // 11
u32 write_power_constraint_element(const FrameContext &, std::span<u8> room);       // 32
u32 write_tpc_report_element(const FrameContext &, std::span<u8> room);             // 35
u32 write_channel_switch_element(const FrameContext &, std::span<u8> room);         // 37
u32 write_erp_element(const FrameContext &, std::span<u8> room);                    // 42
u32 write_ext_rates_element(const FrameContext &, std::span<u8> room);              // 50
u32 write_ext_channel_switch_element(const FrameContext &, std::span<u8> room);     // 60
u32 write_obss_scan_element(const FrameContext &, std::span<u8> room);              // 74
u32 write_ext_capabilities_element(const FrameContext &, std::span<u8> room);       // 127
u32 write_power_envelope_element(const FrameContext &, std::span<u8> room);         // 195
u32 write_channel_switch_wrapper_element(const FrameContext &, std::span<u8> room); // 196
u32 write_security_elements(const FrameContext &, std::span<u8> room); // WPA and RSN, as far as the BSS has them
u32 write_wmm_element(const FrameContext &, std::span<u8> room);       // 221, as are those that follow
u32 write_bss_wps_element(const FrameContext &, std::span<u8> room);
u32 write_wep_with_wps_element(const FrameContext &, std::span<u8> room);
u32 write_vendor_elements(const FrameContext &, std::span<u8> room);
