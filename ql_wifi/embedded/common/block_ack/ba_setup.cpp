// Decides whether a station gets a block-ack session for the frames that we send to it.
#include "ql_wifi/embedded/common/block_ack/ba_action.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/records/adapter.h"

// True: the station's cipher is fast enough for a block-ack session. WEP and TKIP are too slow, except for stations
// that have sent our vendor element (STA_CAP_VENDOR_CHIP).
static bool cipher_allows_ba_session(const MAC_TABLE_ENTRY &entry)
{
    constexpr u32 fast = CIPHER_CCMP128 | CIPHER_CCMP256 | CIPHER_GCMP128 | CIPHER_GCMP256;
    const SEC_CONFIG &sec = entry.SecConfig;
    const bool open = sec.AuthMode & AKM_OPEN && (!sec.PairwiseCipher || sec.PairwiseCipher & CIPHER_NONE);
    return open || sec.PairwiseCipher & fast || entry.CapFlags & STA_CAP_VENDOR_CHIP;
}

void VSMP_BASetup(VSMP_ADAPTER *pAd, TR_ENTRY *peer, u8 user_priority)
{
    constexpr u32 delay = 10; // ms
    if (!(pAd->CommonCfg.BACapability & BA_CAP_AUTO) || user_priority >= std::size(peer->TxSeq) ||
        peer->wcid >= HcGetMaxStaNum(pAd) || flags_any(&pAd->Flags, fVSMP_ADAPTER_SCAN_IN_PROGRESS))
        return;
    MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[peer->wcid];
    if (entry.EntryType == ENTRY_TYPE_FREE || entry.MaxHTPhyMode.MODE < MODE_HTMIX ||
        entry.TXBAbitmap >> user_priority & 1 || peer->PortSecured != PORT_SECURED || !cipher_allows_ba_session(entry))
        return;
    BAOriSessionSetUp(pAd, &entry, user_priority, 0, delay, FALSE);
}
