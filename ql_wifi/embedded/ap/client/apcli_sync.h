// How a link chooses its root access point.
#pragma once

#include "ql_wifi/records/apcli.h"

#include <span>

struct MLME_QUEUE_ELEM;

// Handles a beacon or probe response while the link looks for its network. If the access point fits and is the best so
// far, it becomes the link's choice. One with the wanted BSSID is chosen at once, which ends the search.
void consider_root_ap(VSMP_ADAPTER *, APCLI_ENTRY &, const MLME_QUEUE_ELEM *, const BCN_IE_LIST &,
                      std::span<const u8> elements);

// Notes in the join record which HT features both sides have. The operation element may be null.
void ApCliCheckHt(VSMP_ADAPTER *, APCLI_ENTRY &, const HT_CAPABILITY &, const HT_OPERATION *);
