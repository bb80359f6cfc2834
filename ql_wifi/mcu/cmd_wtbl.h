// Commands to the firmware: the chip's station table (WTBL). Each command contains a list of elements for one entry of
// the table. wlan_idx is the index of this entry.
#pragma once

#include "ql_wifi/mcu/cmd_elements.h"

enum : u8 { // operations of CmdExtWtblUpdate()
    WTBL_RESET_AND_SET = 1,
    WTBL_SET = 2,
    WTBL_QUERY = 3,     // the firmware fills in the elements
    WTBL_RESET_ALL = 4, // deletes all entries; the command contains no elements
};

constexpr Status WTBL_LIST_MALFORMED = Status(2);
// Sends a list of elements, and waits for the answer. Returns
// - the firmware's status if the firmware refused a change of a key, or any change while `relies` is true. The refusal
//   of another change is only logged, and the result is STATUS_OK.
// - WTBL_LIST_MALFORMED if an element is invalid, or the list is too long
// - STATUS_NO_RESOURCE if there was no memory for the message
// - STATUS_FAIL if the operation does not allow this list, the command was not sent, no usable answer came, or the
//   firmware refused a query
Status CmdExtWtblUpdate(VSMP_ADAPTER *, u8 wlan_idx, u8 operation, void *elements, u16 length, bool relies = false);

template <u16 SIZE>
struct WtblList : TlvList<SIZE> {
    Status send(VSMP_ADAPTER *pAd, u8 wlan_idx, u8 operation, bool relies = false)
    {
        return CmdExtWtblUpdate(pAd, wlan_idx, operation, this->bytes, u16(this->used), relies);
    }
};

template <class Element>
Status set_wtbl_element(VSMP_ADAPTER *pAd, u8 wlan_idx, const Element &element)
{
    WtblList<sizeof(Element)> list;
    list.add(element);
    return list.send(pAd, wlan_idx, WTBL_SET);
}

struct WtblGeneric {
    static constexpr u16 TAG = 0;
    TLV_HEADER header;
    u8 peer_addr[ADDR_LEN];
    u8 muar_idx, skip_tx, cf_ack, qos, reserved14, adm;
    le16 partial_aid;
    u8 reserved18, aad_om;
};
WIRE_SIZE(WtblGeneric, 20);

struct WtblRx {
    static constexpr u16 TAG = 1;
    TLV_HEADER header;
    u8 rcid, rca1, rca2, rv;
    u8 reserved8[4];
};
WIRE_SIZE(WtblRx, 12);

struct WtblHt {
    static constexpr u16 TAG = 2;
    TLV_HEADER header;
    u8 ht, ldpc, af, mm;
};
WIRE_SIZE(WtblHt, 8);

struct WtblVht {
    static constexpr u16 TAG = 3;
    TLV_HEADER header;
    u8 ldpc_vht, dyn_bw, vht, txop_ps_cap;
};
WIRE_SIZE(WtblVht, 8);

struct WtblPeerPs {
    static constexpr u16 TAG = 4;
    TLV_HEADER header;
    u8 du_i_psm, i_psm, reserved6[2];
};
WIRE_SIZE(WtblPeerPs, 8);

struct WtblTxPs {
    static constexpr u16 TAG = 5;
    TLV_HEADER header;
    u8 tx_ps, reserved5[3];
};
WIRE_SIZE(WtblTxPs, 8);

struct WtblHdrTrans {
    static constexpr u16 TAG = 6;
    TLV_HEADER header;
    u8 to_ds, from_ds, dis_rx_hdr_trans, reserved7;
};
WIRE_SIZE(WtblHdrTrans, 8);

enum : u8 { // WtblSecurityKey::algorithm
    WTBL_CIPHER_NONE = 0,
    WTBL_CIPHER_WEP40 = 1,
    WTBL_CIPHER_TKIP = 2,
    WTBL_CIPHER_CCMP128 = 4,
    WTBL_CIPHER_WEP104 = 5,
    WTBL_CIPHER_BIP = 6,
    WTBL_CIPHER_WEP128 = 7,
    WTBL_CIPHER_CCMP256 = 10,
    WTBL_CIPHER_GCMP128 = 11,
    WTBL_CIPHER_GCMP256 = 12,
};
struct WtblSecurityKey {
    static constexpr u16 TAG = 7;
    TLV_HEADER header;
    u8 remove, rkv, ikv, algorithm, key_id, key_len, reserved10[2];
    u8 key[32];
};
WIRE_SIZE(WtblSecurityKey, 44);

struct WtblBa {
    static constexpr u16 TAG = 8;
    TLV_HEADER header;
    u8 tid, session_type, reserved6[2]; // session_type: BA_SESSION_*
    // The next fields are only for the originator of a block-ack session.
    le16 sn;
    u8 enable, size, reserved12[2];
    // The next fields are only for the recipient of a block-ack session.
    u8 peer_addr[ADDR_LEN];
    u8 reset_tid, reset_sel, start_reset, band;
    u8 reserved24[4];
};
WIRE_SIZE(WtblBa, 28);

struct WtblRdg {
    static constexpr u16 TAG = 9;
    TLV_HEADER header;
    u8 rdg_ba, r, reserved6[2];
};
WIRE_SIZE(WtblRdg, 8);

struct WtblProtection {
    static constexpr u16 TAG = 10;
    TLV_HEADER header;
    u8 rts, reserved5[3];
};
WIRE_SIZE(WtblProtection, 8);

struct WtblClear {
    static constexpr u16 TAG = 11;
    TLV_HEADER header;
    u8 clear, reserved5[3];
};
WIRE_SIZE(WtblClear, 8);

struct WtblBf {
    static constexpr u16 TAG = 12;
    TLV_HEADER header;
    u8 ti_bf, te_bf, ti_bf_vht, te_bf_vht, gid, pfmu_idx, reserved10[2];
};
WIRE_SIZE(WtblBf, 12);

struct WtblSmps {
    static constexpr u16 TAG = 13;
    TLV_HEADER header;
    u8 smps, reserved5[3];
};
WIRE_SIZE(WtblSmps, 8);

struct WtblRawDataRw {
    static constexpr u16 TAG = 14;
    TLV_HEADER header;
    u8 segment, dw, reserved6[2];
    le32 keep_mask, value;
};
WIRE_SIZE(WtblRawDataRw, 16);

struct WtblDump {
    static constexpr u16 TAG = 15;
    TLV_HEADER header;
    u8 words[256];
};
WIRE_SIZE(WtblDump, 260);

struct WtblSpe {
    static constexpr u16 TAG = 16;
    TLV_HEADER header;
    u8 spe_idx, reserved5[3];
};
WIRE_SIZE(WtblSpe, 8);

// --- single words of an entry: bits in keep_mask stay, and bits in value are set ------------------------------------
struct WTBL_DW {
    u8 dw;
    u32 keep_mask, value;
};
Status WtblDwSet(VSMP_ADAPTER *, u8 wlan_idx, u8 segment, u8 dw, u32 keep_mask, u32 value);
u32 WtblDwQuery(VSMP_ADAPTER *, u8 wlan_idx, u8 segment, u8 dw); // returns 0 if the query fails
// Clears the entry, and then writes each word by a separate command. Returns the first failure.
Status WtblResetAndDWsSet(VSMP_ADAPTER *, u8 wlan_idx, u8 segment, std::span<const WTBL_DW>);
