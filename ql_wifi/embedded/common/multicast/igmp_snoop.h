// IGMP and MLD snooping. The chip has a table of multicast groups with their member stations, and sends the frames of a
// group as unicast copies to its members. The driver adds and removes members when stations join or leave a group, and
// on private commands.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include <span>

struct VSMP_ADAPTER;
struct WDEV;

// isIgmpPkt() returns true for a multicast IGMP packet, and isMldPkt() for an MLD report or an MLD done message.
// IGMPSnooping() and MLDSnooping() handle the membership messages of stations, and ignore all other frames. `packet`
// begins with the EtherType.
bool isIgmpPkt(const u8 *dest, std::span<const u8> packet);
// The outputs `type` and `message` may be null.
bool isMldPkt(const u8 *dest, std::span<const u8> packet, u8 *type, std::span<const u8> *message);
void IGMPSnooping(VSMP_ADAPTER *, const u8 *dest, const u8 *member, std::span<const u8> packet, WDEV *, u8 wcid);
void MLDSnooping(VSMP_ADAPTER *, const u8 *dest, const u8 *member, std::span<const u8> packet, WDEV *, u8 wcid);

bool Set_IgmpSn_Enable_Proc(VSMP_ADAPTER *, char *value);
bool Set_IgmpSn_AddEntry_Proc(VSMP_ADAPTER *, char *value); // value: "GROUP-MEMBER-MEMBER..."
bool Set_IgmpSn_DelEntry_Proc(VSMP_ADAPTER *, char *value);
bool Set_IgmpSn_TabDisplay_Proc(VSMP_ADAPTER *, char *value);

// These functions do nothing, because the table of groups is in the chip, and the driver has none of its own.
inline void IgmpGroupDelMembers(VSMP_ADAPTER *, const u8 *, WDEV *, u8) {}
inline void MulticastFilterTableInit(VSMP_ADAPTER *) {}
inline void MultiCastFilterTableReset(VSMP_ADAPTER *) {}
