#include "ql_wifi/embedded/security/wpa/wpa_install.h"

#include "ql_wifi/hw_ctrl/hw_ctrl_req.h"
#include "ql_wifi/hw_ctrl/links/wifi_sys.h"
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

void WPAInstallKey(VSMP_ADAPTER *pAd, SEC_KEY_REQUEST *request, u8 is_authenticator)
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
    HW_ADDREMOVE_KEYTABLE(pAd, request);
}

void mark_port_open(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    pAd->MacTab.tr_entry[entry->wcid].PortSecured = PORT_SECURED;
    entry->HandshakeRunning = FALSE;
}

void open_port(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    mark_port_open(pAd, entry);
    WifiSysUpdatePortSecur(pAd, entry);
}
