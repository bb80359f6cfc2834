// Prevents forwarding loops over client links.
//
// A repeater often has two client links to one router, and a bridge connects the links. A broadcast that the bridge
// sends over one link would return over the other link, and be sent again, endlessly. So of all bridged links to one
// network, a single link sends and receives the group frames (broadcast and multicast): the link that has been up
// longest. The bridge finds other hosts by their group frames, so this link soon carries all data. A link outside a
// bridge keeps its group frames.
//
// Two repeaters that join each other form a loop, too: must_disconnect_looped_link() detects it.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct APCLI_ENTRY;
struct MAC_TABLE_ENTRY;
struct VSMP_ADAPTER;
struct WDEV;

// Returns the link that carries the group frames of this link's network: this link itself, or another link of any card.
// The function searches the links of all cards, so check first whether the frame is a group frame.
APCLI_ENTRY &link_that_forwards_group_frames(const WDEV *link);
bool another_link_forwards_group_frames(const WDEV *link);
// True: both links have joined networks with the same SSID, or one link has received a frame that the other link has
// sent.
bool are_links_to_same_network(const WDEV *link, const WDEV *other);
// Records that both links lead to the same network. Called when one of them has received a frame that the other has
// sent.
void mark_links_to_same_network(const WDEV *link, const WDEV *other);

// note_host_behind_root_ap() records that a link has received a frame from a host. For one second after that,
// was_recently_heard_behind_root_ap() returns true: the host is on the router's side, and gets no repeater client, even
// if a bridge sends its frame over another link. Otherwise the router would send the host's data to this card.
void note_host_behind_root_ap(const u8 *host);
bool was_recently_heard_behind_root_ap(const u8 *host);

// True: the access point "bssid" belongs to a repeater that has joined one of this card's BSSs. If "link" joined this
// access point, frames would loop. The repeater is recognised by its address as a station, which is similar to "bssid".
bool has_ap_card_joined_us(const VSMP_ADAPTER *, const WDEV *link, const u8 *bssid);
// True: the root access point is a repeater that has joined one of our BSSs, and this link has to disconnect. False for
// a loop in which the other repeater has to disconnect.
bool must_disconnect_looped_link(const VSMP_ADAPTER *, const WDEV *link, const MAC_TABLE_ENTRY *root);
