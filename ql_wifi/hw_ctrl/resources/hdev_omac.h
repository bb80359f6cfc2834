// Assigns the chip's own MAC addresses (OMAC) to interfaces and repeater clients.
#pragma once

#include "ql_wifi/records/hdev.h"

struct VSMP_ADAPTER;
struct WDEV;
struct MAC_TABLE_ENTRY;

constexpr u8 OMAC_IDX_NONE = 255;

// Returns the index of an own MAC address, or -1 if none is free. func_idx: index of the BSS, client link or repeater
// client.
int GetOmacIdx(HDEV_CFG *, u32 wdev_type, u8 func_idx);
void ReleaseOmacIdx(HDEV_CFG *, u32 wdev_type, u8 omac_idx);

// Add or delete a repeater client of a client link. The link stays bound to its band while it has repeater clients.
// HcAddRepeaterEntry() fails if the link has no band, if there is no memory, or if no address is free.
Status HcAddRepeaterEntry(WDEV *, u8 cli_idx);
void HcDelRepeaterEntry(WDEV *, u8 cli_idx);
// Returns the own MAC index of a repeater client. OMAC_IDX_NONE: the entry is no repeater client, or the client has not
// been added to the link's present band.
u8 HcGetRepeaterOmac(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);

Status OcAddRepeaterEntry(HDEV_OBJ *, u8 cli_idx);
void OcDelRepeaterEntry(HDEV_OBJ *, u8 cli_idx);
HD_REPT_ENRTY *OcGetRepeaterEntry(HDEV_OBJ *, u8 cli_idx); // null: there is no such repeater client
void release_all_repeater_clients(HDEV_OBJ *);
