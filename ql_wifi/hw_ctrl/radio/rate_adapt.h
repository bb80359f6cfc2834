// Rate adaptation. The firmware chooses the rates for each station. The functions in this file send it the station's
// capabilities, and count the frames sent at each MCS.
#pragma once

#include "ql_wifi/mcu/cmd_elements.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/netdev.h"

// Starts rate adaptation for a peer. Called when a station associates, and when a client link or a repeater client
// joins the root access point.
void RAInit(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);
// These functions send changed parameters of a station to the firmware. They do nothing before RAInit().
// RAParamUpdate() only queues a request for the thread that programs the chip. send_ra_param_and_wait() also waits for
// the firmware's answer, so this thread must not call it.
void RAParamUpdate(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const RA_PARAM *);
Status send_ra_param_and_wait(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const RA_PARAM *);

// Tells the firmware how wide frames to the peer may be, and how many streams the peer can receive, if one of them has
// changed. Called when the peer may have announced new values, and when our interface may have a new width.
void update_peer_operating_mode(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);
// calls update_peer_operating_mode() for each associated station of the BSS
void update_station_operating_modes(VSMP_ADAPTER *, const WDEV *bss);
// Makes HTPhyMode the station's fixed rate, so that the firmware doesn't adapt the rate. Called before RAInit().
void fix_rate(MAC_TABLE_ENTRY *);

// The rates in a peer's elements. A length of 0 means that the element is missing. VSMPSetSupportMCS() stores all
// legacy rates, but only those HT rates that the interface supports as well, and only those VHT rates for which the
// interface can send enough streams.
struct PEER_RATES {
    const u8 *SupRate;
    u8 SupRateLen;
    const u8 *ExtRate;
    u8 ExtRateLen;
    u8 HtCapLen;
    const u8 *HtMcsSet; // 16 bytes
    u8 VhtCapLen;
    u16 VhtRxMcsMap;
};
void VSMPSetSupportMCS(VSMP_ADAPTER *, u8 op_mode, MAC_TABLE_ENTRY *, const PEER_RATES *);

// Adds the numbers of sent and failed frames to the station's counters for this MCS. Ignores CCK and OFDM rates, which
// have no such counters.
void count_tx_by_mcs(MAC_TABLE_ENTRY *, TX_RATE_WORD, u32 sent, u32 failed);

// --- parameters of rate adaptation, and the elements of a station record that contain them ----------------------
void raWrapperEntrySet(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *, RA_ENTRY_INFO *);
void raWrapperEntryRestore(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const RA_ENTRY_INFO *);
void raWrapperConfigSet(VSMP_ADAPTER *, WDEV *, RA_COMMON_INFO *);

struct StaRecRa {
    static constexpr u16 TAG = 1;
    TLV_HEADER header;
    u8 valid, auto_rate, phy_mode, channel, bw, reserved9, wmm, sgi20;
    u8 sgi40, tx_stbc, rx_stbc, ldpc;
    u8 smps, qam256_on_2g, mpdu_density, reserved19, rate_num, rate_modes, cck, ofdm;
    le32 ht;
    le16 vht[4];
    u8 op_mode_notify[4];
    le32 client_flags;
    RA_PHY_CFG max_phy;
};
WIRE_SIZE(StaRecRa, 52);

struct StaRecRaCommCfg {
    static constexpr u16 TAG = 2;
    TLV_HEADER header;
    u8 op_mode, antenna_diversity, rdg, tx_stream, rx_stream, rate_alg, switches[6];
    u8 reserved16[2], more_switches[3], reserved21[3];
    le16 values[4];
    le32 phy_caps, interval, quick_interval;
};
WIRE_SIZE(StaRecRaCommCfg, 44);

struct StaRecRaUpdate {
    static constexpr u16 TAG = 3;
    TLV_HEADER header;
    u8 type, reserved5[3];
    u8 params[10]; // an operating mode or a fixed rate, depending on "type"
    u8 reserved18[5], smps;
};
WIRE_SIZE(StaRecRaUpdate, 24);

void StaRecAutoRateParamSet(const RA_ENTRY_INFO *, StaRecRa *);
void StaRecAutoRateCommCfgSet(const RA_COMMON_INFO *, StaRecRaCommCfg *);
void StaRecAutoRateUpdate(const RA_ENTRY_INFO *, const RA_PARAM *, StaRecRaUpdate *);

// True: frames at this rate use STBC. This needs `stbc`, a rate with one stream, and both overrides at 0.
bool raStbcSettingCheck(u8 stbc, u8 mode, u8 mcs, u8 vht_nss, u8 override1, u8 override2);

// --- rate adaptation by the driver, for chips whose firmware doesn't choose the rates -----------------------------
void APMlmeDynamicTxRateSwitching(VSMP_ADAPTER *);
void APQuickResponeForRateUpExec(void *, void *context, void *, void *timer);
void DynamicTxRateSwitchingAdaptQL(VSMP_ADAPTER *, u8 wcid);
void QuickResponeForRateAdaptQL(VSMP_ADAPTER *, u8 wcid);
void raSelectTxRateTable(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const u8 **table, u8 *size);
