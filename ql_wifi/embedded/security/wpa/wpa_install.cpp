#include "ql_wifi/embedded/security/wpa/wpa_install.h"

#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/ap/stations/ap_assoc.h"
#include "ql_wifi/embedded/ap/stations/ap_auth.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/hw_requests/request_thread.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/transmit/tx_swq.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

u8 cipher_key_length(u32 cipher)
{
    constexpr struct {
        u32 cipher;
        u8 length;
    } rows[] = {
        {CIPHER_TKIP, 32}, {CIPHER_CCMP128, 16}, {CIPHER_CCMP256, 32}, {CIPHER_GCMP128, 16}, {CIPHER_GCMP256, 32},
    };
    for (const auto &row : rows)
        if (cipher & row.cipher)
            return row.length;
    return 0;
}

bool WPAInstallKey(VSMP_ADAPTER *pAd, SEC_KEY_REQUEST *request, u8 is_authenticator)
{
    constexpr u32 mic_len = 8, from_authenticator = 16, from_supplicant = 24, tx_at = 32, rx_at = 40;
    if (const u8 length = cipher_key_length(request->Cipher))
        request->KeyLen = length;
    if (request->IgtkLen) {
        os_move_mem(request->Key + request->KeyLen, request->Igtk, request->IgtkLen);
        request->KeyLen += request->IgtkLen;
    }
    if (request->Cipher & CIPHER_TKIP) {
        os_move_mem(request->Key + tx_at, request->Key + (is_authenticator ? from_authenticator : from_supplicant),
                    mic_len);
        os_move_mem(request->Key + rx_at, request->Key + (is_authenticator ? from_supplicant : from_authenticator),
                    mic_len);
    }
    return HW_ADDREMOVE_KEYTABLE(pAd, request) == STATUS_OK;
}

// Marks the port as open. False: the port stays closed until the chip has the peer's latest key.
static bool authorize_peer_or_await_key(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    BhOff guard;
    SEC_CONFIG &sec = entry->SecConfig;
    sec.PortAwaitsKey = sec.KeyInChip != sec.KeysSent;
    if (sec.PortAwaitsKey)
        return false;
    u8 &port = pAd->MacTab.tr_entry[entry->wcid].PortSecured;
    const bool is_new = port != PORT_SECURED && entry->EntryType == ENTRY_TYPE_STA_CLIENT;
    port = PORT_SECURED;
    entry->HandshakeRunning = FALSE;
    if (is_new)
        handle_authorized_station(pAd, entry);
    return true;
}

void open_port_when_chip_has_key(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    if (authorize_peer_or_await_key(pAd, entry))
        WifiSysUpdatePortSecur(pAd, entry);
}

void handle_installed_key(VSMP_ADAPTER *pAd, const SEC_KEY_REQUEST &key)
{
    if (key.Wcid >= MAX_LEN_OF_MAC_TABLE)
        return;
    MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[key.Wcid];
    SEC_CONFIG &sec = entry.SecConfig;
    if (entry.Leaving || key.Number != sec.KeysSent || !os_equal_mem(entry.Addr, key.PeerAddr, ADDR_LEN))
        return;
    sec.KeyInChip = key.Number;
    if (sec.PortAwaitsKey)
        open_port_when_chip_has_key(pAd, &entry);
}

bool has_open_port_and_key(const VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    return pAd->MacTab.tr_entry[entry->wcid].PortSecured == PORT_SECURED && entry->SecConfig.HasInstalledTK;
}

void close_port_and_queue_disconnect(VSMP_ADAPTER *pAd, u8 wcid, const u8 *addr)
{
    if (wcid >= MAX_LEN_OF_MAC_TABLE)
        return;
    MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
    {
        BhOff guard;
        if (!os_equal_mem(entry.Addr, addr, ADDR_LEN))
            return;
        pAd->MacTab.tr_entry[wcid].PortSecured = PORT_NOT_SECURED;
        entry.SecConfig.HasInstalledTK = FALSE;
        vsmp_tx_swq_exit(pAd, wcid);
    }
    if (is_root_ap(&entry)) { // our link or repeater client disconnects, and then associates again
        request_link_or_client_disconnect(pAd, priv_of_root_ap_entry(&entry), APCLI_DISCONNECT_SUB_NONE);
        return;
    }
    DEAUTH_REQ request{.Reason = REASON_UNSPECIFIED};
    os_move_mem(request.Addr, addr, ADDR_LEN);
    MlmeEnqueue(pAd, AP_AUTH_STATE_MACHINE, AP_AUTH_MSG_MLME_DEAUTH_REQ, sizeof request, &request, 0);
    MlmeWakeUp(pAd);
}
