#include "ql_wifi/embedded/ap/ap_data.h"
#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/crypto/crypt_wep_tkip.h"
#include "ql_wifi/embedded/security/pmf.h"
#include "ql_wifi/embedded/tx_rx/rx_frame.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/rxd.h"

#include <algorithm>

namespace {

constexpr u32 HEADER_LEN = 24, FRAME_LEN_MAX = 1520;
constexpr u8 FC1_POWER_MGMT = 0x10, FC1_PROTECTED = 0x40;

// Returns the station that sent a management frame, or null if the sender is not associated. The WCID from the chip
// counts only if its entry has the transmitter's address, because the chip's station table may be older than the
// driver's. Otherwise, the station is looked up by its address. A station with protected management frames is not
// accepted in this way, because the chip has not checked the frame with the station's key.
MAC_TABLE_ENTRY *find_and_set_mgmt_sender(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    MAC_TABLE_ENTRY *entry = pRxBlk->pEntry;
    if (!entry || !os_equal_mem(entry->Addr, pRxBlk->Addr2, ADDR_LEN)) {
        entry = MacTableLookup(pAd, pRxBlk->Addr2);
        if (entry && is_pmf_active(pAd, entry))
            entry = nullptr;
    }
    set_sender(pAd, pRxBlk, entry ? entry->wcid : WCID_NONE);
    return entry;
}

bool is_bss_ready(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, FrameKind kind)
{
    const WDEV *wdev = entry->wdev;
    if (!wdev)
        return false;
    const BSS_INFO_ARGUMENT &bss = wdev->bss_info_argument;
    if (bss.State == BSS_INFO_STATE_ACTIVE_ACKED)
        return true;
    LOG(LOG_RX, LOG_ERROR, "ERROR: BSS idx (%d) nor ready. (subtype %d) \n", bss.BssIndex, u8(kind));
    LOG(LOG_RX, LOG_ERROR, "cmdq->size %d\n", pAd->CmdQ.size);
    LOG(LOG_RX, LOG_ERROR, "pEntry->wdev->wdev_type:%d WDEV_BSS_STATE(%d)\n", wdev->wdev_type, bss.State);
    WifiSysInfoBssInfoDump(pAd);
    return false;
}

bool may_receive_mgmt_frame(VSMP_ADAPTER *pAd, const RX_BLK *pRxBlk, const MAC_TABLE_ENTRY *entry, FrameKind kind)
{
    const bool is_deauth_or_disassoc = kind == FrameKind::Disassoc || kind == FrameKind::Deauth;
    if (pRxBlk->pRxInfo->U2M) {
        const bool joins = kind == FrameKind::AssocReq || kind == FrameKind::Auth;
        return !entry || !(joins || is_deauth_or_disassoc) || is_bss_ready(pAd, entry, kind);
    }
    if (kind == FrameKind::Beacon || kind == FrameKind::ProbeReq)
        return true;
    return is_deauth_or_disassoc && entry && entry->EntryType == ENTRY_TYPE_APCLI_ROOT &&
           is_bss_ready(pAd, entry, kind);
}

// Decrypts the third message of a shared-key authentication, if the chip did not have the key. False: the message can't
// be decrypted.
bool decrypt_shared_key_auth(RX_BLK *pRxBlk, const MAC_TABLE_ENTRY *entry)
{
    constexpr u32 iv_and_icv = 8;
    if (!entry || !entry->wdev) {
        LOG(LOG_RX, LOG_ERROR, "ERROR: SW decrypt WEP data fails - the Entry is empty.\n");
        return false;
    }
    const SEC_CONFIG &sec = entry->wdev->SecConfig;
    u32 len = pRxBlk->MPDUtotalByteCnt - HEADER_LEN;
    if (!VSMPSoftDecryptWEP(&sec.WepKey[sec.DefaultKeyId % std::size(sec.WepKey)], pRxBlk->pData + HEADER_LEN, &len)) {
        LOG(LOG_RX, LOG_ERROR, "ERROR: SW decrypt WEP data fails.\n");
        return false;
    }
    LOG(LOG_RX, LOG_TRACE, "Decrypt AUTH seq#3 successfully\n");
    pRxBlk->DataSize -= iv_and_icv;
    return true;
}

void handle_mgmt_frame(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    if (!PMF_PerformRxFrameAction(pAd, pRxBlk))
        return;
    const u8 *header = pRxBlk->pHeader;
    const FrameKind kind = FrameKind(header[0] >> 4);
    const MAC_TABLE_ENTRY *entry = find_and_set_mgmt_sender(pAd, pRxBlk);
    if (!may_receive_mgmt_frame(pAd, pRxBlk, entry, kind))
        return;
    if (kind == FrameKind::Auth && header[1] & FC1_PROTECTED && !pRxBlk->pRxInfo->Decrypted &&
        !decrypt_shared_key_auth(pRxBlk, entry))
        return;
    if (pRxBlk->DataSize > FRAME_LEN_MAX) {
        LOG(LOG_RX, LOG_ERROR, "DataSize=%d\n", pRxBlk->DataSize);
        hex_dump("MGMT ???", header, pRxBlk->DataSize);
        return;
    }
    if (kind == FrameKind::Action && entry && entry->EntryType == ENTRY_TYPE_STA_CLIENT)
        VsmpPsIndicate(pAd, pRxBlk->Addr2, pRxBlk->wcid, (header[1] & FC1_POWER_MGMT) != 0);

    const s8 *heard = pRxBlk->rx_signal;
    const u8 channel = u8(field_get(pRxBlk->rmac_info->word, rxd::ChFrequency));
    const auto signal = pack_rx_signal(heard, std::min(heard[4], heard[5]), channel);
    MlmeEnqueueForRecv(pAd, pRxBlk->wcid, signal.data(), pRxBlk->DataSize, header, OPMODE_AP, pAd->wdev_list[0],
                       u8(pRxBlk->rx_rate >> 13));
}

} // namespace

void dev_rx_mgmt_frm(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    handle_mgmt_frame(pAd, pRxBlk);
    VSMPFreeNdisPacket(pAd, pRxBlk->pRxPacket);
}
