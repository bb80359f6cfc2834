#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/interfaces/wdev.h"
#include "ql_wifi/embedded/common/wps/wsc.h"

#include "ql_wifi/embedded/ap/ap_protection.h"
#include "ql_wifi/embedded/ap/channel/ap_greenap.h"
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/ap/stations/ap_dot1x.h"
#include "ql_wifi/embedded/ap/stations/ap_maintenance.h"
#include "ql_wifi/embedded/common/beacon/tim.h"
#include "ql_wifi/embedded/common/block_ack/ba_action.h"
#include "ql_wifi/embedded/common/frames/action.h"
#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/interfaces/peer_removal.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys_req.h"
#include "ql_wifi/embedded/common/multicast/igmp_snoop.h"
#include "ql_wifi/embedded/mgmt/disconnect_station.h"
#include "ql_wifi/embedded/security/station_timers.h"
#include "ql_wifi/hw_ctrl/resources/hdev_omac.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/txbf/airtime/vow.h"

#include <algorithm>
#include <iterator>

// --- look-ups --------------------------------------------------------------------------------------------------------
static u8 address_hash(const u8 *addr) { return addr[0] ^ addr[1] ^ addr[2] ^ addr[3] ^ addr[4] ^ addr[5]; }

MAC_TABLE_ENTRY *MacTableLookup(VSMP_ADAPTER *pAd, const u8 *addr) { return MacTableLookup2(pAd, addr, nullptr); }

MAC_TABLE_ENTRY *MacTableLookup2(VSMP_ADAPTER *pAd, const u8 *addr, WDEV *wdev)
{
    MAC_TABLE_ENTRY *entry = pAd->MacTab.Hash[address_hash(addr)];
    for (; entry && entry->EntryType != ENTRY_TYPE_FREE; entry = entry->pNext)
        if (same_address(entry->Addr, addr) && (!wdev || entry->wdev == wdev))
            return entry;
    return nullptr;
}

// Appends an entry to its hash chain. If several entries have the same address, look-ups find the oldest.
static void add_to_hash_chain(MAC_TABLE &table, MAC_TABLE_ENTRY *entry)
{
    MAC_TABLE_ENTRY **at = &table.Hash[address_hash(entry->Addr)];
    while (*at)
        at = &(*at)->pNext;
    *at = entry;
}

static void remove_entry_from_hash_chain(MAC_TABLE &table, MAC_TABLE_ENTRY *entry)
{
    MAC_TABLE_ENTRY **at = &table.Hash[address_hash(entry->Addr)];
    ASSERT_TEXT(*at, "pProbeEntry");
    while (*at && *at != entry)
        at = &(*at)->pNext;
    ASSERT_TEXT(*at, "pProbeEntry != NULL");
    if (*at)
        *at = entry->pNext; // pNext of the entry stays as it is, because a look-up may be reading the entry
}

// Updates MGroupNum, the number of groups of peers whose addresses have the same first four bytes. The chip may mistake
// the peers of such a group for each other.
static void oui_mgroup_update(MAC_TABLE &table, const u8 *addr, bool insert)
{
    constexpr u32 common_bytes = 4, enough = 3;
    LOG(LOG_MGMT, LOG_INFO, "%s(): update mgroup before num:%d. act=%d\n", __func__, table.MGroupNum, insert);
    u32 others = 0;
    for (const MAC_TABLE_ENTRY &entry : table.Content) {
        if (!is_active_peer(&entry))
            continue;
        if (os_equal_mem(entry.Addr, addr, common_bytes) && !os_equal_mem(entry.Addr, addr, ADDR_LEN))
            others++;
        if (others == enough)
            break;
    }
    if (others == 1)
        insert ? table.MGroupNum++ : table.MGroupNum--;
    LOG(LOG_MGMT, LOG_INFO, "%s(): update mgroup after num:%d\n", __func__, table.MGroupNum);
}

// --- timers ----------------------------------------------------------------------------------------------------------
static constexpr u32 TIMER_NUM = 5;

struct EntryTimer {
    VSMP_TIMER *timer;
    void (*run)(uptr);
};
static std::array<EntryTimer, TIMER_NUM> timers_of(MAC_TABLE_ENTRY *entry)
{
    SEC_CONFIG &sec = entry->SecConfig;
    return {{{&sec.Start4WayTimer, vsmp_timer_callback<WPAStartFor4WayExec>},
             {&sec.Start2WayTimer, vsmp_timer_callback<WPAStartFor2WayExec>},
             {&sec.Handshake.MsgRetryTimer, vsmp_timer_callback<WPAHandshakeMsgRetryExec>},
             {&sec.PmfCfg.SAQueryTimer, vsmp_timer_callback<PMF_SAQueryTimeOut>},
             {&sec.PmfCfg.SAQueryConfirmTimer, vsmp_timer_callback<PMF_SAQueryConfirmTimeOut>}}};
}

static void release_station_timers(MAC_TABLE_ENTRY *entry)
{
    for (const EntryTimer &row : timers_of(entry))
        VSMPReleaseTimer(row.timer, nullptr);
}

// --- adding a peer ---------------------------------------------------------------------------------------------------
static constexpr u8 NO_HANDSHAKE = WPA_STATE_NONE, HANDSHAKE_PENDING = WPA_STATE_HS_TIMEOUT;

// Returns the BSS of the interface, or null if the BSS is not in use.
static MBSS_ENTRY *bss_of_wdev_if_in_use(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const u8 idx = wdev->func_idx;
    const bool exists = idx < pAd->ApCfg.BssidNum && idx < pAd->chipCap.bcn_slot_num && idx < MAX_MBSSID_NUM;
    return exists ? &pAd->ApCfg.MBSSID[idx] : nullptr;
}

static bool may_add_station(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const u8 max_stations = HcGetMaxStaNum(pAd);
    const MBSS_ENTRY *bss = bss_of_wdev_if_in_use(pAd, wdev);
    if (pAd->StaCount >= max_stations) {
        LOG(LOG_MGMT, LOG_WARN, "%s: The station number is over MaxUcastEntryNum = %d\n", "MacTableInsertEntry",
            max_stations);
        return false;
    }
    if (!bss) {
        LOG(LOG_MGMT, LOG_ERROR, "%s: func_tb_idx is incorrect (%d).\n", "MacTableInsertEntry", wdev->func_idx);
        return false;
    }
    if (bss->MaxStaNum && bss->StaCount >= bss->MaxStaNum) {
        LOG(LOG_MGMT, LOG_WARN, "%s: The connection table is full in vn%d.\n", "MacTableInsertEntry", wdev->func_idx);
        return false;
    }
    ASSERT_TEXT(wdev == &bss->wdev, "wdev == &pAd->ApCfg.MBSSID[pEntry->func_tb_idx].wdev");
    return wdev == &bss->wdev;
}

// Returns the entry of the link's root access point, or null if the link is down.
static const MAC_TABLE_ENTRY *find_root_entry(const VSMP_ADAPTER *pAd, const APCLI_ENTRY &link)
{
    const MAC_TABLE_ENTRY *root = link.RootWcid < MAX_LEN_OF_MAC_TABLE ? &pAd->MacTab.Content[link.RootWcid] : nullptr;
    return root && root->EntryType == ENTRY_TYPE_APCLI_ROOT ? root : nullptr;
}

static bool may_add_peer(VSMP_ADAPTER *pAd, const WDEV *wdev, u32 type)
{
    if (!wdev || pAd->MacTab.Size >= HcGetMaxStaNum(pAd))
        return false;
    switch (type) {
    case ENTRY_TYPE_STA_CLIENT:
        return may_add_station(pAd, wdev);
    case ENTRY_TYPE_APCLI_ROOT:
        return wdev->func_idx < MAX_APCLI_NUM;
    case ENTRY_TYPE_REPEATER_CLI:
        return wdev->func_idx < MAX_APCLI_NUM && find_root_entry(pAd, pAd->ApCfg.ApCliTab[wdev->func_idx]);
    }
    return false;
}

static void copy_auth_mode_and_ciphers(SEC_CONFIG *sec, const SEC_CONFIG &from)
{
    sec->AuthMode = from.AuthMode;
    sec->PairwiseCipher = from.PairwiseCipher;
    sec->GroupCipher = from.GroupCipher;
}

// Copies the authentication mode and the ciphers that the link has negotiated with its root access point. Also copies
// the RSN or WPA element of the root access point, which must send the same element again in the handshake.
static void copy_negotiated_security(MAC_TABLE_ENTRY *entry, const JOIN_RECORD &aux)
{
    SEC_CONFIG &sec = entry->SecConfig;
    sec.AuthMode = aux.AKMMap;
    sec.PairwiseCipher = aux.PairwiseCipher;
    sec.GroupCipher = aux.GroupCipher;
    const u8 id = aux.AKMMap & AKM_KIND_RSN ? IE_RSN : IE_VENDOR;
    FrameView view{std::span(aux.RsnIe).first(aux.RsnIeLen)};
    for (FrameElement element = next_element(&view); element.valid(); element = next_element(&view)) {
        if (element.id != id || element.whole.size() > sizeof entry->RsnIe)
            continue;
        os_move_mem(entry->RsnIe, element.whole.data(), u32(element.whole.size()));
        entry->RsnIeLen = u8(element.whole.size());
        return;
    }
}

static void init_root_entry(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, u32 type)
{
    APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[entry->func_tb_idx];
    const bool of_link = type == ENTRY_TYPE_APCLI_ROOT;
    SEC_CONFIG &sec = entry->SecConfig;
    entry->EntryType = type;
    entry->ConnectionType = CONN_TYPE_INFRA_AP;
    entry->pApCli = &link;
    os_move_mem(entry->bssid, entry->Addr, ADDR_LEN);
    copy_auth_mode_and_ciphers(&sec, of_link ? link.wdev.SecConfig : find_root_entry(pAd, link)->SecConfig);
    if (link.MlmeAux.AKMMap)
        copy_negotiated_security(entry, link.MlmeAux);
    if (!of_link)
        LOG(LOG_MGMT, LOG_TRACE, "Repeater Security wcid=%d, AKMMap=0x%x, PairwiseCipher=0x%x, GroupCipher=0x%x\n",
            entry->wcid, sec.AuthMode, sec.PairwiseCipher, sec.GroupCipher);
    const bool handshake = !(sec.AuthMode & (AKM_OPEN | AKM_SHARED | AKM_WEPAUTO));
    sec.Handshake.WpaState = handshake ? HANDSHAKE_PENDING : NO_HANDSHAKE;
    entry->PrivacyFilter = handshake;
}

static void init_and_count_station_entry(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    MBSS_ENTRY *bss = &pAd->ApCfg.MBSSID[entry->wdev->func_idx]; // may_add_station() has checked this index
    const SEC_CONFIG &of_bss = bss->wdev.SecConfig;
    SEC_CONFIG &sec = entry->SecConfig;
    entry->EntryType = ENTRY_TYPE_STA_CLIENT;
    entry->ConnectionType = CONN_TYPE_INFRA_STA;
    entry->pMbss = bss;
    os_move_mem(entry->bssid, bss->wdev.bssid, ADDR_LEN);
    entry->StaIdleTimeout = pAd->ApCfg.StaIdleTimeout; // the command "IdleTimeout=" does not change this copy
    if (of_bss.AuthMode & AKM_OPEN && of_bss.PairwiseCipher & CIPHER_WEP) {
        copy_auth_mode_and_ciphers(&sec, of_bss);
        sec.DefaultKeyId = of_bss.DefaultKeyId;
        sec.GroupKeyId = of_bss.GroupKeyId;
        os_move_mem(sec.WepKey, of_bss.WepKey, sizeof sec.WepKey);
    }
    sec.Handshake.WpaState = of_bss.AuthMode & (AKM_OPEN | AKM_SHARED) ? NO_HANDSHAKE : HANDSHAKE_PENDING;
    bss->StaCount++;
    pAd->StaCount++;

    LOG(LOG_MGMT, LOG_TRACE, "%s(): INIT UAPSD MR ENTRY", "MacTableInsertEntry");
    LOG(LOG_MGMT, LOG_TRACE, "uapsd> MaxSPLength = 0!\n");
}

void MacTableSetAirtimeShare(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    if (!pAd->vow_cfg.en_airtime_fairness && !pAd->vow_cfg.en_bw_ctrl)
        return;
    if (vow_watf_is_enabled(pAd))
        set_vow_watf_sta_dwrr(pAd, entry->Addr, entry->wcid);
    VSMP_SET_STA_DWRR(pAd, entry);
}

static void init_peer_entry(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, u8 wcid, const u8 *addr, WDEV *wdev, u8 cli_idx)
{
    constexpr u32 seconds_to_associate = 5, no_pmkid = 0xFF;
    release_station_timers(entry); // timers of the peer that had this WCID before
    os_zero_mem(entry, sizeof *entry);
    entry->InUse = TRUE;
    entry->wdev = wdev;
    entry->pAd = pAd;
    entry->Aid = entry->wcid = wcid;
    entry->func_tb_idx = wdev->func_idx;
    entry->ReptCliIdx = cli_idx;
    os_move_mem(entry->Addr, addr, ADDR_LEN);
    entry->AssocTimeout = seconds_to_associate;
    entry->PMKIDCacheIdx = no_pmkid;
    // clears the beamforming mode that was saved for the peer that had this WCID before
    pAd->BgndScanCtrl.BfState[wcid] = 0;
    for (const EntryTimer &row : timers_of(entry))
        VSMPInitTimer(pAd, row.timer, row.run, entry, FALSE);
}

// False: there was no memory for one of the timers. Without its timers, the peer could not complete a handshake.
static bool has_valid_timers(MAC_TABLE_ENTRY *entry)
{
    return std::ranges::all_of(timers_of(entry), [](const EntryTimer &row) { return row.timer->Valid; });
}

static MAC_TABLE_ENTRY *acquire_wcid_entry(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    const u8 wcid = HcAcquireUcastWcid(pAd, wdev);
    if (wcid >= MAX_LEN_OF_MAC_TABLE)
        return nullptr;
    MAC_TABLE_ENTRY *entry = &pAd->MacTab.Content[wcid];
    if (entry->EntryType != ENTRY_TYPE_FREE) {
        HcReleaseUcastWcid(pAd, wdev, wcid);
        return nullptr;
    }
    if (entry->InUse)
        LOG(LOG_MGMT, LOG_WARN, "%s, Entry Idx:%d is inuse, overlap\n", "MacTableInsertEntry", wcid);
    entry->wcid = wcid;
    return entry;
}

static MAC_TABLE_ENTRY *insert_peer_entry(VSMP_ADAPTER *pAd, const u8 *addr, WDEV *wdev, u32 type, u8 cli_idx,
                                          bool *no_wcid)
{
    BhLock guard{pAd->MacTabLock};
    MAC_TABLE &table = pAd->MacTab;
    u8 last_wcid;
    if (!may_add_peer(pAd, wdev, type) || !cancel_peer_removal(pAd, addr, wdev, cli_idx, &last_wcid))
        return nullptr;
    const bool returns = last_wcid != WCID_NONE;
    MAC_TABLE_ENTRY *entry = returns ? &table.Content[last_wcid] : acquire_wcid_entry(pAd, wdev);
    *no_wcid = !entry;
    if (!entry)
        return nullptr;
    const u8 wcid = entry->wcid, keys_sent = returns ? entry->SecConfig.KeysSent : u8(0);
    init_peer_entry(pAd, entry, wcid, addr, wdev, cli_idx);
    entry->SecConfig.KeysSent = entry->SecConfig.KeyInChip = keys_sent;
    if (type == ENTRY_TYPE_STA_CLIENT)
        init_and_count_station_entry(pAd, entry);
    else
        init_root_entry(pAd, entry, type);
    TRTableInsertEntry(pAd, wcid, entry);
    if (type == ENTRY_TYPE_REPEATER_CLI)
        table.tr_entry[wcid].OmacIdx = HcGetRepeaterOmac(pAd, entry);
    table.Size++;
    LOG(LOG_MGMT, LOG_TRACE, "%s(): alloc entry #%d, Total= %d\n", "MacTableInsertEntry", wcid, table.Size);
    add_to_hash_chain(table, entry);
    oui_mgroup_update(table, addr, true);
    return entry;
}

MAC_TABLE_ENTRY *MacTableInsertEntry(VSMP_ADAPTER *pAd, const u8 *addr, WDEV *wdev, u32 type, u8 cli_idx)
{
    bool no_wcid = false;
    MAC_TABLE_ENTRY *entry = insert_peer_entry(pAd, addr, wdev, type, cli_idx, &no_wcid);
    if (!entry) { // if no WCID is free, tries to free one for the peer's next attempt
        if (no_wcid && !finish_oldest_keyless_removal(pAd))
            disconnect_idle_unauthorized_station(pAd);
        return nullptr;
    }
    if (!has_valid_timers(entry)) {
        MacTableDeleteEntry(pAd, entry->wcid, addr);
        return nullptr;
    }
    MacTableSetAirtimeShare(pAd, entry);
    // True: the chip still has frames from the peer's last association, and keeps the key for these frames.
    const bool keeps_key = entry->SecConfig.KeysSent;
    const SEC_KEY_REQUEST no_key{
        .Operation = SEC_KEY_OP_REMOVE_PAIRWISE, .Direction = SEC_KEY_DIR_BOTH, .Wcid = entry->wcid};
    if ((!keeps_key && HW_ADDREMOVE_KEYTABLE(pAd, &no_key) != STATUS_OK) ||
        VSMP_STA_ENTRY_ADD(pAd, entry->wcid, addr, FALSE, !keeps_key) != STATUS_OK)
        disconnect_refused_station(pAd, entry->wcid);
    const bool still_there = entry->EntryType == type && !entry->Leaving && os_equal_mem(entry->Addr, addr, ADDR_LEN);
    return still_there ? entry : nullptr;
}

void MacTableChangeAddress(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, const u8 *addr)
{
    BhLock guard{pAd->MacTabLock};
    const bool is_listed = is_active_peer(entry);
    if (is_listed) {
        remove_entry_from_hash_chain(pAd->MacTab, entry);
        oui_mgroup_update(pAd->MacTab, entry->Addr, false);
    }
    os_move_mem(entry->Addr, addr, ADDR_LEN);
    if (is_listed) {
        entry->pNext = nullptr;
        add_to_hash_chain(pAd->MacTab, entry);
        oui_mgroup_update(pAd->MacTab, addr, true);
    }
}

// --- deleting a peer -------------------------------------------------------------------------------------------------
// Marks an entry as leaving, and removes it from its hash chain and from the station counts. False: the entry is free,
// belongs to a peer with another address, or is already being deleted.
static bool begin_peer_deletion(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, const u8 *addr)
{
    BhLock guard{pAd->MacTabLock};
    MAC_TABLE &table = pAd->MacTab;
    if (entry->EntryType == ENTRY_TYPE_FREE || entry->Leaving)
        return false;
    if (!os_equal_mem(entry->Addr, addr, ADDR_LEN)) {
        LOG(LOG_MGMT, LOG_OFF, "\n%s: Impossible Wcid = %d !!!!!\n", "MacTableDeleteEntry", entry->wcid);
        return false;
    }
    entry->Leaving = TRUE;
    if (entry->pMbss) {
        set_tim_bit(entry->pMbss, entry->Aid, false);
        entry->pMbss->StaCount--;
        pAd->StaCount--;
    }
    remove_entry_from_hash_chain(table, entry);
    table.Size--;
    LOG(LOG_MGMT, LOG_TRACE, "MacTableDeleteEntry1 - Total= %d\n", table.Size);
    oui_mgroup_update(table, addr, false);
    return true;
}

static void free_tr_entry_and_packets(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    BhOff guard;
    TRTableResetEntry(pAd, entry->wcid);
    for (PacketList &queue : entry->UapsdQueue)
        while (NDIS_PACKET *pkt = packet_list_remove_head(&queue))
            VSMPFreeNdisPacket(pAd, pkt);
    VSMPFreeNdisPacket(pAd, entry->UapsdHeld);
    entry->UapsdHeld = nullptr;
    entry->UapsdSpCount = entry->UapsdTxCount = 0;
    LOG(LOG_MGMT, LOG_TRACE, "uapsd> clear UAPSD queues!\n");
}

static void wipe_keys_and_mark_entry_free(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    BhLock guard{pAd->MacTabLock};
    if (entry->wdev)
        nonerp_sta_num(entry, TRUE);
    os_zero_mem(entry->Addr, ADDR_LEN);
    SEC_CONFIG &sec = entry->SecConfig; // the peer's PMK and pairwise keys must not stay in memory
    os_zero_mem(sec.PMK, sizeof sec.PMK);
    os_zero_mem(sec.PTK, sizeof sec.PTK);
    os_zero_mem(sec.CandidatePTK, sizeof sec.CandidatePTK);
    os_zero_mem(sec.InstalledTK, sizeof sec.InstalledTK);
    entry->EntryType = ENTRY_TYPE_FREE;
    entry->Leaving = FALSE;
}

static void reset_unused_4x4_and_ht_protection(VSMP_ADAPTER *pAd)
{
    restore_rx_registers_if_no_4x4_peer(pAd);
    if (pAd->MacTab.Size)
        return;
    for (WDEV *wdev : pAd->wdev_list)
        if (HT_OPERATION *addht = wdev && wdev->wdev_type == WDEV_TYPE_AP ? wlan_operate_get_addht(wdev) : nullptr)
            addht->Info2 = addht->Info2 & ~HT_OP_PROTECTION;
}

bool MacTableDeleteEntry(VSMP_ADAPTER *pAd, u32 wcid, const u8 *addr)
{
    if (!pAd || wcid >= HcGetMaxStaNum(pAd))
        return false;
    MAC_TABLE_ENTRY *entry = &pAd->MacTab.Content[wcid];
    MBSS_ENTRY *bss = entry->EntryType == ENTRY_TYPE_STA_CLIENT && !entry->Leaving ? entry->pMbss : nullptr;
    const bool was_in = bss && pAd->MacTab.tr_entry[entry->wcid].PortSecured == PORT_SECURED;
    const bool detached = begin_peer_deletion(pAd, entry, addr);
    if (detached) {
        if (bss) {
            if (uses_dot1x(pAd, entry))
                DOT1X_InternalCmdAction(pAd, entry, DOT1X_CMD_STATION_REMOVED);
            IgmpGroupDelMembers(pAd, entry->Addr, entry->wdev, entry->wcid);
            detach_wps_peer(bss->WscControl, entry->Addr);
            // The repeater client of the host with this MAC address ends only if the station was authorized. Any other
            // device may have used the address of a wired host, which still needs its repeater client.
            if (was_in)
                disconnect_repeater_client(pAd, entry->Addr, APCLI_DISCONNECT_SUB_REMOVE_STA);
        }
        entry->WscPeer = FALSE;
        free_tr_entry_and_packets(pAd, entry);
        release_station_timers(entry);
    }
    if (bss)
        ApUpdateCapabilityAndErpIe(pAd, bss);
    if (detached) {
        BASessionTearDownALL(pAd, entry->wcid); // needs the peer's address, which is cleared below
        WifiSysPeerLinkDown(pAd, entry);
        WDEV *wdev = entry->wdev;
        wipe_keys_and_mark_entry_free(pAd, entry);
        if (greenap_get_capability(&pAd->GreenAp) && pAd->GreenAp.greenap_allow)
            greenap_check_peer_connection_at_link_up_down(pAd, wdev, &pAd->GreenAp);
    }
    reset_unused_4x4_and_ht_protection(pAd);
    return true;
}

// --- all peers -------------------------------------------------------------------------------------------------------
static void deauth_and_delete_entry(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    const u8 *to = entry->Addr;
    if (entry->EntryType != ENTRY_TYPE_STA_CLIENT || entry->Sst != SST_ASSOC || entry->Leaving) {
        MacTableDeleteEntry(pAd, entry->wcid, to);
        return;
    }
    LOG(LOG_MGMT, LOG_WARN, "Send DeAuth (Reason=%d) to %pM\n", REASON_NO_LONGER_VALID, to);
    disconnect_and_delete_station(pAd, entry, FrameKind::Deauth, REASON_NO_LONGER_VALID, [](Status status) {
        if (status == STATUS_NO_RESOURCE)
            LOG(LOG_MGMT, LOG_TRACE, " MlmeAllocateMemory fail  ..\n");
        return true;
    });
}

static void deauth_and_delete_peers(VSMP_ADAPTER *pAd, const WDEV *of) // of: the interface, or null for all interfaces
{
    for (u32 wcid = 1; wcid < HcGetMaxStaNum(pAd); wcid++) {
        const MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
        if (entry.EntryType != ENTRY_TYPE_FREE && (!of || entry.wdev == of))
            deauth_and_delete_entry(pAd, &entry);
    }
}

static void clear_wps_peer_and_station_count(MBSS_ENTRY &bss)
{
    detach_wps_peer(bss.WscControl, bss.WscControl.EntryAddr);
    bss.StaCount = 0;
}

void MacTableReset(VSMP_ADAPTER *pAd)
{
    MAC_TABLE &table = pAd->MacTab;
    deauth_and_delete_peers(pAd, nullptr);
    wait_for_tx_and_finish_removals(pAd, ALL_INTERFACES);
    for (MBSS_ENTRY &bss : bss_list(pAd))
        clear_wps_peer_and_station_count(bss);

    BhLock guard{pAd->MacTabLock};
    // Scripts search the log for these lines. The numbers are always 0, because the firmware buffers the group frames
    // for sleeping stations.
    LOG(LOG_MGMT, LOG_TRACE, "McastPsQueue.Number %d...\n", 0);
    LOG(LOG_MGMT, LOG_TRACE, "2McastPsQueue.Number %d...\n", 0);
    os_zero_mem(static_cast<MAC_TABLE_COUNTS *>(&table), sizeof(MAC_TABLE_COUNTS));
}

void MacTableResetWdev(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    deauth_and_delete_peers(pAd, wdev);
    MBSS_ENTRY *bss = wdev->wdev_type == WDEV_TYPE_AP ? bss_of_wdev_if_in_use(pAd, wdev) : nullptr;
    if (bss)
        clear_wps_peer_and_station_count(*bss);
}
