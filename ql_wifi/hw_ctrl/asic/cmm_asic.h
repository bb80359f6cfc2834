// Operations by which the rest of the driver programs the chip. They are the same for all chips. Most of them look up
// the function of the card's chip in a table (asic_op.h).
#pragma once

#include "ql_wifi/hw_ctrl/asic/asic_op.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_host.h"
#include "ql_wifi/mcu/cmd_radio.h"

// --- host DMA and identity -------------------------------------------------------------------------------------
enum : u32 { PDMA_TX = 0, PDMA_RX = 1, PDMA_TX_RX = 2 };
void AsicSetWPDMA(VSMP_ADAPTER *, u32 path, u8 enable);
// Waits until the DMA engine is idle, at most "rounds" times "delay_us". After a timeout, callers continue: a chip that
// needs a recovery stays busy until it has recovered.
inline constexpr AsicAct AsicWaitPDMAIdle{"AsicWaitPDMAIdle", &ARCH_OPS::archWaitPDMAIdle};
inline constexpr AsicAct AsicGetMacInfo{"AsicGetMacInfo", QlAsicGetMacInfo};

// --- MAC -------------------------------------------------------------------------------------------------------
// Switches transmission and reception on or off, on all bands that run. This chip's firmware has only one switch for
// both, so "path" has no effect.
Status AsicSetMacTxRx(VSMP_ADAPTER *, int path, u8 enable);
inline constexpr AsicOp AsicSetMacWD{"AsicSetMacWD", &ARCH_OPS::archSetMacWD};
inline constexpr AsicOp AsicSetBW{"AsicSetBW", &ARCH_OPS::archSetBW};
inline constexpr AsicAct AsicSetCtrlCh{"AsicSetCtrlCh", &ARCH_OPS::archSetCtrlCh};
inline constexpr AsicOp AsicSetWmmParam{"AsicSetWmmParam", &ARCH_OPS::archSetWmmParam, 1};
inline constexpr AsicOp AsicSetTmrCR{"AsicSetTmrCR", &ARCH_OPS::archSetTmrCR};
inline constexpr AsicOp AsicGetTsfTime{"AsicGetTsfTime", &ARCH_OPS::archGetTsfTime};
inline constexpr AsicOp AsicGetDbdcCtrl{"AsicGetDbdcCtrl", &ARCH_OPS::archGetDbdcCtrl};
inline constexpr AsicOp AsicSetDbdcCtrl{"AsicSetDbdcCtrl", &ARCH_OPS::archSetDbdcCtrl};

// --- counters ----------------------------------------------------------------------------------------------------
// AsicGetChBusyCnt() returns a running total. Callers store the last value and subtract it.
inline constexpr AsicOp AsicGetChBusyCnt{"AsicGetChBusyCnt", &ARCH_OPS::archGetChBusyCnt};
inline constexpr AsicOp AsicGetCrcErrCnt{"AsicGetCrcErrCnt", &ARCH_OPS::archGetCrcErrCnt};
inline constexpr AsicOp AsicGetCCACnt{"AsicGetCCACnt", &ARCH_OPS::archGetCCACnt};
inline constexpr AsicAct AsicReadAggCnt{"AsicReadAggCnt", QlAsicReadAggCnt};

// --- received buffers --------------------------------------------------------------------------------------------
inline constexpr AsicAct AsicFillRxBlkAndPktProcess{nullptr, &ARCH_OPS::archFillRxBlkAndPktProcess};
// Makes the chip translate received frames to 802.3. If this fails, all frames stay in 802.11 format, and take the slow
// path.
inline constexpr AsicAct AsicRxHeaderTransCtl{nullptr, &ARCH_OPS::archRxHeaderTransCtl};
inline constexpr AsicOp AsicRxHeaderTaranBLCtl{nullptr, &ARCH_OPS::archRxHeaderTaranBLCtl};
inline constexpr AsicOp AsicMcastEntryInsert{nullptr, &ARCH_OPS::archMcastEntryInsert};
inline constexpr AsicOp AsicMcastEntryDelete{nullptr, &ARCH_OPS::archMcastEntryDelete};

// --- beacons and additional BSSs -----------------------------------------------------------------------------------
inline constexpr AsicAct AsicEnableBeacon{"AsicEnableBeacon", &ARCH_OPS::archEnableBeacon};
inline constexpr AsicAct AsicDisableBeacon{"AsicDisableBeacon", &ARCH_OPS::archDisableBeacon};
inline constexpr AsicAct AsicEnableBcnSntReq{"AsicEnableBcnSntReq", &ARCH_OPS::archEnableBcnSntReq};
inline constexpr AsicAct AsicDisableBcnSntReq{"AsicDisableBcnSntReq", &ARCH_OPS::archDisableBcnSntReq};
inline constexpr AsicAct AsicSetPreTbtt{"AsicSetPreTbtt", &ARCH_OPS::archSetPreTbtt};
inline constexpr AsicOp AsicDisableSync{"AsicDisableSync", &ARCH_OPS::archDisableSync};
inline constexpr AsicOp AsicSetSyncModeAndEnable{"AsicSetSyncModeAndEnable", &ARCH_OPS::archSetSyncModeAndEnable};
inline constexpr AsicOp AsicSetMbssWdevIfAddr{"AsicSetMbssWdevIfAddr", &ARCH_OPS::archSetMbssWdevIfAddr};
inline constexpr AsicAct AsicSetMbssHwCRSetting{"AsicSetMbssHwCRSetting", &ARCH_OPS::archSetMbssHwCRSetting};
inline constexpr AsicAct AsicSetExtMbssEnableCR{"AsicSetExtMbssEnableCR", &ARCH_OPS::archSetExtMbssEnableCR};
inline constexpr AsicAct AsicSetExtTTTTHwCRSetting{"AsicSetExtTTTTHwCRSetting", &ARCH_OPS::archSetExtTTTTHwCRSetting};

// --- stations and keys -----------------------------------------------------------------------------------------------
inline constexpr AsicOp AsicDelWcidTab{"AsicDelWcidTab", &ARCH_OPS::archDelWcidTab}; // WCID_NONE: deletes all entries
inline constexpr AsicOp AsicSetWcidAAD_OM{"AsicSetWcidAAD_OM", &ARCH_OPS::archSetWcidAAD_OM};
inline constexpr AsicOp AsicAddRemoveKeyTab{"AsicAddRemoveKeyTab", &ARCH_OPS::archAddRemoveKeyTab};
inline constexpr AsicOp AsicGetTxTsc{"AsicGetTxTsc", &ARCH_OPS::archGetTxTsc};
inline constexpr AsicOp AsicSetSMPS{"AsicSetSMPS", &ARCH_OPS::archSetSMPS};
inline constexpr AsicOp AsicGetTidSn{"AsicGetTidSn", &ARCH_OPS::archGetTidSn, 0xFFFF};
inline constexpr AsicOp AsicInsertRepeaterEntry{"AsicInsertRepeaterEntry", &ARCH_OPS::archInsertRepeaterEntry};
inline constexpr AsicOp AsicInsertRepeaterRootEntry{"AsicInsertRepeaterRootEntry",
                                                    &ARCH_OPS::archInsertRepeaterRootEntry};
// If the removal fails, the next repeater client with this index overwrites the entry.
inline constexpr AsicAct AsicRemoveRepeaterEntry{"AsicRemoveRepeaterEntry", &ARCH_OPS::archRemoveRepeaterEntry};

// --- beamforming -------------------------------------------------------------------------------------------------
// If the firmware refuses one of these commands, frames are sent without beamforming, or with the previous settings.
inline constexpr AsicOp AsicUpdateClientBfCap{"AsicUpdateClientBfCap", &ARCH_OPS::archUpdateClientBfCap};
inline constexpr AsicAct AsicBfStaRecUpdate{"AsicBfStaRecUpdate", &CHIP_OPS::BfStaRecUpdate};
inline constexpr AsicOp AsicBfStaRecRelease{"AsicBfStaRecRelease", &CHIP_OPS::BfStaRecRelease};
inline constexpr AsicAct AsicTxBfApClientCluster{"AsicTxBfApClientCluster", &CHIP_OPS::TxBfApClientCluster};
inline constexpr AsicAct AsicTxBfReptClonedStaToNormalSta{"AsicTxBfReptClonedStaToNormalSta",
                                                          &CHIP_OPS::TxBfReptClonedStaToNormalSta};
inline constexpr AsicAct AsicTxBfHwEnStatusUpdate{"AsicTxBfHwEnStatusUpdate", &CHIP_OPS::TxBfHwEnStatusUpdate};

// --- operations without effect on the QL5290, for other chips ------------------------------------------------------
inline constexpr AsicAct AsicSetRxFilter{"AsicSetRxFilter", &ARCH_OPS::archSetRxFilter};
inline constexpr AsicAct AsicSetTxStream{"AsicSetTxStream", &ARCH_OPS::archSetTxStream};
inline constexpr AsicAct AsicSetRxStream{"AsicSetRxStream", &ARCH_OPS::archSetRxStream};
inline constexpr AsicAct AsicSetAutoFallBack{"AsicSetAutoFallBack", &ARCH_OPS::archSetAutoFallBack};
inline constexpr AsicAct AsicSetPiggyBack{"AsicSetPiggyBack", &ARCH_OPS::archSetPiggyBack};
inline constexpr AsicAct AsicSetChBusyStat{"AsicSetChBusyStat", &ARCH_OPS::archSetChBusyStat};
inline constexpr AsicAct AsicSetRetryLimit{"AsicSetRetryLimit", &ARCH_OPS::archSetRetryLimit};
inline constexpr AsicAct AsicUpdateWCIDIVEIV{"AsicUpdateWCIDIVEIV", &ARCH_OPS::archUpdateWCIDIVEIV};
inline constexpr AsicAct AsicUpdateWcidAttributeEntry{"AsicUpdateWcidAttributeEntry",
                                                      &ARCH_OPS::archUpdateWcidAttributeEntry};
inline constexpr AsicAct AsicSetTxPreamble{"AsicSetTxPreamble", QlAsicSetTxPreamble};
inline constexpr AsicAct AsicSetVesnorBurstMode{"AsicSetVesnorBurstMode", QlAsicSetVesnorBurstMode};
inline constexpr AsicAct AsicSendCommandToMcu{"AsicSendCommandToMcu", QlAsicSendCommandToMcu};
inline constexpr AsicOp AsicSetRxAnt{nullptr, &CHIP_OPS::AsicSetRxAntHook};
inline constexpr AsicOp AsicBbpInitFromEEPROM{nullptr, &CHIP_OPS::ChipBbpInitFromEEPROM};
inline void AsicLockChannel(VSMP_ADAPTER *, u8) {}

// --- operations that do more than call the chip's function -----------------------------------------------------------
Status AsicDevInfoUpdate(VSMP_ADAPTER *, u8 omac_idx, const u8 *addr, u8 band, u8 active, u32 features);
Status AsicBssInfoUpdate(VSMP_ADAPTER *, BSS_INFO_ARGUMENT);
// Returns the index of the own MAC address with which the card communicates with this peer.
u8 muar_idx_of(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);
// Sends a station record to the firmware, and stores whether the chip uses the WCID. Returns STATUS_INVALID if the
// WCID's entry has no interface.
Status AsicStaRecUpdate(VSMP_ADAPTER *, WDEV *, u8 bss_idx, u8 wcid, u32 connection_type, u8 connection_state,
                        u32 features, u8 is_new);
Status AsicRaParamStaRecUpdate(VSMP_ADAPTER *, u8 wcid, const RA_PARAM *, u32 features);
Status AsicUpdateBASession(VSMP_ADAPTER *, u8 wcid, u8 tid, u16 sn, u8 win_size, u8 is_add, u32 session_type);
Status AsicUpdateRxWCIDTable(VSMP_ADAPTER *, u16 wcid, const u8 *addr, u8 is_group, u8 is_reset);

void AsicSetEdcaParm(VSMP_ADAPTER *, const EDCA_SET *, WDEV *);
void AsicSetSlotTime(VSMP_ADAPTER *, u8 use_short, u8 channel);
bool uses_short_slot_time(VSMP_ADAPTER *, u8 channel); // True: the channel's band uses the short slot time
Status AsicResendSlotTime(VSMP_ADAPTER *, u8 band);    // sends the slot time in use again, after a factory test
Status AsicUpdateRtsThld(VSMP_ADAPTER *, WDEV *, u8 pkt_thld, u32 len_thld);
Status AsicRtsOnOff(WDEV *, u8 enable);
Status AsicAmpduEfficiencyAdjust(WDEV *, u8 value);
void AsicSetRDG(VSMP_ADAPTER *, u8 wcid, u8 band, u8 init, u8 responder);

// Reads the chip's TX counters of a station and adds them to the driver's statistics, because reading clears them. If
// the firmware adapts the rates, TxSuccessCount and TxFailCount are not changed: update_tx_totals() updates them.
void AsicTxCntUpdate(VSMP_ADAPTER *, u8 wcid, TX_CNT_INFO *);
void record_tx_results(MAC_TABLE_ENTRY *, u32 sent, u32 failed);
void RssiUpdate(VSMP_ADAPTER *);

Status AsicRadioOnOffCtrl(VSMP_ADAPTER *, u8 band, u8 on);
Status AsicGreenAPOnOffCtrl(VSMP_ADAPTER *, u8 band, u8 on);
Status AsicThermalProtect(VSMP_ADAPTER *, u8 high_en, s8 high_th, u8 low_en, s8 low_th, u32 recheck_timer, u8 rf_off_en,
                          s8 rf_off_th, u8 type);
inline constexpr AsicOp AsicExtWifiHifCtrl{"AsicExtWifiHifCtrl", QlCmdWifiHifCtrl};
inline constexpr AsicOp AsicThermalProtectAdmitDuty{"AsicThermalProtectAdmitDuty", QlCmdThermalProtectAdmitDuty};
