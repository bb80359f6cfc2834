// The list of the driver's PCI cards, and accesses to a card's registers.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include "platform/kernel/pci.h"

struct VSMP_ADAPTER;

void clear_card_list(); // also frees the slots of removed cards
// Adds a card to the list of cards, which has CARD_MAX slots. Fails if no slot is free. A removed card's slot becomes
// free only when the module is loaded again. A fourth card is therefore refused, even after the removal of another one.
Status multi_inf_adapt_reg(VSMP_ADAPTER *);
// Removes the card from the list. Its slot stays taken, so that no later card gets the same index.
void multi_inf_adapt_retire(const VSMP_ADAPTER *);
u32 multi_inf_get_idx(const VSMP_ADAPTER *); // returns 0 to 2, or CARD_MAX if the card is not in the list
constexpr u32 CARD_MAX = 3;
VSMP_ADAPTER *get_adapter_by_idx(u32 idx); // returns null if there is no such card, or if it was removed
template <class Action>
void for_each_card(Action action)
{
    for (u32 idx = 0; idx < CARD_MAX; idx++)
        if (VSMP_ADAPTER *pAd = get_adapter_by_idx(idx))
            action(pAd);
}
kern::Device *vsmp_get_dev(VSMP_ADAPTER *);

using kern::io_read32; // 32-bit accesses to the mapped register window
using kern::io_write32;
