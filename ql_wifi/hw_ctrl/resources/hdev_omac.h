// The chip's own MAC addresses: those of interfaces, and those of repeater clients.
#pragma once

#include "ql_wifi/records/hdev.h"

struct VSMP_ADAPTER;
struct WDEV;
struct MAC_TABLE_ENTRY;

constexpr u8 OMAC_IDX_NONE = 255;

int GetOmacIdx(HDEV_CFG *, u32 wdev_type, u8 slot); // -1: none is free
void ReleaseOmacIdx(HDEV_CFG *, u32 wdev_type, u8 omac_idx);

// A repeater client keeps its link bound to the band until it is deleted. 0, or 1 without band or memory.
int HcAddRepeaterEntry(WDEV *, u8 cli_idx);
int HcDelRepeaterEntry(WDEV *, u8 cli_idx);
u8 HcGetRepeaterOmac(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *); // OMAC_IDX_NONE: not one of them

int OcAddRepeaterEntry(HDEV_OBJ *, u8 cli_idx);
void OcDelRepeaterEntry(HDEV_OBJ *, u8 cli_idx);
HD_REPT_ENRTY *OcGetRepeaterEntry(HDEV_OBJ *, u8 cli_idx); // null: none
void OcFreeRepeaterEntries(HDEV_OBJ *);
