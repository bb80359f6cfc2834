// What keeps frames from going round in circles. A repeater often has two links to one router, and a bridge joins them:
// a broadcast that went up over one link would come down over the other one, and go up again, for ever. So of all
// bridged links that lead to one network, one carries the group frames (broadcast and multicast), up and down: the link
// that has been up longest. The others carry none. So a link that returns after an outage takes no host from the link
// that has replaced it. A link outside a bridge keeps its group frames. Two repeaters that join each other would send
// in circles, too.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MAC_TABLE_ENTRY;
struct VSMP_ADAPTER;
struct WDEV;

// True: another link carries the group frames of this one's network. It walks over all cards: ask first whether a frame
// is for a group.
bool another_link_forwards_group_frames(const WDEV *link);
// True: both have joined networks of one name, or one has heard what the other sent.
bool are_links_to_same_network(const WDEV *link, const WDEV *other);
void mark_links_to_same_network(const WDEV *link, const WDEV *other); // one has heard what the other sent

// The bridge passes the frame of a host at the router from one link to the other. A repeater client in that host's name
// would take its place at the router: a host that a link has heard within the last second gets none.
void note_host_behind_root_ap(VSMP_ADAPTER *, const u8 *host);
bool was_recently_heard_behind_root_ap(VSMP_ADAPTER *, const u8 *host);

// True: a link of the card that this access point belongs to is a station of ours.
bool has_ap_card_joined_us(const VSMP_ADAPTER *, const WDEV *link, const u8 *bssid);
// True: the root access point's card is a station of ours, too, so frames would go in circles, and this link has to
// leave.
bool must_disconnect_looped_link(const VSMP_ADAPTER *, const WDEV *link, const MAC_TABLE_ENTRY *root);
