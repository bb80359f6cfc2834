// How the generic layers call the chip's tables.
#pragma once

#include "ql_wifi/records/adapter.h"

// Only logs: this chip has nothing for the caller.
void AsicNotSupportFunc(VSMP_ADAPTER *, const char *caller);

// Where an operation is found: in one of the chip's tables, or it is the function itself.
template <class F>
F find_asic_operation(const VSMP_ADAPTER *pAd, F ARCH_OPS::*slot)
{
    return pAd->archOps.*slot;
}
template <class F>
F find_asic_operation(const VSMP_ADAPTER *pAd, F CHIP_OPS::*slot)
{
    return pAd->chipOps.*slot;
}
template <class F>
F find_asic_operation(const VSMP_ADAPTER *pAd, F PHY_OPS::*slot)
{
    return pAd->phy_op ? pAd->phy_op->*slot : nullptr;
}
template <class R, class... P>
auto find_asic_operation(const VSMP_ADAPTER *, R (*function)(VSMP_ADAPTER *, P...))
{
    return function;
}

// One operation of the layer, called like a function: AsicSetSMPS(pAd, wcid, mode). Where the chip has nothing
// for it, that is logged and the neutral answer given; a row without a name does so silently.
template <class Where, class F = decltype(find_asic_operation(nullptr, Where{}))>
struct AsicOp;

template <class Where, class R, class... P>
struct AsicOp<Where, R (*)(VSMP_ADAPTER *, P...)> {
    const char *name;
    Where where;
    int neutral;

    constexpr AsicOp(const char *name, Where where, int neutral = 0) : name(name), where(where), neutral(neutral) {}

    [[nodiscard]] R operator()(VSMP_ADAPTER *pAd, P... args) const
    {
        const auto operation = find_asic_operation(pAd, where);
        if (pAd->chipCap.hif_type == HIF_QL && operation)
            return operation(pAd, args...);
        if (name)
            AsicNotSupportFunc(pAd, name);
        return R(neutral);
    }
};
template <class Where>
AsicOp(const char *, Where, int = 0) -> AsicOp<Where>;

// An operation that can't fail, since it only writes registers or does nothing on this chip. It returns nothing.
template <class Where>
struct AsicAct {
    AsicOp<Where> operation;

    constexpr AsicAct(const char *name, Where where) : operation(name, where) {}

    template <class... P>
    void operator()(VSMP_ADAPTER *pAd, P... args) const
    {
        static_cast<void>(operation(pAd, args...));
    }
};
template <class Where>
AsicAct(const char *, Where) -> AsicAct<Where>;
