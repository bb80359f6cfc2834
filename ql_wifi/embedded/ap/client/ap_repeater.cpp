#include "ql_wifi/embedded/ap/client/ap_repeater.h"

#include "ql_wifi/embedded/ap/ap_restart.h"
#include "ql_wifi/embedded/ap/client/ap_apcli_machines.h"
#include "ql_wifi/embedded/ap/client/apcli_auto_connect.h"
#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/ap/client/apcli_loop.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_omac.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/pci.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/adapter.h"

// With CLIENT_ADDR_WITH_VENDOR_OUI, a client's address begins with one of these prefixes. They stand for locally
// administered unicast addresses.
static constexpr u8 VENDOR_DEFINED_OUI_ADDR[][3] = {{0x02, 0x51, 0x4C}, {0x06, 0x52, 0x90}, {0x0A, 0x45, 0x58}};
static constexpr u32 OUI_LEN = 3;

static u8 hash_of(const u8 *addr) { return addr[0] ^ addr[1] ^ addr[2] ^ addr[3] ^ addr[4] ^ addr[5]; }

// --- hash chains; callers that change them hold ReptLock -----------------------------------------------------------
template <class Entry>
static void append_to_hash_chain(Entry **head, Entry *entry)
{
    while (*head)
        head = &(*head)->pNext;
    entry->pNext = nullptr;
    *head = entry;
}

template <class Entry>
static bool remove_from_hash_chain(Entry **head, const Entry *entry)
{
    while (*head && *head != entry)
        head = &(*head)->pNext;
    ASSERT(*head);
    if (!*head)
        return false;
    *head = entry->pNext;
    return true;
}

static REPT_CLI_ENTRY *search_repeater_client_hash_tables(VSMP_ADAPTER *pAd, bool by_station, const u8 *addr)
{
    if (by_station) {
        for (REPT_MAP_ENTRY *map = pAd->ReptMapHash[hash_of(addr)]; map; map = map->pNext)
            if (map->pReptCliEntry->CliInUse && same_address(map->pReptCliEntry->RealMac, addr))
                return map->pReptCliEntry;
        return nullptr;
    }
    for (REPT_CLI_ENTRY *client = pAd->ReptCliHash[hash_of(addr)]; client; client = client->pNext)
        if (client->CliInUse && same_address(client->FakeMac, addr))
            return client;
    return nullptr;
}

REPT_CLI_ENTRY *VSMPLookupRepeaterCliEntry(VSMP_ADAPTER *pAd, u8 by_station, const u8 *addr, u8 take_lock)
{
    if (!take_lock)
        return search_repeater_client_hash_tables(pAd, by_station, addr);
    BhLock guard{pAd->ReptLock};
    return search_repeater_client_hash_tables(pAd, by_station, addr);
}

REPT_CLI_ENTRY *find_repeater_client_by_omac_index(VSMP_ADAPTER *pAd, u32 own_mac, const u8 *addr)
{
    const u32 idx = own_mac - pAd->chipCap.omac_rept_start;
    REPT_CLI_ENTRY *client = idx < MAX_REPT_CLI_NUM && pAd->pRepeaterCliPool ? &pAd->pRepeaterCliPool[idx] : nullptr;
    const bool is_it = client && client->CliInUse && same_address(client->FakeMac, addr);
    return is_it ? client : VSMPLookupRepeaterCliEntry(pAd, FALSE, addr, TRUE);
}

const REPT_CLI_ENTRY *find_repeater_client_by_wcid(const VSMP_ADAPTER *pAd, u8 wcid)
{
    for (u32 i = 0; pAd->pRepeaterCliPool && i < MAX_REPT_CLI_NUM; i++)
        if (const REPT_CLI_ENTRY &client = pAd->pRepeaterCliPool[i]; client.CliInUse && client.RootWcid == wcid)
            return &client;
    return nullptr;
}

// --- the ignore table ----------------------------------------------------------------------------------------------
REPT_IGNORE_ENTRY *RepeaterInvaildMacLookup(VSMP_ADAPTER *pAd, const u8 *addr)
{
    for (REPT_IGNORE_ENTRY *entry = pAd->ReptIgnoreHash[hash_of(addr)]; entry; entry = entry->pNext)
        if (entry->Valid && same_address(entry->MacAddr, addr))
            return entry;
    return nullptr;
}

void InsertIgnoreAsRepeaterEntryTable(VSMP_ADAPTER *pAd, const u8 *addr)
{
    if (!pAd) {
        LOG(LOG_CLIENT, LOG_ERROR, "%s():Unexpected pAd NULL!", __func__);
        return;
    }
    BhLock guard{pAd->ReptLock};
    if (pAd->ReptIgnoreCount >= std::size(pAd->ReptIgnore) || is_zero_addr(addr) || RepeaterInvaildMacLookup(pAd, addr))
        return;
    REPT_IGNORE_ENTRY *entry = pAd->ReptIgnore;
    while (entry->Valid)
        entry++;
    os_move_mem(entry->MacAddr, addr, ADDR_LEN);
    entry->Idx = u8(entry - pAd->ReptIgnore);
    entry->Valid = TRUE;
    append_to_hash_chain(&pAd->ReptIgnoreHash[hash_of(addr)], entry);
    pAd->ReptIgnoreCount++;
    LOG(LOG_CLIENT, LOG_TRACE, " Store Invaild MacAddr = %pM. !!!", addr);
}

void RepeaterRemoveIngoreEntry(VSMP_ADAPTER *pAd, u8 idx, const u8 *addr)
{
    if (idx >= std::size(pAd->ReptIgnore))
        return;
    BhLock guard{pAd->ReptLock};
    REPT_IGNORE_ENTRY &entry = pAd->ReptIgnore[idx];
    if (entry.Valid && remove_from_hash_chain(&pAd->ReptIgnoreHash[hash_of(addr)], &entry))
        pAd->ReptIgnoreCount--;
    os_zero_mem(&entry, sizeof entry);
}

void clear_repeater_ignore_table(VSMP_ADAPTER *pAd)
{
    for (u32 i = 0; i < std::size(pAd->ReptIgnore); i++)
        RepeaterRemoveIngoreEntry(pAd, u8(i), pAd->ReptIgnore[i].MacAddr);
}

void refill_repeater_ignore_table(VSMP_ADAPTER *pAd)
{
    // Keeps the list of network devices unchanged. The network lock can't be used here: a command may hold it while it
    // waits for the management task, which calls this function when a link joins.
    BhOff guard;
    clear_repeater_ignore_table(pAd);
    for (NetDevice *dev = netdev_next(nullptr); dev; dev = netdev_next(dev)) {
        if (is_bridge(dev)) {
            os_move_mem(pAd->BridgeAddr, dev->dev_addr, ADDR_LEN);
            LOG(LOG_CLIENT, LOG_TRACE, " Bridge Addr = %pMU. !!!\n", dev->dev_addr);
        }
        InsertIgnoreAsRepeaterEntryTable(pAd, dev->dev_addr);
    }
    if (const REPT_IGNORE_ENTRY *bridge = RepeaterInvaildMacLookup(pAd, pAd->BridgeAddr))
        RepeaterRemoveIngoreEntry(pAd, bridge->Idx, pAd->BridgeAddr);
}

// True: a host with this address may get a repeater client. No host gets a client while the ignore table is full: if
// the root access point refused the client, nothing would keep the host from requesting it again and again.
static bool VSMPRepeaterVaildMacEntry(VSMP_ADAPTER *pAd, const u8 *addr)
{
    return pAd->ApCfg.ReptCliCount < pAd->chipCap.max_rept_num && !(addr[0] & 1) && !pAd->ReptExiting &&
           pAd->ReptIgnoreCount < std::size(pAd->ReptIgnore) && !RepeaterInvaildMacLookup(pAd, addr);
}

// --- MAC addresses of repeater clients -----------------------------------------------------------------------------
// True: a repeater client, a BSS or a link of this card has the address.
static bool is_address_taken(VSMP_ADAPTER *pAd, const u8 *addr)
{
    bool taken = search_repeater_client_hash_tables(pAd, false, addr);
    for (const MBSS_ENTRY &bss : bss_list(pAd))
        taken |= same_address(bss.wdev.bssid, addr);
    for (const APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        taken |= link.DevCreated && same_address(link.wdev.if_addr, addr);
    return taken;
}

// Chooses the MAC address with which the client joins the root access point. False: all possible addresses are in use.
static bool choose_repeater_client_address(VSMP_ADAPTER *pAd, const WDEV *link, const u8 *station, u8 (&addr)[ADDR_LEN])
{
    os_move_mem(addr, station, ADDR_LEN);
    if (pAd->ApCfg.MACRepeaterOuiMode == CLIENT_ADDR_OF_HOST)
        return !is_address_taken(pAd, addr);
    if (pAd->ApCfg.MACRepeaterOuiMode != CLIENT_ADDR_WITH_VENDOR_OUI) {
        os_move_mem(addr, link->if_addr, OUI_LEN);
        return !is_address_taken(pAd, addr);
    }
    for (const auto &oui : VENDOR_DEFINED_OUI_ADDR) {
        os_move_mem(addr, oui, OUI_LEN);
        if (!os_equal_mem(oui, station, OUI_LEN) && !is_address_taken(pAd, addr))
            return true;
    }
    return false;
}

// --- transmit path: does the link or a repeater client send the packet? --------------------------------------------
// True: the station's repeater client has to use this link. CliLinkMap assigns a link to each BSS. If several links
// lead to the same network, the link that forwards its group frames is used instead.
static bool does_bss_use_link(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &station, const APCLI_ENTRY &link)
{
    const u8 bss = station.func_tb_idx;
    const WDEV *of_bss = bss < std::size(pAd->CliLinkMap) ? pAd->CliLinkMap[bss].pCliWdev : nullptr;
    return of_bss && &link_that_forwards_group_frames(of_bss) == &link;
}

// True: another card has a repeater client for this host. This card then creates no client: both clients could have the
// same address, and would disconnect each other at the root access point.
static bool has_repeater_client_on_another_card(const VSMP_ADAPTER *pAd, const u8 *station)
{
    bool has = false;
    for_each_card([&](VSMP_ADAPTER *card) {
        const REPT_CLI_ENTRY *client = card != pAd && card->ApCfg.RepeaterEnable
                                           ? search_repeater_client_hash_tables(card, true, station)
                                           : nullptr;
        has |= client != nullptr;
    });
    return has;
}

// Runs for most packets that the network stack sends over a link. The caller has disabled bottom halves, so the hash
// chains can be read without the lock.
int ReptTxPktCheckHandler(VSMP_ADAPTER *pAd, WDEV *link, NDIS_PACKET *pkt, u8 *wcid)
{
    if (!pAd) {
        LOG(LOG_CLIENT, LOG_ERROR, "%s():Unexpected pAd NULL!", __func__);
        return REPT_TX_CLIENT;
    }
    const u8 *station = pkt->data + ADDR_LEN;
    if (const REPT_CLI_ENTRY *client = search_repeater_client_hash_tables(pAd, true, station)) {
        if (client->wdev != link) // a bridge sends the packet over both links, and only one link has the client
            return REPT_TX_LINK;
        if (!client->bValid)
            return REPT_TX_DROP; // the client is still connecting
        *wcid = client->RootWcid;
        return REPT_TX_CLIENT;
    }

    const APCLI_ENTRY &used = pAd->ApCfg.ApCliTab[link->func_idx % MAX_APCLI_NUM];
    if (!VSMPRepeaterVaildMacEntry(pAd, station) ||
        pAd->MacTab.tr_entry[used.RootWcid % MAX_LEN_OF_TR_TABLE].PortSecured != PORT_SECURED ||
        has_repeater_client_on_another_card(pAd, station))
        return REPT_TX_LINK;
    // The host's client uses the link that forwards group frames, even if the bridge sends this packet to another link.
    APCLI_ENTRY &entry = link_that_forwards_group_frames(link);
    if (entry.pAd != pAd)
        return REPT_TX_LINK;
    if (pAd->ReptInsertPending[entry.ifIndex] > pAd->chipCap.max_rept_num) {
        entry.ReptInsertDrop++;
        return REPT_TX_DROP;
    }
    const MAC_TABLE_ENTRY *of_bss = MacTableLookup(pAd, station);
    // True: one of our stations has sent the packet. A station whose port is closed can't have sent it: the packet came
    // by cable, from a host with the same address.
    if (of_bss && of_bss->EntryType == ENTRY_TYPE_STA_CLIENT &&
        pAd->MacTab.tr_entry[of_bss->wcid].PortSecured == PORT_SECURED) {
        if (!does_bss_use_link(pAd, *of_bss, entry))
            return REPT_TX_LINK;
        LOG(LOG_CLIENT, LOG_TRACE, "pMacEntry connect to mbss idx:%d, use CliLink:%d to RootAP", of_bss->func_tb_idx,
            entry.ifIndex);
    } else {
        LOG(LOG_CLIENT, LOG_TRACE, "pAddr %x %x %x %x %x %x: use CliLink:%d to RootAP", station[0], station[1],
            station[2], station[3], station[4], station[5], entry.ifIndex);
    }
    HW_ADD_REPT_ENTRY(pAd, &entry.wdev, station);
    return REPT_TX_DROP;
}

// --- a new client --------------------------------------------------------------------------------------------------
// Returns the first free slot. Null: there is none, or the host already has a client.
static REPT_CLI_ENTRY *find_free_repeater_client_slot(VSMP_ADAPTER *pAd, const u8 *station)
{
    REPT_CLI_ENTRY *free = nullptr;
    for (u32 i = 0; i < pAd->chipCap.max_rept_num; i++) {
        REPT_CLI_ENTRY &client = pAd->pRepeaterCliPool[i];
        if (!client.CliInUse) {
            free = free ? free : &client;
        } else if (same_address(client.RealMac, station) || same_address(client.FakeMac, station)) {
            LOG(LOG_CLIENT, LOG_TRACE, "\n  receive mac :%pM !!!", station);
            LOG(LOG_CLIENT, LOG_TRACE, " duplicate Insert !!!");
            return nullptr;
        }
    }
    if (!free)
        LOG(LOG_CLIENT, LOG_ERROR, "Repeater Pool Full !!!");
    return free;
}

static void ApCliAuthTimeoutExt(void *, void *context, void *, void *)
{
    const auto *client = static_cast<const REPT_CLI_ENTRY *>(context);
    LOG(LOG_CLIENT, LOG_TRACE, "Repeater Cli AUTH - AuthTimeout");
    LOG(LOG_CLIENT, LOG_TRACE, "(%s) ifIndex = %d, CliIdx = %d !!!", __func__, client->LinkIdx, client->CliIdx);
    MlmeEnqueue(client->pAd, APCLI_AUTH_STATE_MACHINE, APCLI_AUTH_MSG_AUTH_TIMEOUT, 0, nullptr,
                REPT_PRIV_BASE + client->CliIdx);
    MlmeWakeUp(client->pAd);
}

static void ApCliAssocTimeoutExt(void *, void *context, void *, void *)
{
    const auto *client = static_cast<const REPT_CLI_ENTRY *>(context);
    LOG(LOG_CLIENT, LOG_TRACE, "Repeater Cli ASSOC - enqueue APCLI_MT2_ASSOC_TIMEOUT");
    LOG(LOG_CLIENT, LOG_TRACE, "(%s) ifIndex = %d, CliIdx = %d !!!", __func__, client->LinkIdx, client->CliIdx);
    MlmeEnqueue(client->pAd, APCLI_ASSOC_STATE_MACHINE, APCLI_ASSOC_MSG_TIMEOUT, 0, nullptr,
                REPT_PRIV_BASE + client->CliIdx);
    MlmeWakeUp(client->pAd);
}

static void release_repeater_client_timers(REPT_CLI_ENTRY *client)
{
    VSMPReleaseTimer(&client->AuthTimer, nullptr);
    VSMPReleaseTimer(&client->AssocTimer, nullptr);
}

static bool init_repeater_client_timers(VSMP_ADAPTER *pAd, REPT_CLI_ENTRY *client)
{
    VSMPInitTimer(pAd, &client->AssocTimer, vsmp_timer_callback<ApCliAssocTimeoutExt>, client, FALSE);
    VSMPInitTimer(pAd, &client->AuthTimer, vsmp_timer_callback<ApCliAuthTimeoutExt>, client, FALSE);
    return client->AssocTimer.Valid && client->AuthTimer.Valid;
}

static void init_repeater_client_slot(VSMP_ADAPTER *pAd, REPT_CLI_ENTRY *client, WDEV *link, const u8 *station,
                                      const u8 *addr)
{
    if (client->pre_entry_alloc)
        LOG(LOG_CLIENT, LOG_ERROR, "%s():Unexpected condition,check it (pReptCliEntry->pre_entry_alloc=%d)",
            "VSMPInsertRepeaterEntry", client->pre_entry_alloc);
    const u8 cli_idx = client->CliIdx;
    const Completion done = client->Done; // a thread may still wait for the removal of the slot's last client
    os_zero_mem(client, sizeof *client);
    client->CliIdx = cli_idx;
    client->Done = done;
    client->pAd = pAd;
    client->RootWcid = WCID_NONE;
    client->wdev = link;
    client->LinkIdx = link->func_idx;
    client->BandIdx = HcGetBandByWdev(link);
    const MAC_TABLE_ENTRY *entry = MacTableLookup(pAd, station);
    client->bEth = !entry || entry->EntryType != ENTRY_TYPE_STA_CLIENT;
    os_move_mem(client->RealMac, station, ADDR_LEN);
    os_move_mem(client->FakeMac, addr, ADDR_LEN);
    client->ConnectState = REPT_CONNECTING;
    client->CliTriggerTime = VSMP_GetCurrentSystemTime(nullptr);
    client->CliInUse = TRUE;
    pAd->ApCfg.ReptCliCount++;
    REPT_MAP_ENTRY *map = &pAd->pRepeaterCliMapPool[cli_idx];
    map->pReptCliEntry = client;
    append_to_hash_chain(&pAd->ReptCliHash[hash_of(addr)], client);
    append_to_hash_chain(&pAd->ReptMapHash[hash_of(station)], map);
}

static void free_repeater_client_slot(VSMP_ADAPTER *pAd, REPT_CLI_ENTRY *client)
{
    const bool listed = remove_from_hash_chain(&pAd->ReptCliHash[hash_of(client->FakeMac)], client);
    remove_from_hash_chain(&pAd->ReptMapHash[hash_of(client->RealMac)], &pAd->pRepeaterCliMapPool[client->CliIdx]);
    if (client->pre_entry_alloc)
        LOG(LOG_CLIENT, LOG_ERROR, "%s():Unexpected condition,check it (pEntry->pre_entry_alloc=%d)",
            "VSMPRemoveRepeaterEntry", client->pre_entry_alloc);
    client->pre_entry_alloc = client->ConnectState = client->bValid = client->CliInUse = FALSE;
    if (listed)
        pAd->ApCfg.ReptCliCount--;
    complete(client->Done);
}

enum class SlotResult { Taken, None, NoAddress };

static SlotResult allocate_repeater_client_slot(VSMP_ADAPTER *pAd, WDEV *link, const u8 *station,
                                                REPT_CLI_ENTRY **client)
{
    BhLock guard{pAd->ReptLock};
    const AP_CFG &ap = pAd->ApCfg;
    // Since the request was queued, the repeater function or the link may have ended. Or another link now forwards the
    // group frames: the host's next packet then requests a client over that other link.
    if (!ap.RepeaterEnable || pAd->ReptExiting || !ap.ApCliTab[link->func_idx % MAX_APCLI_NUM].bValid ||
        another_link_forwards_group_frames(link))
        return SlotResult::None;
    if (ap.ReptCliCount >= pAd->chipCap.max_rept_num) {
        LOG(LOG_CLIENT, LOG_ERROR, " Repeater Client Full !!!");
        return SlotResult::None;
    }
    // A bridge sends the first packet of a host over the links of all cards, and each link has requested a client.
    *client =
        has_repeater_client_on_another_card(pAd, station) ? nullptr : find_free_repeater_client_slot(pAd, station);
    if (!*client)
        return SlotResult::None;
    u8 addr[ADDR_LEN];
    if (!choose_repeater_client_address(pAd, link, station, addr))
        return SlotResult::NoAddress;
    init_repeater_client_slot(pAd, *client, link, station, addr);
    return SlotResult::Taken;
}

static void free_repeater_client(VSMP_ADAPTER *pAd, REPT_CLI_ENTRY *client)
{
    release_repeater_client_timers(client);
    BhLock guard{pAd->ReptLock};
    free_repeater_client_slot(pAd, client);
}

void VSMPInsertRepeaterEntry(VSMP_ADAPTER *pAd, WDEV *link, const u8 *station)
{
    LOG(LOG_CLIENT, LOG_TRACE, "%s.", __func__);
    REPT_CLI_ENTRY *client = nullptr;
    const SlotResult slot = allocate_repeater_client_slot(pAd, link, station, &client);
    // No address is free: the link itself sends the host's packets.
    if (slot == SlotResult::NoAddress)
        InsertIgnoreAsRepeaterEntryTable(pAd, station);
    if (slot != SlotResult::Taken)
        return;
    if (!init_repeater_client_timers(pAd, client) || HcAddRepeaterEntry(link, client->CliIdx) != STATUS_OK)
        return free_repeater_client(pAd, client);
    // Without this entry, the client would receive nothing.
    if (AsicInsertRepeaterEntry(pAd, client->CliIdx, client->FakeMac) != STATUS_OK) {
        HcDelRepeaterEntry(link, client->CliIdx);
        return free_repeater_client(pAd, client);
    }

    APCLI_RESULT request{.ifIndex = link->func_idx, .CliIdx = client->CliIdx};
    os_move_mem(request.Addr, client->FakeMac, ADDR_LEN);
    MlmeEnqueue(pAd, APCLI_CTRL_STATE_MACHINE, APCLI_CTRL_MSG_REPT_CONNECT_REQ, sizeof request, &request,
                link->func_idx);
    MlmeWakeUp(pAd);
}

// --- removing a repeater client ------------------------------------------------------------------------------------
void queue_repeater_client_removal(VSMP_ADAPTER *pAd, REPT_CLI_ENTRY *client)
{
    if (client->RemovalQueued) // a second request could remove the slot's next client
        return;
    client->RemovalQueued = TRUE;
    if (HW_REMOVE_REPT_ENTRY(pAd, client->LinkIdx, client->CliIdx) != STATUS_OK)
        client->RemovalQueued = FALSE; // RepeaterLinkMonitor tries again
}

void VSMPRemoveRepeaterEntry(VSMP_ADAPTER *pAd, u8, u8 cli_idx)
{
    LOG(LOG_CLIENT, LOG_TRACE, " %s.CliIdx=%d", __func__, cli_idx);
    REPT_CLI_ENTRY *client =
        pAd->pRepeaterCliPool && cli_idx < MAX_REPT_CLI_NUM ? &pAd->pRepeaterCliPool[cli_idx] : nullptr;
    if (!client || !client->CliInUse) {
        LOG(LOG_CLIENT, LOG_ERROR, "%s - CliIdx:%d Enable is FALSE already", __func__, cli_idx);
        return;
    }
    LOG(LOG_CLIENT, LOG_TRACE, " %s.CliIdx=%d,orig addr = %pMU,fake addr = %pMU, bandIdx = %d", __func__, cli_idx,
        client->RealMac, client->FakeMac, client->BandIdx);
    AsicRemoveRepeaterEntry(pAd, cli_idx);
    HcDelRepeaterEntry(client->wdev, cli_idx);
    free_repeater_client(pAd, client);
}

void ReptWaitLinkDown(REPT_CLI_ENTRY *client)
{
    constexpr u32 removal_wait_ms = 5000;
    if (client->CliInUse && !wait_for_completion_timeout(client->Done, VSMPMsecsToJiffies(removal_wait_ms)))
        LOG(LOG_CLIENT, LOG_ERROR, "(%s) ApCli Rept[%d] can't done.", __func__, client->CliIdx);
}

void disconnect_repeater_client(VSMP_ADAPTER *pAd, const u8 *station, u32 sub_reason)
{
    const REPT_CLI_ENTRY *client = find_repeater_client(pAd, TRUE, station);
    if (!client)
        return;
    LOG(LOG_CFG, LOG_TRACE, "Delete (%pM) mac repeater entry\n", station);
    request_link_or_client_disconnect(pAd, REPT_PRIV_BASE + client->CliIdx, sub_reason);
}

void disconnect_repeater_client_by_fake_mac(VSMP_ADAPTER *pAd, const u8 *station)
{
    const REPT_CLI_ENTRY *client = find_repeater_client(pAd, FALSE, station);
    if (client && !same_address(client->RealMac, station))
        disconnect_repeater_client(pAd, client->RealMac, APCLI_DISCONNECT_SUB_REMOVE_STA);
}

// --- switching the repeater function on and off --------------------------------------------------------------------
static void create_pools_and_enable_repeater(VSMP_ADAPTER *pAd)
{
    BhLock guard{pAd->ReptLock};
    if (os_alloc_mem(pAd, &pAd->pRepeaterCliPool, MAX_REPT_CLI_NUM * sizeof(REPT_CLI_ENTRY)) != STATUS_OK) {
        LOG(LOG_CLIENT, LOG_ERROR, " Alloc memory for pRepeaterCliPool failed.");
        return;
    }
    if (os_alloc_mem(pAd, &pAd->pRepeaterCliMapPool, MAX_REPT_CLI_NUM * sizeof(REPT_MAP_ENTRY)) != STATUS_OK) {
        LOG(LOG_CLIENT, LOG_ERROR, " Alloc memory for pRepeaterCliMapPool failed.");
        os_free_mem(pAd->pRepeaterCliPool);
        pAd->pRepeaterCliPool = nullptr;
        return;
    }
    os_zero_mem(pAd->pRepeaterCliPool, MAX_REPT_CLI_NUM * sizeof(REPT_CLI_ENTRY));
    os_zero_mem(pAd->pRepeaterCliMapPool, MAX_REPT_CLI_NUM * sizeof(REPT_MAP_ENTRY));
    for (u8 i = 0; i < MAX_REPT_CLI_NUM; i++) {
        REPT_CLI_ENTRY &client = pAd->pRepeaterCliPool[i];
        client.CliIdx = i;
        client.pAd = pAd;
        client.RootWcid = WCID_NONE;
        completion_init(client.Done);
    }
    os_zero_mem(pAd->ReptCliHash, sizeof pAd->ReptCliHash);
    os_zero_mem(pAd->ReptMapHash, sizeof pAd->ReptMapHash);
    os_zero_mem(pAd->ReptIgnore, sizeof pAd->ReptIgnore);
    os_zero_mem(pAd->ReptIgnoreHash, sizeof pAd->ReptIgnoreHash);
    pAd->ReptIgnoreCount = pAd->ApCfg.ReptCliCount = 0;
    pAd->ApCfg.RepeaterEnable = TRUE;
}

void RepeaterCtrlInit(VSMP_ADAPTER *pAd)
{
    if (pAd->ApCfg.RepeaterEnable) {
        LOG(LOG_CLIENT, LOG_ERROR, "%s, wrong State", __func__);
        return;
    }
    BhOff guard; // no packet can request a repeater client before refill_repeater_ignore_table() has run
    create_pools_and_enable_repeater(pAd);
    if (pAd->ApCfg.RepeaterEnable && pAd->ApCfg.ApCliUpCount) // without a link, the next link-up fills the table
        refill_repeater_ignore_table(pAd);
}

static void disconnect_all_repeater_clients(VSMP_ADAPTER *pAd)
{
    const RestartLock turn(pAd);
    for (u32 i = 0; i < MAX_REPT_CLI_NUM; i++) {
        REPT_CLI_ENTRY &client = pAd->pRepeaterCliPool[i];
        if (!client.CliInUse)
            continue;
        completion_init(client.Done);
        if (request_link_or_client_disconnect(pAd, REPT_PRIV_BASE + i, APCLI_DISCONNECT_SUB_APCLI_IF_DOWN))
            ReptWaitLinkDown(&client);
    }
    // Waits until all repeater clients are removed, and the management task no longer uses the pools.
    constexpr u32 longest_ms = 10'000;
    poll_until(longest_ms, [pAd] {
        const bool done = !pAd->ApCfg.ReptCliCount && !pAd->Mlme.bRunning;
        if (!done)
            LOG(LOG_CLIENT, LOG_ERROR, "%s, wait entry to be deleted", "RepeaterCtrlExit");
        return done;
    });
}

void RepeaterCtrlExit(VSMP_ADAPTER *pAd)
{
    if (!pAd->ApCfg.RepeaterEnable) {
        LOG(LOG_CLIENT, LOG_ERROR, "%s, wrong State", __func__);
        return;
    }
    const bool tasks_run = flags_any(&pAd->Flags, fVSMP_ADAPTER_MLME_INITIALIZED);
    pAd->ReptExiting = TRUE; // otherwise the next packet of a host would create a new client
    if (tasks_run)
        disconnect_all_repeater_clients(pAd);
    for (u32 i = 0; i < MAX_REPT_CLI_NUM && !tasks_run; i++)
        release_repeater_client_timers(&pAd->pRepeaterCliPool[i]);

    BhLock guard{pAd->ReptLock};
    pAd->ReptExiting = FALSE;
    // Keeps the pools if a client or the management task still uses them.
    if (tasks_run && (pAd->ApCfg.ReptCliCount || pAd->Mlme.bRunning))
        return;
    pAd->ApCfg.RepeaterEnable = pAd->ApCfg.ReptCliCount = 0;
    os_free_mem(pAd->pRepeaterCliMapPool);
    os_free_mem(pAd->pRepeaterCliPool);
    pAd->pRepeaterCliMapPool = nullptr;
    pAd->pRepeaterCliPool = nullptr;
    os_zero_mem(pAd->ReptCliHash, sizeof pAd->ReptCliHash);
    os_zero_mem(pAd->ReptMapHash, sizeof pAd->ReptMapHash);
}

Status AsicSetReptFuncEnable(VSMP_ADAPTER *pAd, u8 enable)
{
    if (!pAd->archOps.archSetReptFuncEnable) {
        AsicNotSupportFunc(pAd, __func__);
        return STATUS_OK;
    }
    if (!enable)
        RepeaterCtrlExit(pAd);
    else if (!pAd->ApCfg.RepeaterEnable) // RepeaterEnable is TRUE already if the profile enables the repeater
        RepeaterCtrlInit(pAd);
    if (enable && !pAd->ApCfg.RepeaterEnable) // RepeaterCtrlInit() had no memory
        return STATUS_FAIL;
    return pAd->archOps.archSetReptFuncEnable(pAd, enable);
}

// --- maintenance, every 2 s ----------------------------------------------------------------------------------------
void RepeaterLinkMonitor(VSMP_ADAPTER *pAd)
{
    constexpr s32 connect_ticks = 5 * OS_HZ;
    const u32 now = VSMP_GetCurrentSystemTime(nullptr);
    for (u32 i = 0; i < MAX_REPT_CLI_NUM && pAd->ApCfg.RepeaterEnable; i++) {
        REPT_CLI_ENTRY &client = pAd->pRepeaterCliPool[i];
        if (!client.CliInUse)
            continue;
        const auto disconnect = [&](u32 why) { request_link_or_client_disconnect(pAd, REPT_PRIV_BASE + i, why); };
        const bool is_late = !is_authorized(pAd, client) && s32(now - client.CliTriggerTime) > connect_ticks;
        // Disconnects a client if another link forwards the group frames: broadcasts of the client's host would be sent
        // with that link's address, and not with the client's.
        if (another_link_forwards_group_frames(client.wdev))
            disconnect(APCLI_DISCONNECT_SUB_REPT_BIND_OTHER);
        else if (is_late && client.CtrlState == APCLI_LINK_IDLE)
            queue_repeater_client_removal(pAd, &client);
        else if (is_late)
            disconnect(APCLI_DISCONNECT_SUB_REPT_CONNECT_TOO_LONG);
    }
}

static bool is_outside_wanted_network(const APCLI_ENTRY &link)
{
    return link.CtrlState < APCLI_LINK_AUTHENTICATING || link.SsidLen != link.WantedSsidLen ||
           !os_equal_mem(link.Ssid, link.WantedSsid, link.WantedSsidLen);
}

void VSMPRepeaterReconnectionCheck(VSMP_ADAPTER *pAd)
{
    constexpr u32 pause_s = 23; // between two scans of a link
    const AP_CFG &ap = pAd->ApCfg;
    if (!ap.RepeaterEnable || ap.MACRepeaterOuiMode != CLIENT_ADDR_WITH_VENDOR_OUI || ap.ApCliTab[0].ScanPending ||
        ap.ApCliTab[1].ScanPending)
        return;
    for (u32 i = 0; i < MAX_APCLI_NUM; i++) {
        APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[i];
        if (!VsmpOSNetDevIsUp(link.wdev.if_dev) || !may_connect(link))
            continue;
        LOG(LOG_CLIENT, LOG_TRACE, " %s(): i=%d,%d,%d,%d,%d,%d", __func__, i, ScanRunning(pAd),
            link.ApCliAutoConnectRunning, link.AutoConnectMode, link.ScanPending,
            pAd->Mlme.OneSecPeriodicRound % pause_s);
        if (ScanRunning(pAd) || link.ApCliAutoConnectRunning || !link.AutoConnectFlag || !link.WantedSsidLen ||
            !is_outside_wanted_network(link) ||
            (link.ScanTime && VSMP_GetCurrentSystemTime(nullptr) - link.ScanTime <= pause_s * OS_HZ))
            continue;
        LOG(LOG_CLIENT, LOG_TRACE, " %s(): Scan channels for AP (%s)", __func__,
            SSID_TEXT(link.WantedSsid, link.WantedSsidLen).text);
        start_auto_connect_scan(pAd, link); // if no scan can begin now, the next call tries again a second later
    }
}

// --- over which link the stations of a BSS get repeater clients ----------------------------------------------------
void CliLinkMapInit(VSMP_ADAPTER *pAd)
{
    BhLock guard{pAd->ReptLock};
    AP_CFG &ap = pAd->ApCfg;
    for (u32 bss = 0; bss < std::size(pAd->CliLinkMap); bss++) {
        WDEV *wdev = &ap.MBSSID[bss].wdev;
        pAd->CliLinkMap[bss] = {wdev, &ap.ApCliTab[0].wdev};
        for (u32 i = 0; pAd->CommonCfg.dbdc_mode && i < ap.ApCliNum && i < MAX_APCLI_NUM; i++)
            if (wmode_2_rfic(ap.ApCliTab[i].wdev.PhyMode) & wmode_2_rfic(wdev->PhyMode))
                pAd->CliLinkMap[bss].pCliWdev = &ap.ApCliTab[i].wdev;
    }
}

void UpdateMbssCliLinkMap(VSMP_ADAPTER *pAd, u8 bss, WDEV *link, WDEV *mbss)
{
    BhLock guard{pAd->ReptLock};
    if (bss < std::size(pAd->CliLinkMap))
        pAd->CliLinkMap[bss] = {mbss, link};
}
