#include "ql_wifi/embedded/common/beacon/bcn.h"

#include "ql_wifi/embedded/common/interfaces/table_dump.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/start_stop/ser.h"
#include "ql_wifi/embedded/common/tasks/irq.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mac/mib.h"
#include "ql_wifi/mac/ple_print.h"
#include "ql_wifi/mcu/cmd_debug.h"
#include "ql_wifi/mcu/fw_debugger.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/ate.h"

#include <utility>

static constexpr u8 TO_N9 = 0, TO_CR4 = 2;
static constexpr u32 LOG_TO_HOST = 2;

// --- missing beacons ------------------------------------------------------------------------------------------------
static bool is_beacon_check_due(const VSMP_ADAPTER *pAd, u8 band)
{
    constexpr u32 ticks = 25; // periods of 100 ms
    return pAd->Mlme.PeriodicRound % ticks == 0 && band < HDEV_BAND_NUM && IsErrRecoveryInIdleStat(pAd) &&
           !pAd->bBssCoexScanning && !ate_running(pAd) && pAd->Dot11_H.RDMode != RD_SILENCE_MODE &&
           flags_any(&pAd->Flags, fVSMP_ADAPTER_MLME_INITIALIZED);
}

static const WDEV *find_beaconing_interface(VSMP_ADAPTER *pAd, u8 band)
{
    for (const WDEV *wdev : pAd->wdev_list)
        if (wdev && HcGetBandByChannel(pAd, wdev->channel) == band &&
            wdev->bss_info_argument.State == BSS_INFO_STATE_ACTIVE_ACKED && wdev->bcn_buf.bBcnSntReq)
            return wdev;
    return nullptr;
}

static void handle_beacon_miss(VSMP_ADAPTER *pAd, u8 band, const char *name, u32 misses)
{
    constexpr u32 often = 8, firmware_log_at_miss = 10;
    const u32 seconds = misses / 2 * 5;
    if (misses <= often && misses % 2 == 0)
        LOG(LOG_ANY, LOG_ERROR, "%s: no bcn occurs within %d sec for band %d(%s)!!\ndebug info dump as below:\n\n",
            "BcnCheck", seconds, band, name);
    if (misses > often && misses % 12 == 0)
        LOG(LOG_ANY, LOG_ERROR, "%s: no bcn still occur within %d sec for band %d(%s)!!\n", "BcnCheck", seconds, band,
            name);
    if (misses == firmware_log_at_miss)
        // Switches off the N9 firmware's log to the host. If this fails, the log only continues.
        ignore_failure(QlCmdFwLog2Host(pAd, TO_N9, 0));
}

// --- periodic check -------------------------------------------------------------------------------------------------
void BcnCheck(VSMP_ADAPTER *pAd, u8 band)
{
    if (!is_beacon_check_due(pAd, band))
        return;
    const WDEV *wdev = find_beaconing_interface(pAd, band);
    if (!wdev || IsHcRadioCurStatOffByChannel(pAd, wdev->channel) ||
        flags_any(&pAd->Flags, fVSMP_ADAPTER_HALT_IN_PROGRESS | fVSMP_ADAPTER_SCAN_IN_PROGRESS))
        return;

    const char *name = VsmpOsGetNetDevName(wdev->if_dev);
    BCN_WATCH &watch = pAd->BcnWatch[band];
    const u32 before = std::exchange(watch.SentCountAtCheck, update_sent_beacon_total(pAd, band));
    if (watch.SentCountAtCheck == before) {
        handle_beacon_miss(pAd, band, name, ++watch.MissCount);
        return;
    }
    if (watch.MissCount >= 2)
        LOG(LOG_ANY, LOG_ERROR, "%s: bcn recover for band %d(%s)!!\ndebug info dump as below:\n\n", __func__, band,
            name);
    watch.MissCount = 0;
}

// --- debug output for missing beacons -------------------------------------------------------------------------------
struct WATCHED_REGISTER {
    const char *text;
    u32 address;
};
static constexpr WATCHED_REGISTER kRegisters[] = {
    {"ARB_BFCR(0x820f3190)=0x%08x\n", 0x820F3190},
    {"LPON_T0STR(0x820fb028)=0x%08x\n", 0x820FB028},
};
static constexpr u32 ARBITER_FIRST = 0x820F3100, ARBITER_LAST = 0x820F3154;

static u32 read_mac_register(VSMP_ADAPTER *pAd, u32 address)
{
    return ql_mac_cr_range_mapping(pAd, &address) ? reg_read(pAd, address) : 0;
}

void dump_bcn_debug_info(VSMP_ADAPTER *pAd, u32 band)
{
    dump_dmac_mib_info(pAd, band ? "1" : "0");
    PdmaInfoDump(pAd);
    dump_dmac_pse_info(pAd);
    if (pAd->PktTokenCtrl)
        dump_ct_token_list(pAd->PktTokenCtrl, 1);
    Show_MibBucket_Proc(pAd, nullptr);
    for (const WATCHED_REGISTER &row : kRegisters)
        LOG(LOG_ANY, LOG_OFF, row.text, read_mac_register(pAd, row.address));
    for (u32 address = ARBITER_FIRST; address <= ARBITER_LAST; address += 4)
        LOG(LOG_ANY, LOG_OFF, "(0x%08x)=0x%08x\n", address, read_mac_register(pAd, address));
    show_trinfo_proc(pAd, nullptr);
    ShowPLEInfo(pAd, nullptr);
    show_tpinfo_proc(pAd, nullptr);
    VSMPHandleInterruptSerDump(pAd);
    LOG(LOG_ANY, LOG_OFF, "CR4 heart beat status (0x80200)=0x%08x\n", reg_read(pAd, 0x80200));
    ignore_failure(QlCmdFwLog2Host(pAd, TO_CR4, LOG_TO_HOST));
}
