#include "ql_wifi/embedded/common/interfaces/peer_removal.h"

#include "ql_wifi/embedded/common/interfaces/wifi_sys_records.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys_req.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/start_stop/ser.h"
#include "ql_wifi/embedded/common/transmit/wdev_tx.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/time.h"

#include <algorithm>
#include <utility>

// --- state of the chip and of the band ----------------------------------------------------------------------------
static WcidCounts count_pending_frames_by_wcid(VSMP_ADAPTER *pAd)
{
    BhOff guard;
    WcidCounts all = count_tx_frames_by_wcid(pAd->PktTokenCtrl);
    for (NDIS_PACKET *frame = pAd->FastPathTxMgmtQue.head; frame; frame = frame->next)
        all[packet_control_block(frame).wcid]++;
    return all;
}

// True: the chip can still send to peers of this interface, even if the interface has closed. False: the card is gone
// or the band's radio is off.
static bool can_chip_send_for_wdev(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return !flags_any(&pAd->Flags, fVSMP_ADAPTER_GONE) && !HcIsRadioOff(pAd, wdev);
}

// True: the band sends no data at present, because of a channel switch (for example after radar) or a scan of another
// channel.
static bool is_band_tx_interrupted(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return is_tx_paused_by_csa_or_cac(pAd, wdev) || pAd->LastSwitch[HcGetBandByWdev(wdev)].bScan;
}

// --- peers that leave ---------------------------------------------------------------------------------------------
// Returns the first leaving peer for which is(peer) is true, or null. The caller holds info.lock.
template <class Is>
static PEER_REMOVAL *find_peer_removal(WIFISYS_INFO &info, Is is)
{
    if (!info.PeerRemovalNum)
        return nullptr;
    for (PEER_REMOVAL &peer : info.PeerRemovals)
        if (peer.End.pWdev && is(peer))
            return &peer;
    return nullptr;
}

template <class Do>
static void each_peer_removal(VSMP_ADAPTER *pAd, Do look)
{
    BhLock guard{pAd->WifiSysInfo.lock};
    find_peer_removal(pAd->WifiSysInfo, [&](PEER_REMOVAL &peer) { return look(peer), false; });
}

template <class Is>
static bool any_peer_removal(VSMP_ADAPTER *pAd, Is is)
{
    BhLock guard{pAd->WifiSysInfo.lock};
    return find_peer_removal(pAd->WifiSysInfo, is);
}

template <class Is>
static bool pop_peer_removal(VSMP_ADAPTER *pAd, Is is, WIFISYS_REQ *end)
{
    WIFISYS_INFO &info = pAd->WifiSysInfo;
    BhLock guard{info.lock};
    PEER_REMOVAL *peer = find_peer_removal(info, is);
    if (!peer)
        return false;
    *end = peer->End;
    os_zero_mem(peer, sizeof *peer);
    info.PeerRemovalNum--;
    return true;
}

static void delete_station_record(VSMP_ADAPTER *pAd, const WIFISYS_REQ &end)
{
    detach_tx_tokens_from_wcid(pAd->PktTokenCtrl, u8(end.StaRec.WlanIdx));
    HW_WIFISYS_PEER_LINKDOWN(pAd, &end);
}

// Deletes the chip's records of all leaving peers for which is(peer) is true.
template <class Is>
static void finish_peer_removals(VSMP_ADAPTER *pAd, Is is)
{
    WIFISYS_REQ end;
    while (pop_peer_removal(pAd, is, &end))
        delete_station_record(pAd, end);
}

// Deletes the chip's record of a peer. If the chip still has frames for the peer, or recovers from an error and would
// miss the command, the record first waits in PeerRemovals. It never waits if the card is gone or the radio is off.
void delete_station_record_after_tx(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, const WIFISYS_REQ &end)
{
    if (!can_chip_send_for_wdev(pAd, entry->wdev) ||
        (!count_pending_frames_by_wcid(pAd)[entry->wcid] && IsErrRecoveryInIdleStat(pAd)))
        return delete_station_record(pAd, end);
    WIFISYS_INFO &info = pAd->WifiSysInfo;
    BhLock guard{info.lock};
    PEER_REMOVAL &peer = info.PeerRemovals[entry->wcid];
    peer.End = end;
    os_move_mem(peer.Addr, entry->Addr, ADDR_LEN);
    peer.ReptCliIdx = entry->ReptCliIdx;
    peer.HasKey = entry->SecConfig.KeysSent != 0;
    info.PeerRemovalNum++;
}

void finish_due_peer_removals(VSMP_ADAPTER *pAd)
{
    constexpr u16 longest_ticks = 50;
    if (!pAd->WifiSysInfo.PeerRemovalNum || !IsErrRecoveryInIdleStat(pAd))
        return;
    const WcidCounts pending_by_wcid = count_pending_frames_by_wcid(pAd);
    each_peer_removal(pAd, [&](PEER_REMOVAL &peer) {
        const u16 before = std::exchange(peer.Frames, pending_by_wcid[peer.End.StaRec.WlanIdx]);
        if (peer.Frames < before) // the chip still sends frames, even if slowly, so the wait starts again
            peer.Ticks = 0;
        else
            peer.Ticks += !is_band_tx_interrupted(pAd, peer.End.pWdev);
    });
    finish_peer_removals(pAd, [&](const PEER_REMOVAL &peer) {
        return !pending_by_wcid[peer.End.StaRec.WlanIdx] || peer.Ticks >= longest_ticks ||
               !can_chip_send_for_wdev(pAd, peer.End.pWdev);
    });
}

// --- networks that close ------------------------------------------------------------------------------------------
void wait_for_tx_and_finish_removals(VSMP_ADAPTER *pAd, u32 interfaces)
{
    constexpr u32 longest = 1 * OS_HZ, longest_stall = 3 * OS_HZ, step_ms = 5;
    const auto closes = [&](const WDEV *wdev) {
        return wdev && interface_bit(wdev) & interfaces && can_chip_send_for_wdev(pAd, wdev) &&
               !is_band_tx_interrupted(pAd, wdev);
    };
    const auto stations_wait = [&] {
        const WcidCounts pending_by_wcid = count_pending_frames_by_wcid(pAd);
        return any_peer_removal(pAd, [&](const PEER_REMOVAL &peer) {
            return !peer.Awaited && pending_by_wcid[peer.End.StaRec.WlanIdx] && closes(peer.End.pWdev);
        });
    };
    const auto count_group_frames = [&] {
        const WcidCounts pending_by_wcid = count_pending_frames_by_wcid(pAd);
        u32 count = 0;
        for (const WDEV *wdev : pAd->wdev_list)
            count += closes(wdev) ? pending_by_wcid[wdev->tr_tb_idx] : 0;
        return count;
    };
    const u32 begin = VSMP_GetCurrentSystemTick(nullptr);
    u32 group_frames = count_group_frames(), now = begin, last_sent = begin;
    while ((now - begin < longest && stations_wait()) || (now - last_sent < longest_stall && group_frames)) {
        msleep(step_ms);
        now = VSMP_GetCurrentSystemTick(nullptr);
        if (const u32 before = std::exchange(group_frames, count_group_frames()); group_frames < before)
            last_sent = now; // the wait starts again
    }
    each_peer_removal(pAd, [&](PEER_REMOVAL &peer) { peer.Awaited |= closes(peer.End.pWdev); });
    finish_due_peer_removals(pAd); // the caller ends the BSSs next, and their stations' records have to end first
}

// --- peers that join again ----------------------------------------------------------------------------------------
bool cancel_peer_removal(VSMP_ADAPTER *pAd, const u8 *addr, const WDEV *wdev, u8 cli_idx, u8 *wcid)
{
    const auto is_same = [&](const PEER_REMOVAL &peer) {
        return peer.End.pWdev == wdev && peer.ReptCliIdx == cli_idx && os_equal_mem(peer.Addr, addr, ADDR_LEN);
    };
    const auto may_resume =
        // PeerRemovals lists a peer before the driver has deleted the peer's station entry. The peer can't join again
        // until this entry is free.
        [&](const PEER_REMOVAL &peer) {
            const bool has_left = pAd->MacTab.Content[peer.End.StaRec.WlanIdx].EntryType == ENTRY_TYPE_FREE;
            return is_same(peer) && has_left && !(peer.HasKey && wdev->SecConfig.PairwiseCipher & CIPHER_NONE);
        };
    WIFISYS_REQ end;
    *wcid = WCID_NONE;
    if (!pop_peer_removal(pAd, may_resume, &end))
        return !any_peer_removal(pAd, is_same);
    WIFISYS_STA_REC &record = end.StaRec;
    *wcid = record.WlanIdx;
    // the firmware still has this record: without the driver's copy, nobody would delete it when the peer leaves
    if (record.EnableFeature) {
        record.ConnectionState = STA_REC_STATE_CONNECT;
        WifiSysAddStaRec(pAd, &pAd->MacTab.tr_entry[record.WlanIdx], record);
    }
    return true;
}

// --- free WCIDs for new stations ----------------------------------------------------------------------------------
// Never chooses a peer with a key, because the chip would send the peer's remaining frames unencrypted. An attacker
// could cause this: any device can disconnect a station by a forged frame, and fill the station table.
bool finish_oldest_keyless_removal(VSMP_ADAPTER *pAd)
{
    const PEER_REMOVAL *longest = nullptr;
    each_peer_removal(pAd, [&](const PEER_REMOVAL &peer) {
        if (!peer.HasKey && (!longest || peer.Ticks > longest->Ticks))
            longest = &peer;
    });
    finish_peer_removals(pAd, [longest](const PEER_REMOVAL &peer) { return &peer == longest; });
    return longest;
}
