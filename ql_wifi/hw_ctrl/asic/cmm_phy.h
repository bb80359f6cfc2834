// Operations of the PHY. On this chip, the firmware performs most of them: their pointers in PHY_OPS are null, and the
// calls return 0.
#pragma once

#include "ql_wifi/hw_ctrl/asic/asic_op.h"

void ql_phy_probe(VSMP_ADAPTER *); // sets pAd->phy_op

Status NICInitBBP(VSMP_ADAPTER *); // initialises the baseband; fails if the chip has no operation for this
void InitRFRegisters(VSMP_ADAPTER *);
void bbp_set_bw(VSMP_ADAPTER *, u8 bw, u8 band); // BW_*

// These functions return the number of antennas with which a band sends or receives. If only one band runs, it uses all
// antennas of the card.
u8 tx_path_num_of_band(const VSMP_ADAPTER *, u8 band);
u8 rx_path_num_of_band(const VSMP_ADAPTER *, u8 band);

inline constexpr AsicOp VSMPSetAGCInitValue{nullptr, &CHIP_OPS::ChipAGCInit};
inline constexpr AsicOp AsicBBPAdjust{nullptr, &CHIP_OPS::ChipBBPAdjust};

inline constexpr AsicOp bbp_is_ready{nullptr, &PHY_OPS::bbp_is_ready};
inline constexpr AsicOp get_random_seed_by_phy{nullptr, &PHY_OPS::get_random_seed};
inline constexpr AsicOp filter_coefficient_ctrl{nullptr, &PHY_OPS::filter_coefficient_ctrl};
inline constexpr AsicAct bbp_set_agc{nullptr, &PHY_OPS::bbp_set_agc};
inline constexpr AsicAct bbp_get_agc{nullptr, &PHY_OPS::bbp_get_agc};
inline constexpr AsicOp bbp_set_mmps{nullptr, &PHY_OPS::bbp_set_mmps};
inline constexpr AsicAct bbp_set_ctrlch{nullptr, &PHY_OPS::bbp_set_ctrlch};
inline constexpr AsicAct bbp_set_rxpath{nullptr, &PHY_OPS::bbp_set_rxpath};
inline constexpr AsicOp bbp_set_txdac{nullptr, &PHY_OPS::bbp_set_txdac};
inline constexpr AsicOp bbp_tx_comp_init{nullptr, &PHY_OPS::bbp_tx_comp_init};
inline constexpr AsicOp bbp_get_temp{nullptr, &PHY_OPS::bbp_get_temp};

// Log all registers of the baseband (BBP) or of the radio (RF), or those between two offsets.
inline constexpr AsicAct ShowAllBBP{nullptr, &PHY_OPS::ShowAllBBP};
inline constexpr AsicOp ShowPartailBBP{nullptr, &PHY_OPS::ShowPartialBBP};
inline constexpr AsicAct ShowAllRF{nullptr, &PHY_OPS::ShowAllRF};
inline constexpr AsicOp ShowPartialRF{nullptr, &PHY_OPS::ShowPartialRF};

inline constexpr AsicAct Smart_Carrier_Sense{nullptr, &PHY_OPS::Smart_Carrier_Sense}; // adjusts the carrier sense once
