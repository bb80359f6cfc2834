// Connections of client links and repeater clients. Each message of their state machines has a Priv, which names the
// link or the repeater client that the message is for.
#pragma once

#include "ql_wifi/records/adapter.h"

inline bool is_rept_priv(u32 Priv) { return Priv >= REPT_PRIV_BASE; }

// Returns the connection of link 0 or 1, or of repeater client Priv - REPT_PRIV_BASE. Null: no such link exists, or the
// client's slot is not in use.
CLIENT_CONN *find_connection_by_priv(VSMP_ADAPTER *, u32 Priv);

struct LinkOrClient {
    CLIENT_CONN *conn; // null: there is no such link, or the repeater client is not in use
    APCLI_ENTRY *link;
    REPT_CLI_ENTRY *client; // null: the connection is that of the link itself
    u32 Priv;               // index of the link, or REPT_PRIV_BASE + index of the repeater client

    explicit operator bool() const { return conn; }
    const u8 *own_addr() const { return client ? client->FakeMac : link->wdev.if_addr; }
    u8 cli_idx() const { return client ? client->CliIdx : u8(CLI_IDX_NONE); }
};
LinkOrClient find_link_or_client(VSMP_ADAPTER *, u32 Priv);

// Calls action(LinkOrClient) for each repeater client that uses the link.
template <class Action>
void for_each_repeater_client_of_link(VSMP_ADAPTER *pAd, const APCLI_ENTRY &link, Action action)
{
    for (u32 i = 0; i < MAX_REPT_CLI_NUM && pAd->ApCfg.RepeaterEnable && pAd->pRepeaterCliPool; i++)
        if (const REPT_CLI_ENTRY &client = pAd->pRepeaterCliPool[i]; client.CliInUse && client.wdev == &link.wdev)
            action(find_link_or_client(pAd, REPT_PRIV_BASE + i));
}

inline bool may_connect(const APCLI_ENTRY &link) { return link.Enable == 1 && !link.Holds; }

// Returns the station table entry of the root access point that the link is connected to. Null: the link is not
// connected.
MAC_TABLE_ENTRY *root_ap_of(VSMP_ADAPTER *, const APCLI_ENTRY &);
bool is_authorized(const VSMP_ADAPTER *, const CLIENT_CONN &); // True: the connection may exchange data

// Deletes the station entry of the connection's root access point.
void delete_root_ap_entry(VSMP_ADAPTER *, const CLIENT_CONN &);

// True: the band must stay on its channel. A link of the band is connected there, or has lost its root access point
// less than 10 min ago.
bool must_keep_link_channel(const VSMP_ADAPTER *, u8 band);

// Returns the number (LinkOrClient::Priv) of the link or repeater client that has this station table entry for its root
// access point. Call it only for entries for which is_root_ap() is true.
inline u32 priv_of_root_ap_entry(const MAC_TABLE_ENTRY *root)
{
    return root->ReptCliIdx == CLI_IDX_NONE ? u32(root->func_tb_idx) : REPT_PRIV_BASE + root->ReptCliIdx;
}

// The network that a link searches for: the configured network or, once WPS has selected a network, that network.
struct WANTED_NETWORK {
    const char *ssid;
    u8 ssid_len;
    const u8 *bssid; // null: any access point with this SSID
};
WANTED_NETWORK wanted_network(const APCLI_ENTRY &);
bool has_wanted_ssid(const BCN_IE_LIST &, const WANTED_NETWORK &); // returns false also if no SSID is wanted

// True: a network device of this system has the address. It may be a BSS of another card, which often has the same
// SSID. A link joins such an access point only if the user has configured its BSSID: otherwise the repeater would join
// itself.
bool is_local_netdev_address(const u8 *bssid);

struct SSID_TEXT { // copy of an SSID for the log, with a null at its end
    char text[SSID_LEN_MAX + 1];
    SSID_TEXT(const char *ssid, u32 len);
};

// Requests the management task to disconnect a link or repeater client. The slot of a repeater client is freed some
// time later. May be called in any context. False: the connection doesn't exist, or the message queue is full. A caller
// that waits until the connection has ended must check this.
bool request_link_or_client_disconnect(VSMP_ADAPTER *, u32 Priv, u32 sub_reason);
