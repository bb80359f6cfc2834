// The generic Asic layer: the rest of the driver programs the chip through these, whatever the chip is.
#pragma once

#include "ql_wifi/hw_ctrl/cmm_asic_ql_host.h"
#include "ql_wifi/records/adapter.h"

// Only logs: this chip has nothing for the caller.
void AsicNotSupportFunc(VSMP_ADAPTER *, const char *caller);

// Where an operation is found: in one of the chip's tables, or it is the function itself.
template <class F>
F asic_find(const VSMP_ADAPTER *pAd, F ARCH_OPS::*slot)
{
    return pAd->archOps.*slot;
}
template <class F>
F asic_find(const VSMP_ADAPTER *pAd, F CHIP_OPS::*slot)
{
    return pAd->chipOps.*slot;
}
template <class R, class... P>
auto asic_find(const VSMP_ADAPTER *, R (*function)(VSMP_ADAPTER *, P...))
{
    return function;
}

// One operation of the layer, called like a function: AsicSetSMPS(pAd, wcid, mode). Where the chip has nothing
// for it, that is logged and the neutral answer given; a row without a name does so silently.
template <class Where, class F = decltype(asic_find(nullptr, Where{}))>
struct AsicOp;

template <class Where, class R, class... P>
struct AsicOp<Where, R (*)(VSMP_ADAPTER *, P...)> {
    const char *name;
    Where where;
    int neutral;

    constexpr AsicOp(const char *name, Where where, int neutral = 0) : name(name), where(where), neutral(neutral) {}

    R operator()(VSMP_ADAPTER *pAd, P... args) const
    {
        const auto operation = asic_find(pAd, where);
        if (pAd->chipCap.hif_type == HIF_QL && operation)
            return operation(pAd, args...);
        if (name)
            AsicNotSupportFunc(pAd, name);
        return R(neutral);
    }
};
template <class Where>
AsicOp(const char *, Where, int = 0) -> AsicOp<Where>;

// --- host DMA and identity -------------------------------------------------------------------------------------
enum : u32 { PDMA_TX = 0, PDMA_RX = 1, PDMA_TX_RX = 2 };
int AsicSetWPDMA(VSMP_ADAPTER *, u32 path, u8 enable);
inline constexpr AsicOp AsicWaitPDMAIdle{"AsicWaitPDMAIdle", &ARCH_OPS::archWaitPDMAIdle};
inline constexpr AsicOp AsicGetMacInfo{"AsicGetMacInfo", QlAsicGetMacInfo};

// --- MAC -------------------------------------------------------------------------------------------------------
int AsicSetMacTxRx(VSMP_ADAPTER *, int path, u8 enable); // both bands
inline constexpr AsicOp AsicSetMacWD{"AsicSetMacWD", &ARCH_OPS::archSetMacWD};
inline constexpr AsicOp AsicSetBW{"AsicSetBW", &ARCH_OPS::archSetBW};
inline constexpr AsicOp AsicSetCtrlCh{"AsicSetCtrlCh", &ARCH_OPS::archSetCtrlCh};
inline constexpr AsicOp AsicSetWmmParam{"AsicSetWmmParam", &ARCH_OPS::archSetWmmParam, 1};
inline constexpr AsicOp AsicSetTmrCR{"AsicSetTmrCR", &ARCH_OPS::archSetTmrCR};
inline constexpr AsicOp AsicGetTsfTime{"AsicGetTsfTime", &ARCH_OPS::archGetTsfTime};
inline constexpr AsicOp AsicGetDbdcCtrl{"AsicGetDbdcCtrl", &ARCH_OPS::archGetDbdcCtrl};
inline constexpr AsicOp AsicSetDbdcCtrl{"AsicSetDbdcCtrl", &ARCH_OPS::archSetDbdcCtrl};

// --- counters ----------------------------------------------------------------------------------------------------
// The busy time is a total that runs on: keep what you saw last and subtract.
inline constexpr AsicOp AsicGetChBusyCnt{"AsicGetChBusyCnt", &ARCH_OPS::archGetChBusyCnt};
inline constexpr AsicOp AsicGetCrcErrCnt{"AsicGetCrcErrCnt", &ARCH_OPS::archGetCrcErrCnt};
inline constexpr AsicOp AsicGetCCACnt{"AsicGetCCACnt", &ARCH_OPS::archGetCCACnt};
inline constexpr AsicOp AsicReadAggCnt{"AsicReadAggCnt", QlAsicReadAggCnt};

// --- received buffers --------------------------------------------------------------------------------------------
inline constexpr AsicOp AsicFillRxBlkAndPktProcess{nullptr, &ARCH_OPS::archFillRxBlkAndPktProcess};
inline constexpr AsicOp AsicRxHeaderTransCtl{nullptr, &ARCH_OPS::archRxHeaderTransCtl};
inline constexpr AsicOp AsicRxHeaderTaranBLCtl{nullptr, &ARCH_OPS::archRxHeaderTaranBLCtl};
inline constexpr AsicOp AsicMcastEntryInsert{nullptr, &ARCH_OPS::archMcastEntryInsert};
inline constexpr AsicOp AsicMcastEntryDelete{nullptr, &ARCH_OPS::archMcastEntryDelete};

// --- beacons and additional BSSs -----------------------------------------------------------------------------------
inline constexpr AsicOp AsicEnableBeacon{"AsicEnableBeacon", &ARCH_OPS::archEnableBeacon};
inline constexpr AsicOp AsicDisableBeacon{"AsicDisableBeacon", &ARCH_OPS::archDisableBeacon};
inline constexpr AsicOp AsicEnableBcnSntReq{"AsicEnableBcnSntReq", &ARCH_OPS::archEnableBcnSntReq};
inline constexpr AsicOp AsicDisableBcnSntReq{"AsicDisableBcnSntReq", &ARCH_OPS::archDisableBcnSntReq};
inline constexpr AsicOp AsicSetPreTbtt{"AsicSetPreTbtt", &ARCH_OPS::archSetPreTbtt};
inline constexpr AsicOp AsicDisableSync{"AsicDisableSync", &ARCH_OPS::archDisableSync};
inline constexpr AsicOp AsicSetSyncModeAndEnable{"AsicSetSyncModeAndEnable", &ARCH_OPS::archSetSyncModeAndEnable};
inline constexpr AsicOp AsicSetMbssWdevIfAddr{"AsicSetMbssWdevIfAddr", &ARCH_OPS::archSetMbssWdevIfAddr};
inline constexpr AsicOp AsicSetMbssHwCRSetting{"AsicSetMbssHwCRSetting", &ARCH_OPS::archSetMbssHwCRSetting};
inline constexpr AsicOp AsicSetExtMbssEnableCR{"AsicSetExtMbssEnableCR", &ARCH_OPS::archSetExtMbssEnableCR};
inline constexpr AsicOp AsicSetExtTTTTHwCRSetting{"AsicSetExtTTTTHwCRSetting", &ARCH_OPS::archSetExtTTTTHwCRSetting};

// --- stations and keys -----------------------------------------------------------------------------------------------
inline constexpr AsicOp AsicDelWcidTab{"AsicDelWcidTab", &ARCH_OPS::archDelWcidTab}; // WCID_NONE: all
inline constexpr AsicOp AsicSetWcidAAD_OM{"AsicSetWcidAAD_OM", &ARCH_OPS::archSetWcidAAD_OM};
inline constexpr AsicOp AsicAddRemoveKeyTab{"AsicAddRemoveKeyTab", &ARCH_OPS::archAddRemoveKeyTab};
inline constexpr AsicOp AsicGetTxTsc{"AsicGetTxTsc", &ARCH_OPS::archGetTxTsc};
inline constexpr AsicOp AsicSetSMPS{"AsicSetSMPS", &ARCH_OPS::archSetSMPS};
inline constexpr AsicOp AsicGetTidSn{"AsicGetTidSn", &ARCH_OPS::archGetTidSn, 0xFFFF};
inline constexpr AsicOp AsicInsertRepeaterEntry{"AsicInsertRepeaterEntry", &ARCH_OPS::archInsertRepeaterEntry};
inline constexpr AsicOp AsicRemoveRepeaterEntry{"AsicRemoveRepeaterEntry", &ARCH_OPS::archRemoveRepeaterEntry};
inline constexpr AsicOp AsicInsertRepeaterRootEntry{"AsicInsertRepeaterRootEntry",
                                                    &ARCH_OPS::archInsertRepeaterRootEntry};

// --- beamforming
// -------------------------------------------------------------------------------------------------------
inline constexpr AsicOp AsicUpdateClientBfCap{"AsicUpdateClientBfCap", &ARCH_OPS::archUpdateClientBfCap};
inline constexpr AsicOp AsicBfStaRecUpdate{"AsicBfStaRecUpdate", &CHIP_OPS::BfStaRecUpdate};
inline constexpr AsicOp AsicBfStaRecRelease{"AsicBfStaRecRelease", &CHIP_OPS::BfStaRecRelease};
inline constexpr AsicOp AsicTxBfApClientCluster{"AsicTxBfApClientCluster", &CHIP_OPS::TxBfApClientCluster};
inline constexpr AsicOp AsicTxBfReptClonedStaToNormalSta{"AsicTxBfReptClonedStaToNormalSta",
                                                         &CHIP_OPS::TxBfReptClonedStaToNormalSta};
inline constexpr AsicOp AsicTxBfHwEnStatusUpdate{"AsicTxBfHwEnStatusUpdate", &CHIP_OPS::TxBfHwEnStatusUpdate};

// --- nothing to do on the QL5290; the calls stand where another chip needs them ------------------------------------
inline constexpr AsicOp AsicSetRxFilter{"AsicSetRxFilter", &ARCH_OPS::archSetRxFilter};
inline constexpr AsicOp AsicSetTxStream{"AsicSetTxStream", &ARCH_OPS::archSetTxStream};
inline constexpr AsicOp AsicSetRxStream{"AsicSetRxStream", &ARCH_OPS::archSetRxStream};
inline constexpr AsicOp AsicSetAutoFallBack{"AsicSetAutoFallBack", &ARCH_OPS::archSetAutoFallBack};
inline constexpr AsicOp AsicSetPiggyBack{"AsicSetPiggyBack", &ARCH_OPS::archSetPiggyBack};
inline constexpr AsicOp AsicSetChBusyStat{"AsicSetChBusyStat", &ARCH_OPS::archSetChBusyStat};
inline constexpr AsicOp AsicSetRetryLimit{"AsicSetRetryLimit", &ARCH_OPS::archSetRetryLimit};
inline constexpr AsicOp AsicUpdateWCIDIVEIV{"AsicUpdateWCIDIVEIV", &ARCH_OPS::archUpdateWCIDIVEIV};
inline constexpr AsicOp AsicUpdateWcidAttributeEntry{"AsicUpdateWcidAttributeEntry",
                                                     &ARCH_OPS::archUpdateWcidAttributeEntry};
inline constexpr AsicOp AsicSetTxPreamble{"AsicSetTxPreamble", QlAsicSetTxPreamble};
inline constexpr AsicOp AsicSetVesnorBurstMode{"AsicSetVesnorBurstMode", QlAsicSetVesnorBurstMode};
inline constexpr AsicOp AsicSendCommandToMcu{"AsicSendCommandToMcu", QlAsicSendCommandToMcu};
inline constexpr AsicOp AsicSetRxAnt{nullptr, &CHIP_OPS::AsicSetRxAntHook};
inline constexpr AsicOp AsicBbpInitFromEEPROM{nullptr, &CHIP_OPS::ChipBbpInitFromEEPROM};
inline void AsicLockChannel(VSMP_ADAPTER *, u8) {}
