// Beamforming on the QL5290: which interfaces and stations can do it, and the record by which the firmware sounds a
// station.
#pragma once

#include "ql_wifi/mcu/cmd_elements.h"
#include "ql_wifi/records/chip.h"

void ql_WrapTxBFInit(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const ASSOC_REQ_INFO *, u8 explicit_capable);
int ql_WrapClientSupportsETxBF(VSMP_ADAPTER *, const u8 *ht_txbf_cap);
int ql_WrapClientSupportsVhtETxBF(VSMP_ADAPTER *, const u8 *vht_cap_info);
int ql_AsicBfStaRecUpdate(VSMP_ADAPTER *, WDEV *, u8 bss_idx, u8 wcid);
int ql_AsicBfStaRecRelease(VSMP_ADAPTER *, u8 bss_idx, u8 wcid);
void stop_beamforming_on_band(VSMP_ADAPTER *, u8 band); // the other radio takes the engine
void ql_AsicClientBfCap(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);

// Fill what the interface announces of beamforming. The condition is CommonCfg.ETxBfEnCond, or another for a frame.
void ql_WrapSetETxBFCap(VSMP_ADAPTER *, const WDEV *, u32 condition, le32 *ht_txbf_cap);
void ql_WrapSetVHTETxBFCap(VSMP_ADAPTER *, const WDEV *, u32 condition, le32 *vht_cap_info);

// Starts or ends the periodic sounding of stations.
int ql_Trigger_Sounding_Packet(VSMP_ADAPTER *, u8 enable, u32 period, u8 type, u8 mu_num, const u8 *wlan_idx);

struct CMD_STAREC_BF_T { // a TXBF_STAREC in a station's record
    static constexpr u16 TAG = 4;
    TLV_HEADER header;
    le16 u2PfmuId;
    u8 fgSU_MU, fgETxBfCap, ucSoundingPhy, ucNdpaRate, ucNdpRate, ucReptPollRate, ucTxMode;
    u8 ucNc, ucNr, ucCBW, ucTotMemRequire, ucMemRequire20M;
    u8 ucMemRow0, ucMemCol0, ucMemRow1, ucMemCol1, ucMemRow2, ucMemCol2, ucMemRow3, ucMemCol3;
    le16 u2SmartAnt;
    u8 ucSEIdx, reserved29;
    u8 uciBfTimeOut, uciBfDBW, uciBfNcol, uciBfNrow, reserved34[2];
};
WIRE_SIZE(CMD_STAREC_BF_T, 36);
int StaRecBfUpdate(const MAC_TABLE_ENTRY *, CMD_STAREC_BF_T *); // not 0: nothing to tell

// For "ETxBfEnCond" and "ITxBfEn": the stations of an interface are beamformed, or none of them is any more.
int AsicTxBfEnCondProc(VSMP_ADAPTER *, const TXBF_CAP_CFG &);

void StaRecBfRead(VSMP_ADAPTER *, const u8 *record); // what the firmware reports of a station
bool is_mu_capable(VSMP_ADAPTER *, u8 wcid);         // it may be served together with others
