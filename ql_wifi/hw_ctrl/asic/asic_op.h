// Calls of operations that depend on the chip: AsicOp and AsicAct look up a function in the tables of the card's chip,
// and call it.
#pragma once

#include "ql_wifi/records/adapter.h"

// Logs that this chip doesn't support the caller's operation.
void AsicNotSupportFunc(VSMP_ADAPTER *, const char *caller);

// Returns an operation from one of the chip's tables (ARCH_OPS, CHIP_OPS or PHY_OPS). A caller may also pass a function
// itself, which is then returned.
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

// An operation of the chip that is called like a function: AsicSetSMPS(pAd, wcid, mode). If the chip doesn't support
// the operation, the call returns the value "neutral". It also logs this, unless "name" is null.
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

// Like AsicOp, but the call returns nothing. For operations that can't fail, since they only access registers or have
// no effect on this chip, and for operations whose failure does no harm.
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
