// The party that a message of the client machines is for: a link, or a repeater client over one.
#pragma once

#include "ql_wifi/records/adapter.h"

inline bool is_rept_priv(u32 Priv) { return Priv >= REPT_PRIV_BASE; }

// Of link 0 or 1, or of repeater client Priv - 64. Null: there is none, or its slot is not in use.
CLIENT_CONN *find_connection_by_priv(VSMP_ADAPTER *, u32 Priv);

struct LinkOrClient {
    CLIENT_CONN *conn; // null: there is none
    APCLI_ENTRY *link;
    REPT_CLI_ENTRY *client; // null: it is the link itself
    u32 Priv;

    explicit operator bool() const { return conn; }
    const u8 *own_addr() const { return client ? client->FakeMac : link->wdev.if_addr; }
    u8 cli_idx() const { return client ? client->CliIdx : u8(CLI_IDX_NONE); }
};
LinkOrClient find_link_or_client(VSMP_ADAPTER *, u32 Priv);

template <class Action> // of each repeater client in use over the link
void for_each_repeater_client_of_link(VSMP_ADAPTER *pAd, const APCLI_ENTRY &link, Action action)
{
    for (u32 i = 0; i < MAX_REPT_CLI_NUM && pAd->ApCfg.RepeaterEnable && pAd->pRepeaterCliPool; i++)
        if (const REPT_CLI_ENTRY &client = pAd->pRepeaterCliPool[i]; client.CliInUse && client.wdev == &link.wdev)
            action(find_link_or_client(pAd, REPT_PRIV_BASE + i));
}

inline bool may_connect(const APCLI_ENTRY &link) { return link.Enable == 1 && !link.Holds; }

// The station entry of the root access point that the link is connected to. Null: it is not.
MAC_TABLE_ENTRY *root_ap_of(VSMP_ADAPTER *, const APCLI_ENTRY &);

// Deletes the station entry of the connection's root access point.
void delete_root_ap_entry(VSMP_ADAPTER *, const CLIENT_CONN &);

// True: a link of this band is connected, or has lost its root access point less than 10 min ago. The band stays on
// that access point's channel.
bool must_keep_link_channel(const VSMP_ADAPTER *, u8 band);

// The Priv of the link or repeater client that this station entry of a root access point belongs to. Only for entries
// that is_root_ap is true for.
inline u32 priv_of_root_ap_entry(const MAC_TABLE_ENTRY *root)
{
    return root->ReptCliIdx == CLI_IDX_NONE ? u32(root->func_tb_idx) : REPT_PRIV_BASE + root->ReptCliIdx;
}

// The network that the link looks for. During a protected setup it is the one that the setup names.
struct WANTED_NETWORK {
    const char *ssid;
    u8 ssid_len;
    const u8 *bssid; // null: any
};
WANTED_NETWORK wanted_network(const APCLI_ENTRY &);
bool has_wanted_ssid(const BCN_IE_LIST &, const WANTED_NETWORK &); // false also if no SSID is wanted

// True: a device of this host has the address, say another card's network, which often has the same name. By name alone
// a link doesn't join it, or the repeater would join itself. The owner can still type the address.
bool is_local_netdev_address(const u8 *bssid);

struct SSID_TEXT { // for the log
    char text[SSID_LEN_MAX + 1];
    SSID_TEXT(const char *ssid, u32 len);
};

// Asks the management task to end this connection. A repeater client's slot is free some time later. From any context;
// 0: queued.
int request_link_or_client_disconnect(VSMP_ADAPTER *, u32 Priv, u32 sub_reason);
