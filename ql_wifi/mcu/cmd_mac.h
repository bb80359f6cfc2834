// Commands to the firmware: settings and counters of the MAC. Most commands wait for the answer. If a query gets no
// answer, the caller's buffer stays unchanged.
#pragma once

#include "ql_wifi/records/hdev.h"

#include <span>

// --- EDCA and timing --------------------------------------------------------------------------------------------
// Bits of EdcaEntry::valid.
enum : u8 { EDCA_AIFSN = 0x1, EDCA_CWMIN = 0x2, EDCA_CWMAX = 0x4, EDCA_TXOP = 0x8, EDCA_ALL = 0xF };

struct EdcaEntry {
    u8 queue, valid; // valid: EDCA_* bits of the values that the firmware changes
    u8 aifsn, cwmin;
    le16 cwmax, txop;
};
WIRE_SIZE(EdcaEntry, 8);

constexpr u32 EDCA_ENTRY_MAX = 24;
struct CMD_EDCA {
    u8 count, reserved1[3];
    EdcaEntry entry[EDCA_ENTRY_MAX]; // only the first `count` entries are sent
};
WIRE_SIZE(CMD_EDCA, 196);

Status QlCmdEdcaParameterSet(VSMP_ADAPTER *, CMD_EDCA);
// Reads the EDCA parameters of some queues. The caller sets `count`, and the queue of each entry.
Status QlCmdGetEdca(VSMP_ADAPTER *, CMD_EDCA *);
Status QlCmdSlotTimeSet(VSMP_ADAPTER *, u8 slot, u8 sifs, u8 rifs, u16 eifs, u8 band);

// --- protection -------------------------------------------------------------------------------------------------
enum : u8 { PROTECT_RTS_THRESHOLD = 1, PROTECT_MODES = 2 };

struct CMD_RTS_THRESHOLD {
    u8 kind, band, reserved2[2]; // kind: always PROTECT_RTS_THRESHOLD
    le32 len_thld, pkt_thld;
};
WIRE_SIZE(CMD_RTS_THRESHOLD, 12);

struct CMD_PROTECT_MODES {
    u8 kind, band, reserved2[2]; // kind: always PROTECT_MODES
    u8 long_nav, mm, gf, bw40, rifs, bw80, bw160, erp;
};
WIRE_SIZE(CMD_PROTECT_MODES, 12);

Status QlCmdUpdateProtect(VSMP_ADAPTER *, const CMD_RTS_THRESHOLD *);
Status QlCmdUpdateProtect(VSMP_ADAPTER *, const CMD_PROTECT_MODES *);
Status QlCmdSetRdg(VSMP_ADAPTER *, std::span<const u8, 12> record); // configures reverse direction grants

// --- bands, receiver settings and additional own addresses ------------------------------------------------------
Status QlCmdSetDbdcCtrl(VSMP_ADAPTER *, const DBDC_BAND_CTRL *);
Status QlCmdGetDbdcCtrl(VSMP_ADAPTER *, DBDC_BAND_CTRL *); // reads the band of each chip unit that the record lists
Status QlCmdSetMacTxRx(VSMP_ADAPTER *, u8 band, u8 enable);
// Allows a band to transmit again after a CAC.
Status QlCmdSetDfsTxStart(VSMP_ADAPTER *, u8 band);
// Sends a record whose first byte is the sniffer mode. No code calls this function.
Status QlCmdSetSnifferMode(VSMP_ADAPTER *, std::span<const u8, 8> record);
Status CmdRxHdrTransUpdate(VSMP_ADAPTER *, u8 enable, u8 bssid, u8 sta, u8 rm_vlan, u8 swap);
Status CmdRxHdrTransBLUpdate(VSMP_ADAPTER *, u32 index, u8 enable, u32 ether_type);

struct MuarEntry {
    u8 index, reserved1;
    u8 addr[ADDR_LEN];
};
// Command that changes entries of the MUAR, the chip's table of additional own MAC addresses.
struct CMD_MUAR {
    u8 mode, force_clear, reserved2[8];
    u8 count, access_mode;
    MuarEntry entry[2]; // only the first `count` entries are sent
};
WIRE_SIZE(CMD_MUAR, 28);
Status QlCmdMuarConfigSet(VSMP_ADAPTER *, const CMD_MUAR *);

// A key for QlCmdSecKeyReq(). The driver does not use this command: it sends keys as elements of the station table
// (WtblSecurityKey).
struct SEC_KEY_CMD {
    u8 Add, WlanIdx;
    u8 PeerAddr[ADDR_LEN];
    u8 Value11, Value12, Value14; // bytes 11, 12 and 14 of the command
    std::span<const u8> Key;      // only the first 32 bytes are sent
};
Status QlCmdSecKeyReq(VSMP_ADAPTER *, const SEC_KEY_CMD &);

// --- queries ----------------------------------------------------------------------------------------------------
// Reads the TSF timer: tsf[0] becomes the low word, tsf[1] the high word.
Status QlCmdGetTsfTime(VSMP_ADAPTER *, u8 hw_bssid, u32 tsf[2]);
Status QlCmdGetChBusyCnt(VSMP_ADAPTER *, u8 band, u32 *busy_time);
Status QlCmdGetWifiInterruptCnt(VSMP_ADAPTER *, u8 band, u8 count, u32 selector, u32 *counters);

// Transmit statistics of a station. An answer contains only the values that `fields` selects.
struct TX_STATISTIC {
    le32 fields; // TX_STATISTIC_*
    le32 total, failed;
    u8 reserved12[8];
    u8 last_rate[8];
    le32 cur_bw_total, other_bw_total;
};
WIRE_SIZE(TX_STATISTIC, 36);
// Bits of TX_STATISTIC::fields.
enum : u32 { TX_STATISTIC_COUNTS = 0x1, TX_STATISTIC_RESERVED = 0x2, TX_STATISTIC_RATE = 0x4 };
Status QlCmdGetTxStatistic(VSMP_ADAPTER *, u32 fields, u8 wcid, TX_STATISTIC *);
