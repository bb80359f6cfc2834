// Chooses the root access point of a client link. The head of apcli_sync.cpp lists the reasons why a link does not
// join.
#pragma once

#include "ql_wifi/records/apcli.h"

#include <span>

struct MLME_QUEUE_ELEM;

// Handles a beacon or probe response while the link searches for its network. The access point becomes the link's
// choice if it suits the link and is better than the choice so far. An access point with the wanted BSSID is chosen at
// once, which ends the search.
void consider_root_ap(VSMP_ADAPTER *, APCLI_ENTRY &, const MLME_QUEUE_ELEM *, const BCN_IE_LIST &,
                      std::span<const u8> elements);

// Stores in the link's join record which HT features both the link and the access point support. Narrows the link to 20
// MHz if its secondary channel is on another side than the access point's. The HT operation element may be null.
void ApCliCheckHt(VSMP_ADAPTER *, APCLI_ENTRY &, const HT_CAPABILITY &, const HT_OPERATION *);
