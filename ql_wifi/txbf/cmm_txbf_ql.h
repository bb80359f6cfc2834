// Beamforming on the QL5290: determines which interfaces and stations support it, and fills the record that the
// firmware needs to sound a station.
#pragma once

#include "ql_wifi/mcu/cmd_elements.h"
#include "ql_wifi/records/chip.h"

void ql_WrapTxBFInit(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const ASSOC_REQ_INFO *, u8 explicit_capable);
bool ql_WrapClientSupportsETxBF(VSMP_ADAPTER *, const u8 *ht_txbf_cap);
bool ql_WrapClientSupportsVhtETxBF(VSMP_ADAPTER *, const u8 *vht_cap_info);
bool ql_AsicBfStaRecUpdate(VSMP_ADAPTER *, WDEV *, u8 bss_idx, u8 wcid);
bool ql_AsicBfStaRecRelease(VSMP_ADAPTER *, u8 bss_idx, u8 wcid);
void ql_AsicClientBfCap(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);

// ql_WrapSetETxBFCap and ql_WrapSetVHTETxBFCap fill in the beamforming capabilities that the interface announces.
// condition: a value of TXBF_CAP_CFG::ETxBfEnCond, which selects beamformer, beamformee, both or neither.
void ql_WrapSetETxBFCap(VSMP_ADAPTER *, const WDEV *, u32 condition, le32 *ht_txbf_cap);
void ql_WrapSetVHTETxBFCap(VSMP_ADAPTER *, const WDEV *, u32 condition, le32 *vht_cap_info);

// Starts or ends the periodic sounding of stations.
Status ql_Trigger_Sounding_Packet(VSMP_ADAPTER *, u8 enable, u32 period, u8 type, u8 mu_num, const u8 *wlan_idx);

struct CMD_STAREC_BF_T { // the station's TXBF_STAREC, as an element of the command that updates a station record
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
void StaRecBfUpdate(const MAC_TABLE_ENTRY *, CMD_STAREC_BF_T *);

// Switches beamforming on or off for all stations of one interface. "On" (ETxBfEn or ITxBfEn is set) always means
// explicit beamforming and MU-MIMO, and does nothing if the interface does not support beamforming. Returns false if a
// command could not be sent.
bool AsicTxBfEnCondProc(VSMP_ADAPTER *, const TXBF_CAP_CFG &);

void StaRecBfRead(VSMP_ADAPTER *, const u8 *record); // stores and prints the record that the firmware reports
// True: the station's beamforming record allows MU-MIMO, because both the station and our interface support it
bool is_mu_capable(VSMP_ADAPTER *, u8 wcid);
