// HT: what the card and its interfaces can do, and how frames say it.
#pragma once

#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/records/adapter.h"

struct HT_PHY_MODE { // an interface's HT setting
    u8 PhyMode;      // WMODE_*
    u8 TransmitNo;   // streams
    u8 HtMode;       // 1: greenfield
    u8 ExtOffset;    // EXT_CHA_*
    u8 MCS;          // MCS_AUTO
    u8 BW;           // HT_BW_*
    u8 STBC, SHORTGI;
    u8 Channel;
};

// For every interface on the channel. Without an HT mode those that have none lose it.
void SetCommonHT(VSMP_ADAPTER *, u8 phy_mode, u8 channel, WDEV *);
void VSMPSetHT(VSMP_ADAPTER *, const HT_PHY_MODE *, WDEV *);
void VSMPSetIndividualHT(VSMP_ADAPTER *, u32 apidx, u8 channel); // a BSS, or a link from APCLI_IDX_BASE on
void VSMPDisableDesiredHtInfo(VSMP_ADAPTER *, u8 channel);

int restore_40_mhz(VSMP_ADAPTER *); // on 2.4 GHz, for all networks; FALSE: the radio refused

// Return the number of antennas that send or receive on the interface's band.
u8 tx_paths_of(const VSMP_ADAPTER *, const WDEV *);
u8 rx_paths_of(const VSMP_ADAPTER *, const WDEV *);

// FALSE: no open interface runs 40 MHz on the channel. Else the bandwidth, the side and CommonCfg.CentralChannel.
int get_ht_cent_ch(VSMP_ADAPTER *, u8 *bw, u8 *ext_cha, u8 channel);
u8 get_cent_ch_by_htinfo(VSMP_ADAPTER *, const HT_OPERATION *, const HT_CAPABILITY *);

// --- elements (ElementWriter) ---------------------------------------------------------------------------------------
u32 write_ht_capability(const FrameContext &, std::span<u8> room);
u32 write_ht_operation(const FrameContext &, std::span<u8> room);
