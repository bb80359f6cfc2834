#include "ql_wifi/hw_ctrl/links/leaving.h"

#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/transmit/fast_path.h"
#include "ql_wifi/embedded/common/transmit/wdev_tx.h"
#include "ql_wifi/hw_ctrl/access/ser.h"
#include "ql_wifi/hw_ctrl/links/wifi_sys_req.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/test_mode/ate.h"

#include <algorithm>
#include <utility>

// --- what the chip has --------------------------------------------------------------------------------------------
static WcidCounts receivers(VSMP_ADAPTER *pAd)
{
    BhOff guard;
    WcidCounts all = cut_through_tx_receivers(pAd->PktTokenCtrl);
    for (NDIS_PACKET *farewell = pAd->FastPathTxMgmtQue.head; farewell; farewell = farewell->next)
        all[packet_marks(farewell).wcid]++;
    return all;
}

// Without card or radio nothing leaves any more. A network has closed, and its band may go on.
static bool can_be_told(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return !flags_any(&pAd->Flags, fVSMP_ADAPTER_GONE) && !HcIsBandOff(pAd, wdev);
}

// Radar has silenced the band: what is for them waits in the chip. A test in the factory ends that.
static bool is_silent(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return leaves_channel(pAd, wdev) && !ate_running(pAd);
}

static bool is_away(const VSMP_ADAPTER *pAd, const WDEV *wdev) // its radio, for a survey
{
    return pAd->LastSwitch[HcGetBandByWdev(wdev)].bScan && !ate_running(pAd);
}

// --- who leaves ---------------------------------------------------------------------------------------------------
// The first that it is true of; the lock is held. Null: nobody.
template <class Is>
static LEAVING *find_leaving(WIFISYS_INFO &info, Is is)
{
    if (!info.LeavingNum)
        return nullptr;
    for (LEAVING &peer : info.Leaving)
        if (peer.End.pWdev && is(peer))
            return &peer;
    return nullptr;
}

template <class Do>
static void each_leaving(VSMP_ADAPTER *pAd, Do look)
{
    BhLock guard{pAd->WifiSysInfo.lock};
    find_leaving(pAd->WifiSysInfo, [&](LEAVING &peer) { return look(peer), false; });
}

template <class Is>
static bool anybody_leaving(VSMP_ADAPTER *pAd, Is is)
{
    BhLock guard{pAd->WifiSysInfo.lock};
    return find_leaving(pAd->WifiSysInfo, is);
}

template <class Is>
static bool take_leaving(VSMP_ADAPTER *pAd, Is is, WIFISYS_REQ *end)
{
    WIFISYS_INFO &info = pAd->WifiSysInfo;
    BhLock guard{info.lock};
    LEAVING *peer = find_leaving(info, is);
    if (!peer)
        return false;
    *end = peer->End;
    os_zero_mem(peer, sizeof *peer);
    info.LeavingNum--;
    return true;
}

static void end_record(VSMP_ADAPTER *pAd, const WIFISYS_REQ &end)
{
    cut_through_tx_disown(pAd->PktTokenCtrl, u8(end.StaRec.WlanIdx));
    may_fail(HW_WIFISYS_PEER_LINKDOWN(pAd, &end)); // whoever has its place next is told anew
}

// All that it is true of.
template <class Is>
static void end_leaving(VSMP_ADAPTER *pAd, Is is)
{
    WIFISYS_REQ end;
    while (take_leaving(pAd, is, &end)) {
        fast_path_strip(pAd, u8(end.StaRec.WlanIdx));
        end_record(pAd, end);
    }
}

// The chip may still have frames for whoever leaves: his record and his key stay until it has returned them. Or it
// recovers from an error and hears nobody.
void end_record_of(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, const WIFISYS_REQ &end)
{
    if (!can_be_told(pAd, entry->wdev) || (!receivers(pAd)[entry->wcid] && IsErrRecoveryInIdleStat(pAd)))
        return end_record(pAd, end);
    WIFISYS_INFO &info = pAd->WifiSysInfo;
    BhLock guard{info.lock};
    LEAVING &peer = info.Leaving[entry->wcid];
    peer.End = end;
    os_move_mem(peer.Addr, entry->Addr, ADDR_LEN);
    peer.ReptCliIdx = entry->ReptCliIdx;
    peer.HasKey = entry->SecConfig.KeysSent != 0;
    info.LeavingNum++;
}

void look_after_leaving(VSMP_ADAPTER *pAd)
{
    constexpr u16 longest_ticks = 50;
    if (!pAd->WifiSysInfo.LeavingNum || !IsErrRecoveryInIdleStat(pAd))
        return;
    const WcidCounts waited_for = receivers(pAd);
    each_leaving(pAd, [&](LEAVING &peer) {
        const u16 before = std::exchange(peer.Frames, waited_for[peer.End.StaRec.WlanIdx]);
        if (peer.Frames < before) // whoever hears slowly needs his time
            peer.Ticks = 0;
        else
            peer.Ticks += !is_silent(pAd, peer.End.pWdev) && !is_away(pAd, peer.End.pWdev);
    });
    end_leaving(pAd, [&](const LEAVING &peer) {
        return !waited_for[peer.End.StaRec.WlanIdx] || peer.Ticks >= longest_ticks || !can_be_told(pAd, peer.End.pWdev);
    });
}

// --- all of a network ---------------------------------------------------------------------------------------------
void see_off(VSMP_ADAPTER *pAd, u32 interfaces)
{
    constexpr u32 longest_ms = 3000, longest_pause_ms = 1000, step_ms = 5;
    const auto closes = [&](const WDEV *wdev) {
        return wdev && interface_bit(wdev) & interfaces && !is_silent(pAd, wdev) && !is_away(pAd, wdev);
    };
    const auto frames_left = [&] {
        const WcidCounts waited_for = receivers(pAd);
        const auto of = [&](const WDEV *wdev, u8 wcid) {
            return closes(wdev) && can_be_told(pAd, wdev) ? u32(waited_for[wcid]) : 0;
        };
        u32 sum = 0;
        each_leaving(
            pAd, [&](const LEAVING &peer) { sum += peer.Awaited ? 0 : of(peer.End.pWdev, peer.End.StaRec.WlanIdx); });
        for (const WDEV *wdev : pAd->wdev_list)
            sum += wdev ? of(wdev, wdev->tr_tb_idx) : 0;
        return sum;
    };
    u32 left = frames_left();
    for (u32 ms = 0, pause_ms = 0; left && ms < longest_ms && pause_ms < longest_pause_ms; ms += step_ms) {
        msleep(step_ms);
        const u32 before = std::exchange(left, frames_left());
        pause_ms = left < before ? 0 : pause_ms + step_ms;
    }
    outlast_recovery(pAd);
    const WcidCounts waited_for = receivers(pAd);
    end_leaving(pAd, [&](LEAVING &peer) {
        constexpr u16 lately_ticks = 5;
        if (!closes(peer.End.pWdev))
            return false;
        peer.Awaited = TRUE; // a restart looks several times
        const bool still_hears = peer.HasKey && waited_for[peer.End.StaRec.WlanIdx] && peer.Ticks < lately_ticks;
        return !still_hears && IsErrRecoveryInIdleStat(pAd);
    });
    if (left) // for a group, whose key goes next
        for (const WDEV *wdev : pAd->wdev_list)
            if (closes(wdev))
                fast_path_strip(pAd, wdev->tr_tb_idx);
}

// --- room for others ----------------------------------------------------------------------------------------------
bool end_last_stay(VSMP_ADAPTER *pAd, const u8 *addr, const WDEV *wdev, u8 cli_idx)
{
    constexpr u32 longest_ms = 50;
    const auto is_he = [&](const LEAVING &peer) {
        return peer.End.pWdev == wdev && peer.ReptCliIdx == cli_idx && os_equal_mem(peer.Addr, addr, ADDR_LEN);
    };
    // A station's without a key may as well reach it in its new stay. Those over a link name their WCID.
    const bool is_station = wdev && wdev->wdev_type == WDEV_TYPE_AP;
    const auto has_frames = [&] {
        const WcidCounts waited_for = receivers(pAd);
        return anybody_leaving(pAd, [&](const LEAVING &peer) {
            return is_he(peer) && (peer.HasKey || !is_station) && waited_for[peer.End.StaRec.WlanIdx];
        });
    };
    // Once is enough: whoever asks on and on in a sleeper's name must not hold up everybody else.
    const bool waits =
        anybody_leaving(pAd, [&](LEAVING &peer) { return is_he(peer) && !std::exchange(peer.Awaited, u8(TRUE)); });
    for (u32 ms = 0; waits && ms < longest_ms && has_frames(); ms++)
        msleep(1);
    if (has_frames() && can_be_told(pAd, wdev))
        return false;
    end_leaving(pAd, is_he);
    return true;
}

// Anybody can fill the table, and say farewell in the name of somebody whose frames are on their way: whoever has a key
// keeps it until they are out.
bool end_longest_leaving(VSMP_ADAPTER *pAd)
{
    const LEAVING *longest = nullptr;
    each_leaving(pAd, [&](const LEAVING &peer) {
        if (!peer.HasKey && (!longest || peer.Ticks > longest->Ticks))
            longest = &peer;
    });
    end_leaving(pAd, [longest](const LEAVING &peer) { return &peer == longest; });
    return longest;
}
