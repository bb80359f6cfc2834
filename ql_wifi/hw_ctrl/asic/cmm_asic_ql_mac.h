// MAC settings of the QL5290 that the access point changes at run time: EDCA, slot time, channel width, RTS and timing
// measurement.
#pragma once

#include "ql_wifi/records/adapter.h"

// --- through the firmware ----------------------------------------------------------------------------------------
Status QlAsicSetEdcaParm(VSMP_ADAPTER *, const EDCA_SET *); // null or an invalid set changes nothing
enum : u32 { WMM_PARAM_TXOP = 0, WMM_PARAM_AIFSN = 1, WMM_PARAM_CWMIN = 2, WMM_PARAM_CWMAX = 3 };
Status QlAsicSetWmmParam(VSMP_ADAPTER *, u8 wmm_set, u32 hw_ac, u32 type, u32 value); // hw_ac: 0 BK, 1 BE, 2 VI, 3 VO
u32 QlAsicGetWmmParam(VSMP_ADAPTER *, u32 hw_queue, u32 type); // returns the TXOP limit; "type" is ignored
Status QlAsicSetSlotTime(VSMP_ADAPTER *, u8 slot, u8 sifs, u8 band);
Status QlAsicRxHeaderTransCtl(VSMP_ADAPTER *, u8 enable, u8 bssid, u8 sta, u8 rm_vlan, u8 swap);
// While "enable" is 1, the chip doesn't translate the 802.11 headers of received frames with this EtherType.
Status QlAsicRxHeaderTaranBLCtl(VSMP_ADAPTER *, u32 index, u8 enable, u32 ether_type);

// --- registers -----------------------------------------------------------------------------------------------------
void QlAsicAutoFallbackInit(VSMP_ADAPTER *);
// sets the MAC's channel width; the firmware sets the PHY's width with the channel
void QlAsicSetBW(VSMP_ADAPTER *, int bw, u8 band);
void ql_mac_set_bw(VSMP_ADAPTER *, int bw, u8 band); // like QlAsicSetBW(), without its log line
Status QlAsicRTSOnOff(VSMP_ADAPTER *, u8 band, u32 pkt_thld, u32 len_thld, u8 enable);
void QlAsicSetRtsSignalTA(VSMP_ADAPTER *, u8 band, u8 enable);
Status QlAsicAMPDUEfficiencyAdjust(VSMP_ADAPTER *, u32 wmm_set, u8 value);
void QlSetTmrCal(VSMP_ADAPTER *, u8 on);
void QlSetTmrCR(VSMP_ADAPTER *, u8 role); // role in timing measurement: 0 off, 1 initiator, 2 responder
const char *get_bw_str(u32 bw);           // BW_*

// --- operations without effect on this chip ----------------------------------------------------------------------
void QlAsicSetRetryLimit(VSMP_ADAPTER *, u32 type, u32 limit);
u32 QlAsicGetRetryLimit(VSMP_ADAPTER *, u32 type);
void QlAsicSetAutoFallBack(VSMP_ADAPTER *, int enable);
void QlAsicSetPiggyBack(VSMP_ADAPTER *, int enable);
void QlAsicSetChBusyStat(VSMP_ADAPTER *, int enable);
void QlAsicSetMacMaxLen(VSMP_ADAPTER *);
