// Two links, also of two cards, may lead to one network, say to the two radios of one router. A bridge over both would
// send in circles, and tell those next door that their own neighbours live with us. Two repeaters that join each other
// do so, too.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct MAC_TABLE_ENTRY;
struct VSMP_ADAPTER;
struct WDEV;

void notice_that_links_meet(VSMP_ADAPTER *, const WDEV *one, const WDEV *other); // it has heard what the other sent
bool links_meet(VSMP_ADAPTER *, const WDEV *link);                               // this one and another
void part_from_others(VSMP_ADAPTER *, const WDEV *link);                         // it joins another network
bool links_have_just_met(VSMP_ADAPTER *); // who was heard before is forgotten: anybody may live next door
void note_sent_to_all(VSMP_ADAPTER *);
void hear_next_door(VSMP_ADAPTER *, const WDEV *link, const u8 *source); // somebody's frame came over it
bool lives_next_door(VSMP_ADAPTER *, const u8 *addr);                    // and is on its way over another one
// A frame for all: the other link has brought it, or soon will. A host that is asked twice answers under two addresses.
bool comes_twice(VSMP_ADAPTER *, const WDEV *link, const u8 *source, const u8 *group);
// False: another link takes it, or it has come from there.
bool is_for_link(VSMP_ADAPTER *, const WDEV *link, const NDIS_PACKET *);
// A frame for all: it went out over another link, and comes from there under somebody else's address.
bool comes_back(VSMP_ADAPTER *, const NDIS_PACKET *);

// The access point's own link is a station of ours.
bool has_joined_us(const VSMP_ADAPTER *, const WDEV *link, const u8 *bssid);
// Both have joined each other at once, and it is this one that has to leave.
bool has_to_yield(const VSMP_ADAPTER *, const WDEV *link, const MAC_TABLE_ENTRY *root);
