// Logs the contents of a peer's HT and VHT elements.
#pragma once

#include "ql_wifi/records/capabilities.h"

struct MAC_TABLE_ENTRY;
struct VSMP_ADAPTER;

void assoc_ht_info_debugshow(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *, u8 length, const HT_CAPABILITY *);
void assoc_vht_info_debugshow(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *, const VHT_CAPABILITY *, const VHT_OPERATION *);
