#include "ql_wifi/embedded/common/wps/wsc_peers.h"

#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/common/frames/frame_header.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_tlv.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

#include <algorithm>

static constexpr u32 PEER_EXPIRY_TICKS = 30 * OS_HZ, PBC_EXPIRY_TICKS = 120 * OS_HZ, PBC_STATIONS_MAX = 4;

// --- which station may begin a WPS exchange --------------------------------------------------------------------------
bool is_wps_exchange_running(const WSC_CTRL &wsc)
{
    return (wsc.EapolTimerRunning || wsc.M2DTimerRunning) && !is_zero_addr(wsc.EntryAddr);
}

bool is_enrollee_of_external_registrar(const WSC_CTRL &wsc)
{
    return wsc.WscActionMode == WSC_ENROLLEE && wsc.WscUseUPnP;
}

bool may_begin_wps_exchange(const WSC_CTRL &wsc, const u8 *addr)
{
    return !is_wps_exchange_running(wsc) || os_equal_mem(wsc.EntryAddr, addr, ADDR_LEN);
}

// --- helpers for both lists. The caller disables softirqs, because WPS timers clear one of the lists -----------------
static WSC_PEER_ENTRY *end_of(WSC_PEER_LIST &list) { return list.Entry + list.Num; }

static WSC_PEER_ENTRY *find_peer_entry_or_end(WSC_PEER_LIST &list, const u8 *mac)
{
    return std::find_if(list.Entry, end_of(list),
                        [mac](const WSC_PEER_ENTRY &entry) { return os_equal_mem(entry.MacAddr, mac, ADDR_LEN); });
}

template <class Test>
static void remove_peers_if(WSC_PEER_LIST &list, Test test)
{
    list.Num = u8(std::remove_if(list.Entry, end_of(list), test) - list.Entry);
}

static void remove_expired_peers(WSC_PEER_LIST &list, u32 ticks)
{
    const u32 now = VSMP_GetCurrentSystemTime(nullptr);
    remove_peers_if(list, [now, ticks](const WSC_PEER_ENTRY &entry) { return now - entry.Time > ticks; });
}

static void insert_or_renew_wps_peer(WSC_PEER_LIST &list, const u8 *mac, u32 ticks, u32 most)
{
    remove_expired_peers(list, ticks);
    WSC_PEER_ENTRY *entry = find_peer_entry_or_end(list, mac);
    if (entry == end_of(list)) {
        if (list.Num >= most)
            return;
        list.Num++;
        os_move_mem(entry->MacAddr, mac, ADDR_LEN);
    }
    entry->Time = VSMP_GetCurrentSystemTime(nullptr);
}

// --- stations that use a PIN -----------------------------------------------------------------------------------------
void WscInsertPeerEntryByMAC(VSMP_ADAPTER *, WSC_PEER_LIST *list, const u8 *mac)
{
    const BhOff off;
    insert_or_renew_wps_peer(*list, mac, PEER_EXPIRY_TICKS, std::size(list->Entry));
}

void WscDelListEntryByMAC(VSMP_ADAPTER *, WSC_PEER_LIST *list, const u8 *mac)
{
    const BhOff off;
    remove_peers_if(*list, [mac](const WSC_PEER_ENTRY &entry) { return os_equal_mem(entry.MacAddr, mac, ADDR_LEN); });
    LOG(LOG_CFG, LOG_TRACE, "WscDelListEntryByMAC : pMacAddr = %pMU\n", mac);
}

void WscClearPeerList(VSMP_ADAPTER *, WSC_PEER_LIST *list)
{
    const BhOff off;
    os_zero_mem(list, sizeof *list);
}

void WscMaintainPeerList(VSMP_ADAPTER *, WSC_CTRL *wsc)
{
    const BhOff off;
    remove_expired_peers(wsc->WscPeerList, PEER_EXPIRY_TICKS);
}

// --- stations whose push button was pressed --------------------------------------------------------------------------
void WscPBC_DPID_FromSTA(VSMP_ADAPTER *pAd, const u8 *mac)
{
    const BhOff off;
    insert_or_renew_wps_peer(pAd->WscPBCStations, mac, PBC_EXPIRY_TICKS, PBC_STATIONS_MAX);
}

bool has_pbc_station(VSMP_ADAPTER *pAd)
{
    const BhOff off;
    remove_expired_peers(pAd->WscPBCStations, PBC_EXPIRY_TICKS);
    return pAd->WscPBCStations.Num;
}

void WscPBCSessionOverlapCheck(VSMP_ADAPTER *pAd)
{
    const BhOff off;
    remove_expired_peers(pAd->WscPBCStations, PBC_EXPIRY_TICKS);
    pAd->WscPBCOverlap = pAd->WscPBCStations.Num >= 2;
    LOG(LOG_CFG, LOG_TRACE, "WscPBCSessionOverlapCheck : WscPBCStaProbeCount = %d\n", pAd->WscPBCStations.Num);
}

// --- WPS elements in probe requests ----------------------------------------------------------------------------------
static void add_probing_wps_station(VSMP_ADAPTER *pAd, const u8 *bssid, const u8 *mac)
{
    for (MBSS_ENTRY &bss : bss_list(pAd)) {
        WSC_CTRL &wsc = bss.WscControl;
        if (!os_equal_mem(bss.wdev.bssid, bssid, ADDR_LEN))
            continue;
        if (!(wsc.bWscTrigger && wsc.WscMode == WSC_PBC_MODE))
            WscInsertPeerEntryByMAC(pAd, &wsc.WscPeerList, mac);
        return;
    }
}

void WscCheckPeerDPID(VSMP_ADAPTER *pAd, const u8 *frame, std::span<const u8> element)
{
    // "vendor" is the length of OUI and type in the element. "to" and "from" are the offsets of addresses 1 and 2 in
    // the frame.
    constexpr u32 vendor = 4, to = 4, from = 10;
    // Ignores the requests of our own client links. Otherwise, a link would count as a second device whose push button
    // was pressed.
    if (element.size() <= vendor || is_local_netdev_address(frame + from))
        return;
    element = element.subspan(vendor);
    for (ATTRIBUTE attribute; next_wsc_attribute(element, &attribute);) {
        if (attribute.type != WSC_ID_DEVICE_PWD_ID || attribute.value.size() != sizeof(be16))
            continue;
        const u32 id = attribute.number();
        if (id == WSC_DPID_PBC) {
            WscPBC_DPID_FromSTA(pAd, frame + from);
            hex_dump("PBC STA:", frame + from, ADDR_LEN);
        } else if (id == WSC_DPID_PIN) {
            add_probing_wps_station(pAd, frame + to, frame + from);
        } else {
            LOG(LOG_CFG, LOG_TRACE, "%s : DevicePasswordID = 0x%04x\n", __func__, id);
        }
    }
}

// --- command "WscPeerList" -------------------------------------------------------------------------------------------
bool WscApShowPeerList(VSMP_ADAPTER *pAd, char *)
{
    for (MBSS_ENTRY &bss : bss_list(pAd)) {
        WSC_CTRL &wsc = bss.WscControl;
        const BhOff off;
        if (wsc.WscPeerList.Num == 0)
            continue;
        WscMaintainPeerList(pAd, &wsc);
        for (const WSC_PEER_ENTRY &peer : std::span(wsc.WscPeerList.Entry, wsc.WscPeerList.Num)) {
            log_args<log_line>(LOG_ANY, LOG_OFF, "MAC:%pM\tReveive Time:%lu\n", peer.MacAddr, peer.Time);
        }
    }
    log_args<log_line>(LOG_ANY, LOG_OFF, "\n");
    return true;
}

static constexpr PRIV_CMD_ENTRY kShow[] = {{"WscPeerList", WscApShowPeerList}};
const COMMAND_FILE wsc_peers_cmds{.show = kShow};
