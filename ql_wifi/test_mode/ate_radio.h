// Radio settings of a test: channel, power, antennas, MAC, carriers and tones. To count the free eFuse blocks or to
// access RF registers, call the firmware commands: QlCmdEfuseFreeBlockCount(), QlCmdRFRegAccessRead() and
// QlCmdRFRegAccessWrite().
#pragma once

#include "ql_wifi/mcu/cmd_rf_test.h"
#include "ql_wifi/records/ate.h"
#include "ql_wifi/records/rates.h"

struct VSMP_ADAPTER;

// True: a channel of this width has two segments of 80 MHz.
constexpr bool ate_has_two_segments(u8 bw) { return bw == BW_160 || bw == BW_8080; }

// --- channel and power -----------------------------------------------------------------------------------------
// Tunes the radio to the channel in ATE_BAND_INFO::Channel and BW. pri_sel: position of the control channel within this
// channel, in steps of 20 MHz, from 0 for the lowest. Returns STATUS_INVALID if there is no such control channel or no
// test runs.
Status QL_ATESetChannel(VSMP_ADAPTER *, u8 band, u32 pri_sel, u8 channel_band);

struct ATE_TXPOWER {
    u32 Ant;
    u32 Power;   // 0: the power doesn't change
    u32 Channel; // 0: the band's current channel
    u8 Band;
    u32 ChannelBand;
};
Status QL_ATESetTxPowerX(VSMP_ADAPTER *, const ATE_TXPOWER &);
// QL_ATESetTxPower0() to QL_ATESetTxPower3() set the power of antenna 0 to 3, and ignore ATE_TXPOWER::Ant.
Status QL_ATESetTxPower0(VSMP_ADAPTER *, ATE_TXPOWER);
Status QL_ATESetTxPower1(VSMP_ADAPTER *, ATE_TXPOWER);
Status QL_ATESetTxPower2(VSMP_ADAPTER *, ATE_TXPOWER);
Status QL_ATESetTxPower3(VSMP_ADAPTER *, ATE_TXPOWER);
Status QL_ATESetPowerDropLevel(VSMP_ADAPTER *, u32 level, u8 band);
struct ATE_EFUSE_POWER {
    u32 EfuseAddr, Power;
};
Status QL_ATEGetTxPower(VSMP_ADAPTER *, u32 channel, u8 band, u32 channel_band, ATE_EFUSE_POWER *);
Status QL_ATESetTxFreqOffset(VSMP_ADAPTER *, u32 offset);
Status QL_ATEGetTxFreqOffset(VSMP_ADAPTER *, u32 *offset);
Status QL_ATESetTSSI(VSMP_ADAPTER *, u8 band, u8 on);
Status QL_ATESetDPD(VSMP_ADAPTER *, u8 band, u8 on);
Status QL_ATESetCfgOnOff(VSMP_ADAPTER *, u32 type, u32 on, u8 band); // type: ATE_CFG_ONOFF_*
Status QL_ATEGetCfgOnOff(VSMP_ADAPTER *, u32 type, u8 band, u32 *on);
Status QL_ATELowPower(VSMP_ADAPTER *, u32 enter);

// --- antennas --------------------------------------------------------------------------------------------------
Status QL_ATESetRxAntenna(VSMP_ADAPTER *, u32 selection, u8 band);
// Enables the CCK and OFDM paths of all antennas of the band.
Status QlATEInitCCK_OFDM_Path(VSMP_ADAPTER *, u8 band);
// Disables the CCK and OFDM paths of the band's antennas that are not in the mask "selection". Disables nothing if the
// mask has no antenna of the band, or if "selection" is negative, which selects a spatial extension.
Status QlATESetCCK_OFDM_Path(VSMP_ADAPTER *, s32 selection, u8 band);
Status QL_ATESetAntennaPort(VSMP_ADAPTER *, u8 rf_mode_mask, u8 rf_port_mask, u8 ant_port_mask);

// --- MAC settings ----------------------------------------------------------------------------------------------
// Values of "selector" in QlATESetMacTxRx(). ATE_MAC_RXV: reception, with a report of the RX vector for each frame.
enum : u32 { ATE_MAC_TX = 1, ATE_MAC_RX = 2, ATE_MAC_TXRX = 4, ATE_MAC_RXV = 6 };
Status QlATESetMacTxRx(VSMP_ADAPTER *, u32 selector, u32 enable, u8 band);
Status QlATESetRxPath(VSMP_ADAPTER *, u32 path_mask, u8 band);
Status QlATESetTxStream(VSMP_ADAPTER *, u32 streams, u8 band);
struct ATE_RX_FILTER {
    u32 FrameMask;
    u8 Promiscuous, Report, Band; // Report: 1 if the filter is for a test, 0 if it is for the access point
};
Status QlATESetRxFilter(VSMP_ADAPTER *, const ATE_RX_FILTER &);
Status QL_ATESetRXFilterPktLen(VSMP_ADAPTER *, u8 on, u8 band, u32 length);
Status QL_ATESetSlotTime(VSMP_ADAPTER *, u32 slot, u32 sifs, u8 band);
Status QL_ATESetAIFS(VSMP_ADAPTER *, u32 value);
Status QL_ATESetAutoResp(VSMP_ADAPTER *, u8 band, const u8 *addr, u8 on);
// Adds a MAC address of the card to the firmware. The end of the test removes it.
Status QL_ATEDevInfoUpdate(VSMP_ADAPTER *, u8 band, u8 omac_idx, const u8 *addr);
// Adds a BSS to the firmware. The end of the test removes it.
Status QL_ATEBssInfoUpdate(VSMP_ADAPTER *, u8 omac_idx, u8 bss_idx, const u8 *bssid);
// Starts or stops a radar detector, and reception on all bands. The stop doesn't end reception on a band that receives
// test frames.
Status QL_OnOffRDD(VSMP_ADAPTER *, u32 detector, u32 selection, u32 start);
Status QL_ATEFWPacketCMDClockSwitchDisable(VSMP_ADAPTER *, u8 disable);
Status QL_ATEGetFWInfo(VSMP_ADAPTER *, u8 info[36]); // copies the last 36 bytes of the N9 firmware image

// --- carriers and tones ----------------------------------------------------------------------------------------
// QL_ATEStartContinousTx() starts a carrier. ATE_MODE_BIT_TXCONT is set until the carrier has been stopped.
Status QL_ATEStartContinousTx(VSMP_ADAPTER *, u32 tx_mode, u8 band);
Status QL_ATEStopContinousTx(VSMP_ADAPTER *, u32 tx_mode, u8 band);
// Starts or stops a tone, and stores in ATE_BAND_INFO::ToneRuns whether the band sends a tone.
Status QL_ATEDBDCTxTone(VSMP_ADAPTER *, const TX_TONE_CFG &);
Status QL_ATESetDBDCTxTonePower(VSMP_ADAPTER *, s32 pwr1, s32 pwr2, u8 ant, u8 band);
// QL_ATEStartTxTone(), QL_ATESetTxTonePower() and QL_ATEStopTxTone() only log their call. Use QL_ATEDBDCTxTone() to
// send a tone.
void QL_ATEStartTxTone(VSMP_ADAPTER *, u32 type);
void QL_ATESetTxTonePower(VSMP_ADAPTER *, s32 pwr1, s32 pwr2);
void QL_ATEStopTxTone(VSMP_ADAPTER *);
inline void QL_ATEFFT(VSMP_ADAPTER *, u32) {}
inline bool QL_SetATESoundingProc(VSMP_ADAPTER *, u8) { return false; } // test mode has no sounding

// --- received power --------------------------------------------------------------------------------------------
// Returns "rssi" plus the correction that the EEPROM image contains for this path. channel_band: 0 for 2.4 GHz, 1 for 5
// GHz.
s32 QlATERSSIOffset(VSMP_ADAPTER *, s32 rssi, u32 path, u32 channel_band);
