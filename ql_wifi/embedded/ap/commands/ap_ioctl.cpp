#include "ql_wifi/embedded/ap/commands/ap_ioctl.h"

#include "ql_wifi/embedded/ap/ap_mbss.h"
#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/commands/priv_cmd.h"
#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/user.h"
#include "ql_wifi/records/adapter.h"

static int ignore_ioctl(VSMP_ADAPTER *, const IOCTL_CALL &) { return 0; }
static int run_priv_set_command(VSMP_ADAPTER *pAd, const IOCTL_CALL &call) { return VSMPAPPrivIoctlSet(pAd, call.req); }
static int run_priv_show_command(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    return VSMPAPPrivIoctlShow(pAd, call.req);
}

static int select_ioctl_target(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    auto *query = static_cast<IOCTL_TARGET_QUERY *>(call.data);
    query->status = VSMP_AP_IoctlPrepare(pAd, query);
    return query->status ? 1 : 0;
}

// Allows the main BSS to send beacons, and starts the BSS if the card is already running. Otherwise the chip's bring-up
// starts it.
static int open_main_bss(VSMP_ADAPTER *pAd, const IOCTL_CALL &)
{
    pAd->ApCfg.MBSSID[0].wdev.allow_beacon = TRUE;
    if (pAd->VirtualIfCnt != 0)
        open_bss_on_running_card(pAd, 0);
    LOG(LOG_OS, LOG_TRACE, "AP interface up for vn_%x\n", 0);
    return 0;
}

// --- additional BSSs and beacons ------------------------------------------------------------------------------------
static int create_bss_devices(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    MBSS_Init(pAd, static_cast<const NET_DEV_HOOK *>(call.data));
    return 0;
}
static int remove_bss_devices(VSMP_ADAPTER *pAd, const IOCTL_CALL &)
{
    MBSS_Remove(pAd);
    return 0;
}
template <Status (*Action)(NetDevice *)>
static int run_net_device_action(VSMP_ADAPTER *, const IOCTL_CALL &call)
{
    return Action(static_cast<NetDevice *>(call.data));
}

static int update_all_beacons(VSMP_ADAPTER *pAd, const IOCTL_CALL &)
{
    UpdateBeaconHandler(pAd, nullptr, BCN_REASON_PERIODIC);
    return 0;
}

// --- addresses and SSIDs --------------------------------------------------------------------------------------------
// Null: the request's interface is not a connected client link
static const APCLI_ENTRY *connected_link_of_request(VSMP_ADAPTER *pAd)
{
    const APCLI_ENTRY *link = link_of_request(pAd);
    return link && link->bValid ? link : nullptr;
}

static const u8 *bssid_of_request(VSMP_ADAPTER *pAd) // null: the request's interface is not a BSS
{
    const MBSS_ENTRY *bss = bss_of_request(pAd);
    return bss ? bss->wdev.bssid : nullptr;
}

static int query_ap_address(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    auto *addr = static_cast<u8 *>(call.data);
    os_zero_mem(addr, ADDR_LEN);
    const u8 *from = nullptr;
    if (call.extra == IOCTL_IF_TYPE_APCLI) {
        const APCLI_ENTRY *link = connected_link_of_request(pAd);
        const MAC_TABLE_ENTRY *root = link ? root_ap_of(pAd, *link) : nullptr;
        if (!root)
            return 0;
        from = root->Addr;
    } else {
        from = bssid_of_request(pAd);
    }
    if (from)
        os_move_mem(addr, from, ADDR_LEN);
    LOG(LOG_CFG, LOG_TRACE, "IOCTL::SIOCGIWAP(=%pM)\n", addr);
    return 0;
}

static int query_hardware_address(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    const u8 *bssid = bssid_of_request(pAd);
    return !bssid || copy_to_user(call.req->pointer, bssid, ADDR_LEN) ? 0 : -T_EFAULT;
}

static int query_ssid(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    auto *req = static_cast<SSID_REQ *>(call.data);
    req->ssid = nullptr;
    req->length = 0;
    if (req->priv_flags == IOCTL_IF_TYPE_APCLI) {
        if (const APCLI_ENTRY *link = connected_link_of_request(pAd)) {
            req->ssid = link->Ssid;
            req->length = link->SsidLen;
        }
    } else if (req->index < MAX_MBSSID_NUM) {
        req->ssid = pAd->ApCfg.MBSSID[req->index].Ssid;
        req->length = pAd->ApCfg.MBSSID[req->index].SsidLen;
    }
    return 0;
}

static constexpr IOCTL_CODE_ROW kCodes[] = {
    {CMD_VSPRIV_IOCTL_BBP, ignore_ioctl},
    {CMD_VSPRIV_IOCTL_RF, ignore_ioctl},
    {CMD_VSPRIV_IOCTL_PRIV_SET, run_priv_set_command},
    {CMD_VSPRIV_IOCTL_PRIV_SHOW, run_priv_show_command},
    {CMD_VSPRIV_IOCTL_AP_BEACON_UPDATE, update_all_beacons},
    {CMD_VSPRIV_IOCTL_MBSS_OPEN, run_net_device_action<MBSS_Open>},
    {CMD_VSPRIV_IOCTL_MBSS_CLOSE, run_net_device_action<MBSS_Close>},
    {CMD_VSPRIV_IOCTL_MBSS_INIT, create_bss_devices},
    {CMD_VSPRIV_IOCTL_MBSS_REMOVE, remove_bss_devices},
    {CMD_VSPRIV_IOCTL_MBSS_CR_ENABLE, run_net_device_action<ext_mbss_hw_cr_enable>},
    {CMD_VSPRIV_IOCTL_MBSS_CR_DISABLE, run_net_device_action<ext_mbss_hw_cr_disable>},
    {CMD_VSPRIV_IOCTL_MAIN_OPEN, open_main_bss},
    {CMD_VSPRIV_IOCTL_PREPARE, select_ioctl_target},
    {CMD_VSPRIV_IOCTL_SIOCGIWAP, query_ap_address},
    {CMD_VSPRIV_IOCTL_SIOCGIFHWADDR, query_hardware_address},
    {CMD_VSPRIV_IOCTL_SIOCGIWESSID, query_ssid},
};

int VSMP_AP_IoctlHandle(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req, u32 code, u32 subcode, void *data, uptr extra)
{
    const IOCTL_CODE_ROW *row = find_ioctl_code_row(kCodes, code);
    return row ? row->handler(pAd, {req, u16(subcode), data, extra})
               : VSMP_COM_IoctlHandle(pAd, req, code, subcode, data, extra);
}
