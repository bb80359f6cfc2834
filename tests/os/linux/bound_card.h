// A card that a driver of nothing else has bound, and an adapter's record for it.
#pragma once

#include "ql_wifi/records/adapter.h"

#include "platform/kernel/world.h"

struct BoundCard {
    BoundCard(kern::Kernel &, kern::Card &);
    ~BoundCard();

    kern::PciDev *pci;
    VSMP_ADAPTER *pAd;
};
