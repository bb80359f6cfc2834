// Responds to probe requests.
#pragma once

#include "ql_wifi/records/mlme.h"

void APPeerProbeReqAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *);
