// HT: the HT settings of interfaces, and the HT elements of 802.11 frames.
#pragma once

#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/records/adapter.h"

struct HT_PHY_MODE { // HT settings of an interface
    u8 PhyMode;      // WMODE_*
    u8 TransmitNo;   // number of transmit antennas
    u8 HtMode;       // 1: greenfield mode
    u8 ExtOffset;    // EXT_CHA_*
    u8 MCS;          // always MCS_AUTO, and never read
    u8 BW;           // HT_BW_*
    u8 STBC, SHORTGI;
    u8 Channel;
};

// Applies the HT settings of an interface, and updates all interfaces on the channel. If phy_mode contains no HT, only
// clears DesiredHtPhyInfo of the interfaces on the channel that have no HT mode.
void SetCommonHT(VSMP_ADAPTER *, u8 phy_mode, u8 channel, WDEV *);
void VSMPSetHT(VSMP_ADAPTER *, const HT_PHY_MODE *, WDEV *);
// apidx: index of a BSS, or APCLI_IDX_BASE + index of a client link.
void VSMPSetIndividualHT(VSMP_ADAPTER *, u32 apidx, u8 channel);
void VSMPDisableDesiredHtInfo(VSMP_ADAPTER *, u8 channel);

bool restore_40mhz_on_2g(VSMP_ADAPTER *); // switches the 2.4 GHz BSSs back to 40 MHz; false: the firmware refused

// tx_path_num_of_wdev() returns the number of antenna paths that send on the interface's band, rx_path_num_of_wdev()
// the number of those that receive.
u8 tx_path_num_of_wdev(const VSMP_ADAPTER *, const WDEV *);
u8 rx_path_num_of_wdev(const VSMP_ADAPTER *, const WDEV *);

// Finds an interface that is up and uses 40 MHz on the channel. Sets bw, ext_cha and CommonCfg.CentralChannel to the
// values of this interface. False: there is no such interface, and nothing is set.
bool get_ht_cent_ch(VSMP_ADAPTER *, u8 *bw, u8 *ext_cha, u8 channel);
u8 get_cent_ch_by_htinfo(VSMP_ADAPTER *, const HT_OPERATION *, const HT_CAPABILITY *);

// --- HT elements, written by functions of the type ElementWriter ----------------------------------------------------
u32 write_ht_capability_element(const FrameContext &, std::span<u8> room);
u32 write_ht_operation_element(const FrameContext &, std::span<u8> room);
