// Commands to the firmware: MAC settings. Each returns 0, or the status of what went wrong; most wait for the answer.
#pragma once

#include "ql_wifi/records/hdev.h"

// --- EDCA and timing -------------------------------------------------------------------------------------------
enum : u8 { EDCA_AIFSN = 0x1, EDCA_CWMIN = 0x2, EDCA_CWMAX = 0x4, EDCA_TXOP = 0x8, EDCA_ALL = 0xF }; // valid

struct EdcaEntry {
    u8 queue, valid; // only the valid fields change
    u8 aifsn, cwmin;
    le16 cwmax, txop;
};
WIRE_SIZE(EdcaEntry, 8);

constexpr u32 EDCA_ENTRY_MAX = 24;
struct CMD_EDCA {
    u8 count, reserved1[3];
    EdcaEntry entry[EDCA_ENTRY_MAX]; // those in use are sent
};
WIRE_SIZE(CMD_EDCA, 196);

int QlCmdEdcaParameterSet(VSMP_ADAPTER *, CMD_EDCA);
int QlCmdGetEdca(VSMP_ADAPTER *, CMD_EDCA *); // fills the entries of the queues that are asked for
int QlCmdSlotTimeSet(VSMP_ADAPTER *, u8 slot, u8 sifs, u8 rifs, u16 eifs, u8 band);

// --- protection ------------------------------------------------------------------------------------------------
enum : u8 { PROTECT_RTS_THRESHOLD = 1, PROTECT_MODES = 2 };

struct CMD_RTS_THRESHOLD {
    u8 kind, band, reserved2[2]; // PROTECT_RTS_THRESHOLD
    le32 len_thld, pkt_thld;
};
WIRE_SIZE(CMD_RTS_THRESHOLD, 12);

struct CMD_PROTECT_MODES {
    u8 kind, band, reserved2[2]; // PROTECT_MODES
    u8 long_nav, mm, gf, bw40, rifs, bw80, bw160, erp;
};
WIRE_SIZE(CMD_PROTECT_MODES, 12);

int QlCmdUpdateProtect(VSMP_ADAPTER *, const void *record); // 12 bytes: one of the two

// --- bands and the MAC's switches ------------------------------------------------------------------------------
int QlCmdSetDbdcCtrl(VSMP_ADAPTER *, DBDC_BAND_CTRL *);
int QlCmdGetDbdcCtrl(VSMP_ADAPTER *, DBDC_BAND_CTRL *); // answers the band of each entry
int QlCmdSetMacTxRx(VSMP_ADAPTER *, u8 band, u8 enable);
int QlCmdGetTsfTime(VSMP_ADAPTER *, u8 hw_bssid, u32 tsf[2]); // low, high
int CmdExtSetTmrCR(VSMP_ADAPTER *, u8 role, u8 band);
int CmdAutoBATrigger(VSMP_ADAPTER *, u8 enable, u32 timeout_ms);
int CmdRxHdrTransUpdate(VSMP_ADAPTER *, u8 enable, u8 bssid, u8 sta, u8 rm_vlan, u8 swap);
int CmdRxHdrTransBLUpdate(VSMP_ADAPTER *, u32 index, u8 enable, u32 ether_type);
int CmdMcastCloneEnable(VSMP_ADAPTER *, u8 enable, u8 omac_idx); // group frames as unicast copies
u8 CmdMcastEntryInsert(VSMP_ADAPTER *, const u8 *group, u8 bss, u8 type, const u8 *member, NetDevice *, u8 member_wcid);
u8 CmdMcastEntryDelete(VSMP_ADAPTER *, const u8 *group, u8 bss, const u8 *member, NetDevice *, u8 member_wcid);

struct MuarEntry {
    u8 index, reserved1;
    u8 addr[ADDR_LEN];
};
struct CMD_MUAR { // the table of further own addresses
    u8 mode, force_clear, reserved2[8];
    u8 count, access_mode;
    MuarEntry entry[2]; // those in use are sent
};
WIRE_SIZE(CMD_MUAR, 28);
int QlCmdMuarConfigSet(VSMP_ADAPTER *, const CMD_MUAR *);

// --- power -----------------------------------------------------------------------------------------------------
struct PM_STATE_CFG {
    u8 PmNumber, PmState;
    u8 Addr[ADDR_LEN];
    u8 ValueA, ValueB;
    u8 DbdcIdx;
};
int QlCmdExtPmStateCtrl(VSMP_ADAPTER *, PM_STATE_CFG);
int QlCmdExtGreenAPOnOffCtrl(VSMP_ADAPTER *, u32 band_and_on); // band in bits 0 to 7, on in bit 8
int QlCmdWifiHifCtrl(VSMP_ADAPTER *, u8 band, u8 operation, void *reply);
int QlCmdThermalProtect(VSMP_ADAPTER *, u8 high_en, s8 high_th, u8 low_en, s8 low_th, u32 recheck_timer, u8 rf_off_en,
                        s8 rf_off_th, u8 type);
int QlCmdThermalProtectAdmitDuty(VSMP_ADAPTER *, u32 duty0, u32 duty1, u32 duty2, u32 duty3);
