// Records and handlers of the requests in hw_ctrl_req.h. The thread that programs the chip calls the handlers.
#pragma once

#include "ql_wifi/embedded/common/hw_requests/request_thread.h"
#include "ql_wifi/records/adapter.h"

// Both functions queue a request of type HWCMD_TYPE_ASIC. Unlike post_hw_ctrl_request(), they log no failure, because
// some of these requests are repeated ten times a second.
inline void post_asic_request(VSMP_ADAPTER *pAd, u32 id)
{
    ignore_failure(HwCtrlEnqueueCmd(pAd, {HWCMD_TYPE_ASIC, id}));
}
template <class Record>
void post_asic_request(VSMP_ADAPTER *pAd, u32 id, const Record &record)
{
    ignore_failure(
        HwCtrlEnqueueCmd(pAd, {.CmdType = HWCMD_TYPE_ASIC, .CmdId = id, .pData = &record, .DataLen = sizeof record}));
}

// --- station_req.cpp -------------------------------------------------------------------------------------------------
struct STA_ENTRY_REQ {
    u32 Wcid;
    u8 Addr[ADDR_LEN];
    u8 IsGroup, IsReset;
};
struct AAD_OM_REQ {
    u32 Wcid;
    u8 On;
};
struct IVEIV_REQ {
    u32 Wcid, Iv, Eiv;
};
struct WCID_ATTR_REQ {
    u8 BssIndex, KeyIdx, Cipher, Wcid, KeyType;
};
struct TR_INSERT_REQ {
    u8 Wcid;
    MAC_TABLE_ENTRY *pEntry;
};
struct BA_REC_REQ {
    u8 Wcid, Tid, WinSize, IsAdd;
    u32 SessionType;
    u16 Sn;
};
struct TX_STATISTIC_REQ {
    u32 Fields;
    u8 Wcid;
};
void add_sta_entry(VSMP_ADAPTER *, const STA_ENTRY_REQ &);
void delete_wcid_from_chip(VSMP_ADAPTER *, const u32 &);
Status set_aad_om(VSMP_ADAPTER *, const AAD_OM_REQ &);
void install_or_remove_key(VSMP_ADAPTER *, const SEC_KEY_REQUEST &);
void update_iveiv(VSMP_ADAPTER *, const IVEIV_REQ &);
void update_wcid_attr(VSMP_ADAPTER *, const WCID_ATTR_REQ &);
void insert_tr_entry(VSMP_ADAPTER *, const TR_INSERT_REQ &);
void HwCtrlSetBaRec(VSMP_ADAPTER *, const BA_REC_REQ &);
void HwCtrlGetTxStatistic(VSMP_ADAPTER *, const TX_STATISTIC_REQ &);

// --- bss_req.cpp -----------------------------------------------------------------------------------------------------
struct SLOT_TIME_REQ {
    u8 UseShort, Channel;
    WDEV *pWdev;
};
struct RTS_THLD_REQ {
    WDEV *pWdev;
    u32 PktThld, LenThld;
};
struct PBC_REQ {
    WDEV *pWdev;
    MAC_TABLE_ENTRY *pEntry;
    u8 Type;
};
Status HwCtrlUpdateBssInfo(VSMP_ADAPTER *, const BSS_INFO_ARGUMENT &);
void set_slot_time(VSMP_ADAPTER *, const SLOT_TIME_REQ &);
Status set_rts_thld(VSMP_ADAPTER *, const RTS_THLD_REQ &);
void control_packet_budget(VSMP_ADAPTER *, const PBC_REQ &);
struct BEACON_UPDATE_REQ {
    WDEV *pWdev;
    u8 Reason;
};
struct BCN_OFFLOAD_REQ {
    u8 WdevIdx;
    u32 Len;
    u8 Enable, IsTim;
    u32 TimPos, CsaPos;
};
void HwCtrlHandleUpdateBeacon(VSMP_ADAPTER *, const BEACON_UPDATE_REQ &);
void HwCtrlSetBcnOffload(VSMP_ADAPTER *, const BCN_OFFLOAD_REQ &);

// --- tx_burst_req.cpp ------------------------------------------------------------------------------------------------
struct TX_BURST_REQ {
    WDEV *pWdev;
    u8 Priority, Ac;
    u16 Txop;
    u8 Enable;
};
void HwCtrlSetTxBurst(VSMP_ADAPTER *, const TX_BURST_REQ &);

// --- radio_req.cpp ---------------------------------------------------------------------------------------------------
struct BAND_SWITCH_REQ {
    u8 Band, On;
};
Status set_radio_enabled(VSMP_ADAPTER *, const BAND_SWITCH_REQ &);
void set_green_ap_enabled(VSMP_ADAPTER *, const BAND_SWITCH_REQ &);
void HwCtrlThermalProtRadioOff(VSMP_ADAPTER *, HWCTRL_REQ *);
void respond_with_temperature(VSMP_ADAPTER *, HWCTRL_REQ *);
void HwCtrlUpdateRawCounters(VSMP_ADAPTER *, HWCTRL_REQ *);
void update_raw_counters(VSMP_ADAPTER *, HWCTRL_REQ *);
void update_rssi(VSMP_ADAPTER *, HWCTRL_REQ *);
struct STA_DWRR_REQ {
    u8 Wcid, Group;
};
struct DWRR_QUANTUM_REQ {
    u8 Restore, Quantum;
};
void HwCtrlSetStaDWRR(VSMP_ADAPTER *, const STA_DWRR_REQ &);
void HwCtrlSetStaDWRRQuantum(VSMP_ADAPTER *, const DWRR_QUANTUM_REQ &);

// --- link_req.cpp ----------------------------------------------------------------------------------------------------
struct ADD_REPT_REQ {
    WDEV *pWdev;
    u8 Addr[ADDR_LEN];
};
struct REMOVE_REPT_REQ {
    u8 Link, CliIdx;
};
void update_client_bf_cap(VSMP_ADAPTER *, HWCTRL_REQ *);
void convert_cloned_sta_to_normal(VSMP_ADAPTER *, const MAC_TABLE_ENTRY &);
void set_tx_beamforming_enabled(VSMP_ADAPTER *, const u8 &);
void uncount_pending_repeater_client(VSMP_ADAPTER *, const void *);
void add_rept_entry(VSMP_ADAPTER *, const ADD_REPT_REQ &);
void remove_rept_entry(VSMP_ADAPTER *, const REMOVE_REPT_REQ &);
