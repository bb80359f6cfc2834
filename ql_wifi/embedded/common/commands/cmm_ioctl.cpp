#include "ql_wifi/embedded/common/commands/cmm_ioctl.h"

#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/ap/client/apcli_frames.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/commands/priv_cmd.h"
#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/interfaces/net_device.h"
#include "ql_wifi/embedded/common/interfaces/wdev.h"
#include "ql_wifi/embedded/common/modes/rate.h"
#include "ql_wifi/embedded/common/start_stop/vsmp_init.h"
#include "ql_wifi/embedded/common/tasks/mlme_periodic.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/entry/pci.h"
#include "ql_wifi/hw_ctrl/access/chip_setup.h"
#include "ql_wifi/hw_ctrl/access/cmm_chip_ql.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <cstring>

// --- requests for a single value -------------------------------------------------------------------------------
template <class T>
static int store_ioctl_result(const IOCTL_CALL &call, T value)
{
    *static_cast<T *>(call.data) = value;
    return 0;
}

static int netdev_get(VSMP_ADAPTER *pAd, const IOCTL_CALL &call) { return store_ioctl_result(call, pAd->net_dev); }
static int opmode_get(VSMP_ADAPTER *pAd, const IOCTL_CALL &call) { return store_ioctl_result(call, u32(pAd->OpMode)); }
static int pci_dev_pointer_get(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    return store_ioctl_result(call, pAd->OS_Handle->pci_dev);
}
static int rxpath_get(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    return store_ioctl_result(call, u32(pAd->Antenna & 0xF));
}
static int virtual_inf_count_get(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    return store_ioctl_result(call, u32(pAd->VirtualIfCnt));
}
static int inf_type_get(VSMP_ADAPTER *pAd, const IOCTL_CALL &call) { return store_ioctl_result(call, pAd->infType); }
static int inf_main_id_get(VSMP_ADAPTER *, const IOCTL_CALL &call)
{
    return store_ioctl_result(call, u32(IOCTL_IF_TYPE_MAIN));
}
static int inf_main_check(VSMP_ADAPTER *, const IOCTL_CALL &call) { return call.extra == IOCTL_IF_TYPE_MAIN ? 0 : 1; }
static int inf_600_check(VSMP_ADAPTER *, const IOCTL_CALL &call) { return call.extra == 0x600 ? 0 : 1; }

static int task_list_get(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    auto *tasks = static_cast<VSMP_OS_TASK **>(call.data);
    tasks[0] = &pAd->mlmeTask;
    tasks[2] = &pAd->CmdQ.task;
    tasks[3] = &pAd->wscTask;
    return 0;
}

static int set_nic_not_exist(VSMP_ADAPTER *pAd, const IOCTL_CALL &)
{
    flags_set(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST);
    return 0;
}

static int flag2_clear(VSMP_ADAPTER *pAd, const IOCTL_CALL &)
{
    flags_clear(&pAd->Flags2, 0x20);
    return 0;
}

static int check_command_allowed(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_INITIALIZED))
        return 0;
    return call.data && std::strcmp(static_cast<const char *>(call.data), "Debug") == 0 ? 0 : 1;
}

static int chan_list_num_get(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    return store_ioctl_result(call, u32(pAd->ChannelListNum));
}

static int chan_list_get(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    for (u32 i = 0; i < pAd->ChannelListNum; i++)
        static_cast<u8 *>(call.data)[i] = pAd->ChannelList[i].Channel;
    return 0;
}

static int freq_list_get(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    for (u32 i = 0; i < pAd->ChannelListNum; i++)
        VSMP_MapChannelID2KHZ(pAd->ChannelList[i].Channel, static_cast<u32 *>(call.data) + i);
    return 0;
}

static int beacon_update(VSMP_ADAPTER *pAd, const IOCTL_CALL &)
{
    UpdateBeaconHandler(pAd, nullptr, BCN_REASON_RENEW_ALL);
    return 0;
}

static int channel_get(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    const WDEV *wdev = wdev_of_request(pAd);
    return wdev ? store_ioctl_result(call, u32(wdev->channel)) : 0;
}

static int get_ieee80211_protocol_name(VSMP_ADAPTER *, const IOCTL_CALL &call)
{
    static constexpr char name[] = "DAZIRO ZevuZU";
    os_move_mem(call.data, name, sizeof name);
    return 0;
}

static int e2p_mac_addr_get(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    constexpr u16 first_word = 4;
    auto *addr = static_cast<le16 *>(call.data);
    for (u16 i = 0; i < ADDR_LEN / 2; i++) {
        u16 word = 0;
        vs54xx_eeprom_read16(pAd, u16(first_word + 2 * i), &word);
        addr[i] = word;
    }
    return 0;
}

// --- the card --------------------------------------------------------------------------------------------------
static int irq_init(VSMP_ADAPTER *pAd, const IOCTL_CALL &)
{
    vsmp_irq_init(pAd);
    return 0;
}

static int irq_release(VSMP_ADAPTER *pAd, const IOCTL_CALL &)
{
    VsmpOSIRQRelease(pAd->net_dev, pAd->infType, pAd->OS_Handle->pci_dev);
    return 0;
}

static int set_csr_base_address(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    pAd->PciHif.CSRBaseAddress = reinterpret_cast<u8 *>(call.extra);
    LOG(LOG_CFG, LOG_ERROR, "pAd->PciHif.CSRBaseAddress =0x%lx, csr_addr=0x%lx!\n", call.extra, call.extra);
    return 0;
}

static int pcie_init(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    VSMPInitPCIeDevice(static_cast<PCIE_INIT_REQ *>(call.data), pAd);
    return 0;
}

// --- the main device -------------------------------------------------------------------------------------------
static int inf_main_create(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    return store_ioctl_result(call, VsmpPhyNetDevMainCreate(pAd));
}

static int init_or_free_main_netdev(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    auto *net_dev = static_cast<NetDevice *>(call.data);
    MBSS_ENTRY &mbss = pAd->ApCfg.MBSSID[0];
    pAd->net_dev = net_dev;
    if (pAd->OpMode == OPMODE_AP) {
        VsmpOsSetNetDevWdev(net_dev, &mbss.wdev);
        if (wdev_init(pAd, &mbss.wdev, WDEV_TYPE_AP, net_dev, 0, &mbss, pAd))
            return 0;
    }
    LOG(LOG_CFG, LOG_ERROR, "Assign wdev idx for %s failed, free net device!\n", VsmpOsGetNetDevName(net_dev));
    pAd->net_dev = nullptr;
    VsmpOSNetDevFree(net_dev);
    return 0;
}

// --- network devices that go up and down -----------------------------------------------------------------------
static s32 VIRTUAL_IF_NUM(const VSMP_ADAPTER *pAd) { return pAd->VirtualIfCnt; }
static s32 VIRTUAL_IF_INC(VSMP_ADAPTER *pAd)
{
    IrqLock guard{pAd->VirtualIfLock};
    return pAd->VirtualIfCnt++;
}
static s32 VIRTUAL_IF_DEC(VSMP_ADAPTER *pAd)
{
    IrqLock guard{pAd->VirtualIfLock};
    return pAd->VirtualIfCnt--;
}

// returns the index of the device's BSS, or bcn_slot_num if no BSS uses the device
static u32 bss_idx_of(VSMP_ADAPTER *pAd, const NetDevice *net_dev)
{
    u32 apidx = 0;
    while (apidx < pAd->chipCap.bcn_slot_num && pAd->ApCfg.MBSSID[apidx].wdev.if_dev != net_dev)
        apidx++;
    return apidx;
}

static Status open_card_and_init_wps_uuid(VSMP_ADAPTER *pAd, const VIRTUAL_INF_HOOK &inf)
{
    if (inf.open(pAd->net_dev) != STATUS_OK) {
        LOG(LOG_CFG, LOG_TRACE, "ql_wifi_open return fail!\n");
        return STATUS_FAIL;
    }
    const u32 apidx = bss_idx_of(pAd, pAd->net_dev);
    LOG(LOG_CFG, LOG_OFF, "Correct apidx from %d to %d for WscUUIDInit\n", pAd->OS_Handle->ioctl_if, apidx);
    if (apidx < pAd->chipCap.bcn_slot_num)
        WscUUIDInit(pAd, apidx, FALSE);
    return STATUS_OK;
}

static int virtual_inf_up(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    const auto &inf = *static_cast<const VIRTUAL_INF_HOOK *>(call.data);
    if (VIRTUAL_IF_INC(pAd) == 0 && open_card_and_init_wps_uuid(pAd, inf) != STATUS_OK) {
        VIRTUAL_IF_DEC(pAd);
        return 1;
    }
    inf.up(inf.net_dev);
    if (pAd->CommonCfg.NetTxqLen)
        pAd->net_dev->tx_queue_len = pAd->CommonCfg.NetTxqLen;
    return 0;
}

static int virtual_inf_down(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    const auto &inf = *static_cast<const VIRTUAL_INF_HOOK *>(call.data);
    VIRTUAL_IF_DEC(pAd);
    inf.down(inf.net_dev);
    if (VIRTUAL_IF_NUM(pAd) == 0)
        inf.close(pAd->net_dev);
    return 0;
}

// --- statistics ------------------------------------------------------------------------------------------------
static const NET_COUNTERS *find_interface_counters(VSMP_ADAPTER *pAd, const NetDevice *net_dev)
{
    const u32 apidx = bss_idx_of(pAd, net_dev);
    if (apidx < pAd->chipCap.bcn_slot_num)
        return &pAd->ApCfg.MBSSID[apidx].counters;
    for (u32 link = 0; link < pAd->ApCfg.ApCliNum && link < MAX_APCLI_NUM; link++)
        if (pAd->ApCfg.ApCliTab[link].wdev.if_dev == net_dev)
            return &pAd->ApCfg.ApCliTab[link].counters;
    return nullptr;
}

static int inf_stats_get(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    auto *req = static_cast<INF_STATS_REQ *>(call.data);
    const NetDevice *net_dev = req->net_dev;
    *req = {.net_dev = req->net_dev, .pStats = pAd->stats};
    if (pAd->OpMode != OPMODE_AP)
        return 0;

    const NET_COUNTERS *from = find_interface_counters(pAd, net_dev);
    if (!from) {
        LOG(LOG_CFG, LOG_ERROR, "CMD_VSPRIV_IOCTL_INF_STATS_GET: can not find mbss I/F\n");
        return 1;
    }
    req->rx_packets = from->RxCount;
    req->tx_packets = from->TxCount;
    req->rx_bytes = from->ReceivedByteCount;
    req->tx_bytes = from->TransmittedByteCount;
    req->rx_errors = from->RxErrorCount;
    req->tx_errors = from->TxErrorCount;
    req->multicast = from->mcPktsRx;
    return 0;
}

// Returns the root access point of the client link for which the request asks. Returns null if the link is not
// connected, or if the request is for another type of interface.
static const MAC_TABLE_ENTRY *find_root_ap(VSMP_ADAPTER *pAd, const WIRELESS_STATS_REQ &req)
{
    const s32 link = req.priv_flags == IOCTL_IF_TYPE_APCLI ? ApCliIfLookUp(pAd, req.dev_addr) : -1;
    return link < 0 ? nullptr : root_ap_of(pAd, pAd->ApCfg.ApCliTab[link]);
}

static int wireless_stats_get(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    auto *req = static_cast<WIRELESS_STATS_REQ *>(call.data);
    req->qual = req->level = req->noise = 0;
    req->pStats = pAd->iw_stats;
    if (!flags_any(&pAd->Flags, fVSMP_ADAPTER_INITIALIZED))
        return 1;

    const MAC_TABLE_ENTRY *root = find_root_ap(pAd, *req);
    req->qual = u8(std::min((root ? root->ChannelQuality : pAd->ChannelQuality) * 12 / 10 + 10, 100));
    if (root)
        req->level = u8(VSMPMaxRssi(pAd, root->AvgRssi[0], root->AvgRssi[1], root->AvgRssi[2], root->AvgRssi[3]));
    const s8 *rssi = pAd->AvgRssi;
    req->noise =
        u8(VSMPMaxRssi(pAd, rssi[0], rssi[1], rssi[2], rssi[3]) - VSMPMinSnr(pAd, pAd->AvgSnr[0], pAd->AvgSnr[1]));
    return 0;
}

// --- the bit rate ----------------------------------------------------------------------------------------------
struct RATE_SOURCE {
    TX_RATE_WORD rate;
    WDEV *wdev;
    u8 streams; // number of spatial streams; 0: the number that is configured for the interface
};

static RATE_SOURCE tx_rate_of_request(VSMP_ADAPTER *pAd)
{
    WDEV &wdev = *wdev_of_request(pAd);
    const MAC_TABLE_ENTRY *root = link_of_request(pAd) ? MacTableLookup2(pAd, wdev.bssid, &wdev) : nullptr;
    if (!root)
        return {wdev.HTPhyMode, &wdev, 0};
    const TX_RATE_WORD rate = root->HTPhyMode;
    return {rate, &wdev, u8(rate.MODE == MODE_VHT ? (rate.MCS >> 4) + 1 : 0)};
}

static u8 rate_bandwidth(TX_RATE_WORD rate, WDEV *wdev)
{
    if (rate.MODE < MODE_HTMIX)
        return rate.BW;
    if (rate.MODE < MODE_VHT)
        return wlan_operate_get_ht_bw(wdev);
    const u8 bw = wlan_operate_get_bw(wdev);
    return bw == BW_8080 ? u8(BW_160) : bw;
}

static int max_rate_get(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    auto *req = static_cast<MAX_RATE_REQ *>(call.data);
    auto [rate, wdev, streams] = tx_rate_of_request(pAd);
    if (rate.MODE == MODE_HTMIX || rate.MODE == MODE_HTGREENFIELD)
        streams = u8((rate.MCS >> 3) + 1);
    if (rate.MODE >= MODE_VHT)
        rate.MCS = rate.MCS & 0xF;
    if (streams == 0)
        streams = wlan_config_get_tx_stream(wdev);

    constexpr u16 highest_vht_at_20 = 8;
    const u8 bw = rate_bandwidth(rate, wdev);
    if (rate.MODE == MODE_VHT && bw == BW_20 && rate.MCS > highest_vht_at_20)
        rate.MCS = highest_vht_at_20;
    LOG(LOG_CFG, LOG_TRACE, "HtPhyMode.field.MODE=%d\n\r", rate.MODE);
    LOG(LOG_CFG, LOG_TRACE, "HtPhyMode.field.ShortGI=%d\n\r", rate.ShortGI);
    LOG(LOG_CFG, LOG_TRACE, "HtPhyMode.field.BW=%d\n\r", rate.BW);
    LOG(LOG_CFG, LOG_TRACE, "HtPhyMode.field.MCS=%d\n\r", rate.MCS);
    LOG(LOG_CFG, LOG_TRACE, "HT_TxStream=%d\n\r", wlan_config_get_tx_stream(wdev));
    LOG(LOG_CFG, LOG_TRACE, "BW=%d\n\r", bw);
    LOG(LOG_CFG, LOG_TRACE, "Antenna=%d\n\r", streams);
    VsmpDrvMaxRateGet(pAd, rate.MODE, rate.ShortGI, bw, rate.MCS, streams, &req->rate);
    return 0;
}

// --- request codes ---------------------------------------------------------------------------------------------
static constexpr u32 FIRST_UNKNOWN_CODE = CMD_VSPRIV_IOCTL_PROBE_HOOK + 1;

static constexpr IOCTL_CODE_ROW kCodes[] = {
    {CMD_VSPRIV_IOCTL_MAX_RATE_GET, max_rate_get},
    {CMD_VSPRIV_IOCTL_NETDEV_GET, netdev_get},
    {CMD_VSPRIV_IOCTL_NETDEV_SET, init_or_free_main_netdev},
    {CMD_VSPRIV_IOCTL_OPMODE_GET, opmode_get},
    {CMD_VSPRIV_IOCTL_TASK_LIST_GET, task_list_get},
    {CMD_VSPRIV_IOCTL_IRQ_INIT, irq_init},
    {CMD_VSPRIV_IOCTL_IRQ_RELEASE, irq_release},
    {CMD_VSPRIV_IOCTL_PCI_DEV_GET, pci_dev_pointer_get},
    {CMD_VSPRIV_IOCTL_NIC_NOT_EXIST, set_nic_not_exist},
    {CMD_VSPRIV_IOCTL_FLAG2_CLEAR, flag2_clear},
    {CMD_VSPRIV_IOCTL_SANITY_CHECK, check_command_allowed},
    {CMD_VSPRIV_IOCTL_CSR_BASE_ADDRESS, set_csr_base_address},
    {CMD_VSPRIV_IOCTL_PCIE_INIT, pcie_init},
    {CMD_VSPRIV_IOCTL_BEACON_UPDATE, beacon_update},
    {CMD_VSPRIV_IOCTL_RXPATH_GET, rxpath_get},
    {CMD_VSPRIV_IOCTL_CHAN_LIST_NUM_GET, chan_list_num_get},
    {CMD_VSPRIV_IOCTL_CHAN_LIST_GET, chan_list_get},
    {CMD_VSPRIV_IOCTL_FREQ_LIST_GET, freq_list_get},
    {CMD_VSPRIV_IOCTL_VIRTUAL_INF_UP, virtual_inf_up},
    {CMD_VSPRIV_IOCTL_VIRTUAL_INF_DOWN, virtual_inf_down},
    {CMD_VSPRIV_IOCTL_VIRTUAL_INF_GET, virtual_inf_count_get},
    {CMD_VSPRIV_IOCTL_INF_TYPE_GET, inf_type_get},
    {CMD_VSPRIV_IOCTL_INF_STATS_GET, inf_stats_get},
    {CMD_VSPRIV_IOCTL_WIRELESS_STATS_GET, wireless_stats_get},
    {CMD_VSPRIV_IOCTL_INF_MAIN_CREATE, inf_main_create},
    {CMD_VSPRIV_IOCTL_INF_MAIN_ID_GET, inf_main_id_get},
    {CMD_VSPRIV_IOCTL_INF_MAIN_CHECK, inf_main_check},
    {CMD_VSPRIV_IOCTL_INF_600_CHECK, inf_600_check},
    {CMD_VSPRIV_IOCTL_CHANNEL_GET, channel_get},
    {CMD_VSPRIV_IOCTL_SIOCGIWNAME, get_ieee80211_protocol_name},
    {CMD_VSPRIV_IOCTL_E2P_MAC_ADDR_GET, e2p_mac_addr_get},
};

const IOCTL_CODE_ROW *find_ioctl_code_row(std::span<const IOCTL_CODE_ROW> rows, u32 code)
{
    const auto find = [code](std::span<const IOCTL_CODE_ROW> list) {
        const auto row = std::find_if(list.begin(), list.end(), [code](const auto &r) { return r.code == code; });
        return row == list.end() ? nullptr : &*row;
    };
    for (const COMMAND_FILE *file : all_command_files())
        if (const IOCTL_CODE_ROW *row = find(file->codes))
            return row;
    return find(rows);
}

int VSMP_COM_IoctlHandle(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req, u32 code, u32 subcode, void *data, uptr extra)
{
    const OS_HANDLE *os = pAd->OS_Handle;
    const u16 type = os->ioctl_if_type;
    if (type != IOCTL_IF_TYPE_MAIN && type != IOCTL_IF_TYPE_MBSS && type != IOCTL_IF_TYPE_APCLI)
        LOG(LOG_TX, LOG_ERROR, "%s: can not find ioctl_if_type(%d), if_idx(%d)", "get_wdev_by_ioctl_idx_and_iftype",
            type, os->ioctl_if);

    const IOCTL_CODE_ROW *row = find_ioctl_code_row(kCodes, code);
    if (row)
        return row->handler(pAd, {req, u16(subcode), data, extra});
    return code < FIRST_UNKNOWN_CODE ? 0 : 1;
}
