// Which stations listen to which multicast group: the chip keeps the table and turns group traffic into copies for the
// members. The driver tells it of joins and leaves, by stations and by commands.
#pragma once

#include "ql_wifi/embedded/common/commands/priv_cmd.h"

#include <span>

struct VSMP_ADAPTER;
struct WDEV;

// Membership messages in frames from stations. "packet" begins with the Ethernet type; all else is left alone.
bool isIgmpPkt(const u8 *dest, std::span<const u8> packet);
bool isMldPkt(const u8 *dest, std::span<const u8> packet, u8 *type, std::span<const u8> *message); // out: may be null
void IGMPSnooping(VSMP_ADAPTER *, const u8 *dest, const u8 *member, std::span<const u8> packet, WDEV *, u8 wcid);
void MLDSnooping(VSMP_ADAPTER *, const u8 *dest, const u8 *member, std::span<const u8> packet, WDEV *, u8 wcid);

int Set_IgmpSn_Enable_Proc(VSMP_ADAPTER *, char *value);
int Set_IgmpSn_AddEntry_Proc(VSMP_ADAPTER *, char *value); // GROUP-MEMBER-MEMBER...
int Set_IgmpSn_DelEntry_Proc(VSMP_ADAPTER *, char *value);
int Set_IgmpSn_TabDisplay_Proc(VSMP_ADAPTER *, char *value);

// Nothing to do: the chip keeps the table by itself.
inline void IgmpGroupDelMembers(VSMP_ADAPTER *, const u8 *, WDEV *, u8) {}
inline void MulticastFilterTableInit(VSMP_ADAPTER *) {}
inline void MultiCastFilterTableReset(VSMP_ADAPTER *) {}
