// Commands to the firmware: MAC settings and what it knows of the MAC. Each returns 0, or the status of what went
// wrong; most wait for the answer. A question that is not answered leaves its result as it was.
#pragma once

#include "ql_wifi/records/hdev.h"

#include <span>

// --- EDCA and timing --------------------------------------------------------------------------------------------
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

[[nodiscard]] int QlCmdEdcaParameterSet(VSMP_ADAPTER *, CMD_EDCA);
[[nodiscard]] int QlCmdGetEdca(VSMP_ADAPTER *, CMD_EDCA *); // fills the entries of the queues that are asked for
[[nodiscard]] int QlCmdSlotTimeSet(VSMP_ADAPTER *, u8 slot, u8 sifs, u8 rifs, u16 eifs, u8 band);

// --- protection -------------------------------------------------------------------------------------------------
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

[[nodiscard]] int QlCmdUpdateProtect(VSMP_ADAPTER *, const CMD_RTS_THRESHOLD *);
[[nodiscard]] int QlCmdUpdateProtect(VSMP_ADAPTER *, const CMD_PROTECT_MODES *);
[[nodiscard]] int QlCmdSetRdg(VSMP_ADAPTER *, std::span<const u8, 12> record); // reverse direction grants

// --- bands and the MAC's switches -------------------------------------------------------------------------------
[[nodiscard]] int QlCmdSetDbdcCtrl(VSMP_ADAPTER *, const DBDC_BAND_CTRL *);
[[nodiscard]] int QlCmdGetDbdcCtrl(VSMP_ADAPTER *, DBDC_BAND_CTRL *); // answers the band of each entry
[[nodiscard]] int QlCmdSetMacTxRx(VSMP_ADAPTER *, u8 band, u8 enable);
[[nodiscard]] int QlCmdSetDfsTxStart(VSMP_ADAPTER *, u8 band); // the channel was silent long enough
[[nodiscard]] int QlCmdSetSnifferMode(VSMP_ADAPTER *, std::span<const u8, 8> record); // the mode is its first byte
[[nodiscard]] int CmdRxHdrTransUpdate(VSMP_ADAPTER *, u8 enable, u8 bssid, u8 sta, u8 rm_vlan, u8 swap);
[[nodiscard]] int CmdRxHdrTransBLUpdate(VSMP_ADAPTER *, u32 index, u8 enable, u32 ether_type);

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
[[nodiscard]] int QlCmdMuarConfigSet(VSMP_ADAPTER *, const CMD_MUAR *);

// A key by itself; those of stations go with their entry of the station table.
struct SEC_KEY_CMD {
    u8 Add, WlanIdx;
    u8 PeerAddr[ADDR_LEN];
    u8 Value11, Value12, Value14; // as the firmware has them
    std::span<const u8> Key;      // 32 bytes at most
};
[[nodiscard]] int QlCmdSecKeyReq(VSMP_ADAPTER *, const SEC_KEY_CMD &);

// --- questions --------------------------------------------------------------------------------------------------
[[nodiscard]] int QlCmdGetTsfTime(VSMP_ADAPTER *, u8 hw_bssid, u32 tsf[2]); // low, high
[[nodiscard]] int QlCmdGetChBusyCnt(VSMP_ADAPTER *, u8 band, u32 *busy_time);
[[nodiscard]] int QlCmdGetWifiInterruptCnt(VSMP_ADAPTER *, u8 band, u8 count, u32 selector, u32 *counters);

struct TX_STATISTIC { // of one station; only the fields that were asked for are filled
    le32 fields;      // TX_STATISTIC_*
    le32 total, failed;
    u8 reserved12[8];
    u8 last_rate[8];
    le32 cur_bw_total, other_bw_total;
};
WIRE_SIZE(TX_STATISTIC, 36);
enum : u32 { TX_STATISTIC_COUNTS = 0x1, TX_STATISTIC_RESERVED = 0x2, TX_STATISTIC_RATE = 0x4 }; // fields
[[nodiscard]] int QlCmdGetTxStatistic(VSMP_ADAPTER *, u32 fields, u8 wcid, TX_STATISTIC *);
