// Builds and sends management frames. Contains the functions for frames that many files send: deauthentication,
// disassociation, action and null frames.
#pragma once

#include "ql_wifi/embedded/common/frames/frame_header.h"

#include <initializer_list>

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct WDEV;
enum class FrameKind : u8;

struct FramePiece {
    const void *data;
    u32 length;
};

// Copies the pieces into the buffer, one after the other, and returns their total length. The buffer must be large
// enough.
u32 MakeOutgoingFrame(u8 *buffer, std::initializer_list<FramePiece>);

void MgtMacHeaderInit(VSMP_ADAPTER *, FrameHeader *, FrameKind, u8 to_ds, const u8 *da, const u8 *sa, const u8 *bssid);
void MgtMacHeaderInitExt(VSMP_ADAPTER *, FrameHeader *, FrameKind, u8 to_ds, const u8 *addr1, const u8 *addr2,
                         const u8 *addr3);

// Our own address and the BSSID in frames to a peer. The sender is a BSS, a client link or a repeater client.
struct FrameSender {
    const u8 *addr, *bssid; // null: the sender no longer exists
};
FrameSender find_own_addresses_for_peer(const VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);

// Returns the last piece of a management frame that a BSS sends to all its stations. With PMF, this is an empty MMIE,
// which is filled in when the frame is sent. Without PMF, the piece is empty.
FramePiece empty_mmie_if_protected(const WDEV &bss);

// --- send functions --------------------------------------------------------------------------------------------------
// STATUS_NO_RESOURCE means that there was no memory to build the frame. Any other failure comes from
// queue_mgmt_frame(), whose comment also explains "queue".
Status build_and_send_mgmt_frame(VSMP_ADAPTER *, u8 queue, std::initializer_list<FramePiece>);

struct DeauthOrDisassoc {
    FrameKind kind; // Deauth or Disassoc
    const u8 *to;
    FrameSender from;
    u16 reason;
    u8 queue;
};
Status queue_deauth_or_disassoc_frame(VSMP_ADAPTER *, const DeauthOrDisassoc &);
// Sends the frame if possible. A failure needs no action: the peer gets another frame when it next sends data, or ends
// the association after a timeout.
void send_deauth_or_disassoc_frame(VSMP_ADAPTER *, const DeauthOrDisassoc &);

struct ActionFrame {
    u8 category, action;
    const void *body;
    u32 length;
    u8 queue;
};
Status send_action_frame(VSMP_ADAPTER *, const u8 *to, FrameSender, const ActionFrame &);
Status send_action_frame(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *to, const ActionFrame &);
template <class Body>
Status send_action_frame(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *to, u8 category, u8 action, const Body &body)
{
    return send_action_frame(pAd, to, {category, action, &body, sizeof body});
}

// VsmpEnqueueNullFrame() sends a null frame to a station of a BSS. ApCliVSMPSendNullFrame() sends one from a client
// link or repeater client to the root access point.
void VsmpEnqueueNullFrame(VSMP_ADAPTER *, const u8 *addr, u8 rate, u8 aid, u8 apidx, u8 qos, u8 eosp, u8 user_priority);
bool ApCliVSMPSendNullFrame(VSMP_ADAPTER *, u8 rate, u8 qos, const MAC_TABLE_ENTRY *, u8 power_mgmt);

// --- requests to the state machines of the client links --------------------------------------------------------------
struct MLME_ASSOC_REQ {
    u8 Addr[ADDR_LEN];
    u16 CapabilityInfo, ListenIntv;
    u32 Timeout; // ms
};
static_assert(sizeof(MLME_ASSOC_REQ) == 16);
void AssocParmFill(VSMP_ADAPTER *, MLME_ASSOC_REQ *, const u8 *addr, u16 capability, u32 timeout, u16 listen_intv);

struct MLME_DISASSOC_REQ {
    u8 Addr[ADDR_LEN];
    u16 Reason;
};
static_assert(sizeof(MLME_DISASSOC_REQ) == 8);
void DisassocParmFill(VSMP_ADAPTER *, MLME_DISASSOC_REQ *, const u8 *addr, u16 reason);
