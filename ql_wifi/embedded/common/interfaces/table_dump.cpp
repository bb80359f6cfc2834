#include "ql_wifi/embedded/common/interfaces/table_dump.h"

#include "ql_wifi/embedded/ap/channel/ap_greenap.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/embedded/common/rings/cut_through.h"
#include "ql_wifi/embedded/common/transmit/tx_swq.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/mgmt/sta_info.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_fw.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wmm.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mac/mib.h"
#include "ql_wifi/mac/ple_print.h"
#include "ql_wifi/mac/wtbl.h"
#include "ql_wifi/mcu/cmd_debug.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

#define PRINT(...) LOG_PIECE(LOG_CFG, LOG_OFF, __VA_ARGS__)

// --- power save -----------------------------------------------------------------------------------------------------
bool Show_PSTable_Proc(VSMP_ADAPTER *pAd, char *arg)
{
    // The registers at group_counters have one byte for each queue. Queues 4 to 16 don't exist.
    constexpr u32 group_counters = 0x83C0, first_of_rest = 17;
    LOG(LOG_CFG, LOG_ERROR, "%s(): arg=%s\n", __func__, arg ? arg : "");
    PRINT("Dump MacTable entries info, EntType=0x%x\n", parse_entry_filter(arg));

    u32 paused[4], counters[5];
    read_sleeping_stations(pAd, paused);
    for (u32 i = 0; i < std::size(counters); i++)
        counters[i] = reg_read(pAd, group_counters + 4 * i);
    PRINT("PS_info:\n%08x %08x %08x %08x\n", paused[0], paused[1], paused[2], paused[3]);
    for (u32 i = 0; i < 4 + 15; i++) {
        const u32 count = counters[i / 4] >> 8 * (i % 4) & 0xFF;
        if (count)
            PRINT("BMC(%x)%d ", i < 4 ? i : i - 4 + first_of_rest, count);
    }
    PRINT("\n\n");
    return CmdExtGeneralTestAPPWS(pAd, 0) == STATUS_OK; // the firmware prints its own power-save state
}

// --- block ack ------------------------------------------------------------------------------------------------------
#define PRINT_ALWAYS(...) log_args<log_piece>(LOG_ANY, LOG_OFF, __VA_ARGS__)

static const char *entry_type_name(u32 type)
{
    if (type == ENTRY_TYPE_APCLI_ROOT)
        return "ApCli";
    if (type == ENTRY_TYPE_REPEATER_CLI)
        return "Repeater";
    return type & 0x4 ? "WDS" : type & 0x8 ? "Mesh" : type & 0x2 ? "AP" : "STA";
}

static void print_ba_sessions(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &entry)
{
    const BA_TABLE &table = pAd->BATable;
    PRINT_ALWAYS("[Recipient]\n");
    LOG_PIECE(LOG_ANY, LOG_OFF, "Total Recipient Nums = %ld\n", table.numAsRecipient);
    for (u32 tid = 0; tid < 8; tid++) {
        const BARecEntry &session = table.BARecEntry[entry.BARecWcidArray[tid] % BA_ENTRY_NUM];
        if (entry.BARecWcidArray[tid])
            PRINT_ALWAYS("TID=%d, BAWinSize=%d, LastIndSeq=%d, ReorderingPkts=%d, FreeMpduBls=%d\n", tid,
                         session.BAWinSize, session.LastIndSeq, session.list.qlen, pAd->ReorderPool.freelist.count);
    }
    PRINT_ALWAYS("\n[Originator]\n");
    LOG_PIECE(LOG_ANY, LOG_OFF, "Total Originator Nums = %ld\n", table.numAsOriginator);
    for (u32 tid = 0; tid < 8; tid++) {
        const BAOriEntry &session = table.BAOriEntry[entry.BAOriWcidArray[tid] % BA_ENTRY_NUM];
        if (entry.BAOriWcidArray[tid])
            PRINT_ALWAYS("TID=%d, BAWinSize=%d, StartSeq=%d, CurTxSeq=%d\n", tid, session.BAWinSize, session.Sequence,
                         pAd->MacTab.tr_entry[entry.wcid].TxSeq[tid]);
    }
    PRINT_ALWAYS("\n\n");
}

static bool Show_BaTable_Proc(VSMP_ADAPTER *pAd, char *)
{
    for (u32 wcid = 0; wcid < HcGetMaxStaNum(pAd); wcid++) {
        const MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
        const u32 type = entry.EntryType;
        if (type == ENTRY_TYPE_FREE || (is_peer_type(type) && entry.Sst != SST_ASSOC))
            continue;
        PRINT_ALWAYS("%pMU (Aid = %d) (%s) -\n", entry.Addr, entry.Aid, entry_type_name(type));
        print_ba_sessions(pAd, entry);
    }
    return true;
}

// --- tables of the chip ---------------------------------------------------------------------------------------------
static bool show_wtbl_proc(VSMP_ADAPTER *pAd, char *arg)
{
    if (!arg)
        return true;
    const s32 idx = *arg ? os_str_tol(arg, nullptr, 10) : -1;
    if (*arg && (idx < 0 || idx > WCID_NONE))
        return false;
    const s32 start = std::max(idx, 0), end = *arg ? idx : s32(pAd->chipCap.wtbl_entry_num) - 1;
    LOG(LOG_HW, LOG_OFF, "%s(): arg=%s\n", __func__, arg);
    LOG(LOG_HW, LOG_OFF, "Dump WTBL entries info, start=%d, end=%d, idx=%d\n", start, end, idx);
    dump_wtbl_base_info(pAd);
    for (s32 i = start; i <= end; i++)
        dump_wtbl_info(pAd, u8(i));
    return true;
}

static bool show_wtbltlv_proc(VSMP_ADAPTER *pAd, char *arg)
{
    PRINT("%s::param=%s\n", __func__, arg ? arg : "");
    s32 value[3];
    if (!arg || parse_number_list(arg, value, ":") < std::size(value)) {
        PRINT("%s: param = %s not correct\n", __func__, arg ? arg : "");
        PRINT("%s: iwpriv vn0 show wtbltlv=Wcid,CmdId,Action\n", __func__);
        return false;
    }
    const u8 wcid = u8(value[0]), tag = u8(value[1]), action = u8(value[2]);
    PRINT("%s():ucWcid(%d), CmdId(%d), Action(%d)\n", __func__, wcid, tag, action);
    return ql_wtbltlv_debug(pAd, wcid, tag, action) == STATUS_OK;
}

static bool show_mib_proc(VSMP_ADAPTER *pAd, char *arg)
{
    if (is_ql5290(pAd))
        dump_dmac_mib_info(pAd, arg && *arg ? arg : nullptr);
    return true;
}

static bool ShowDbdcProc(VSMP_ADAPTER *pAd, char *)
{
    const Status status = HcShowBandInfo(pAd);
    greenap_show(pAd, &pAd->GreenAp);
    return status == STATUS_OK;
}

static bool Show_sta_tr_proc(VSMP_ADAPTER *pAd, char *)
{
    for (u32 i = 0; i < MAX_LEN_OF_TR_TABLE; i++)
        if (pAd->MacTab.tr_entry[i].EntryType != ENTRY_TYPE_FREE)
            TRTableEntryDump(pAd, i, __func__, __LINE__);
    return true;
}

// --- bands and interfaces -------------------------------------------------------------------------------------------
static void print_phy_mode_names(const char *format, u8 modes, u32 number)
{
    char *names = wmode_2_str(modes);
    if (names)
        PRINT(format, names, number);
    os_free_mem(names);
}

void show_devinfo_band(VSMP_ADAPTER *pAd, u8 rf)
{
    if (!HcIsRfRun(pAd, rf))
        return;
    const COMMON_CONFIG &cfg = pAd->CommonCfg;
    const u8 modes = HcGetPhyModeByRf(pAd, rf), channel = HcGetChannelByRf(pAd, rf);
    PRINT("Band: %d\n", rf);
    print_phy_mode_names("\tWirelessMode: %s(%d)\n", modes, modes);
    PRINT("\tChannel: %d\n", channel);
    PRINT("\t\tCentralChannel: %d\n", HcGetCentralChByRf(pAd, rf));
    if (modes & WMODE_AC) {
        PRINT("\t\tVHT CentralChannel1: %d\n", cfg.vht_cent_ch);
        PRINT("\t\tVHT CentralChannel2: %d\n", cfg.vht_cent_ch2);
    }
    PRINT("\t\tRF Channel: %d\n", cfg.dbdc_mode ? channel : pAd->TunedChannel[0]);
    const s8 bw = HcGetBwByRf(pAd, rf);
    PRINT("\tBandwidth\n\t\tHT-BW: %s\n", bw == BW_20 ? "20" : "20/40");
    if (modes & WMODE_AC)
        PRINT("\t\tVHT-BW: %s\n", bw == BW_80 ? "80" : bw == BW_160 ? "160" : bw == BW_8080 ? "80+80" : "20/40");
}

#define PRINT_HW(...) LOG_PIECE(LOG_HW, LOG_OFF, __VA_ARGS__)

static void show_tx_burst_values(const u16 (&txop)[TX_BURST_PRIO_NUM])
{
    for (u32 i = 0; i < TX_BURST_PRIO_NUM; i++)
        PRINT_HW(" {%x:0x%x(%ums)} ", i, txop[i], txop[i] / 32 + (txop[i] >> 4 & 1));
    PRINT_HW("\n");
}

static bool show_tx_burst_info(VSMP_ADAPTER *pAd, char *)
{
    PRINT_HW("[%s]\n", "dump_tx_burst_info");
    s32 last_bss = -1;
    for (u32 slot = 0; slot < WDEV_NUM_MAX && pAd->wdev_list[slot]; slot++) {
        const WDEV *wdev = pAd->wdev_list[slot];
        const BSS_INFO_ARGUMENT &bss = wdev->bss_info_argument;
        if (s32(bss.BssIndex) != last_bss) {
            const EDCA_SET *edca = HcGetEdca(pAd, wdev);
            if (!edca)
                break;
            PRINT_HW("<bss_%x>\n", bss.BssIndex);
            PRINT_HW(" |-[wmm_idx]: %x\n", edca->WmmSet);
            PRINT_HW(" |-[bitmap]: %08x\n |-[prio:level]:", bss.PrioBitmap);
            show_tx_burst_values(bss.TxopArray);
            last_bss = s32(bss.BssIndex);
        }
        PRINT_HW(" |---<wdev_%x>\n", slot);
        PRINT_HW("      |-[bitmap]: %08x\n      |-[prio:level]:", wdev->asked.TxBurstPrios);
        show_tx_burst_values(wdev->asked.TxBurstTxop);
    }
    return true;
}

static bool show_devinfo_proc(VSMP_ADAPTER *pAd, char *)
{
    const char *mode = pAd->OpMode == OPMODE_AP ? "AP" : pAd->OpMode == OPMODE_STA ? "STA" : "Unknown";
    PRINT("Device MAC\nOperation Mode: %s\n", mode);
    show_devinfo_band(pAd, RF_CAP_2G);
    show_devinfo_band(pAd, RF_CAP_5G);
    PRINT("Security\n");
    return true;
}

static bool show_wifi_sys(VSMP_ADAPTER *pAd, char *)
{
    WifiSysInfoDump(pAd);
    return true;
}

static void print_netdev_state(const NetDevice *dev, const u8 *a)
{
    PRINT("\t\tOS NetDev status(%s[%d]-%pM):\n", VsmpOsGetNetDevName(dev), VsmpOsGetNetIfIndex(dev), a);
    PRINT("\t\t\tdev->state: 0x%lx\n", VsmpOSGetNetDevState(dev));
    PRINT("\t\t\tdev->flag: 0x%x\n", VsmpOSGetNetDevFlag(dev));
    for (u32 queue = 0; queue < VsmpOSGetNetDevQNum(dev); queue++)
        PRINT("\t\t\tdev->queue[%d].state: 0x%lx\n", queue, VsmpOSGetNetDevQState(dev, queue));
}

static void print_interface_state(const WDEV &wdev)
{
    const auto code = [](auto function) { return reinterpret_cast<const void *>(function); };
    const u8 *a = wdev.if_addr, *b = wdev.bssid;
    const bool secured = wdev.PortSecured == PORT_SECURED;
    PRINT("\n\t\tName/Type:%s/%s\n", wdev.if_dev ? VsmpOsGetNetDevName(wdev.if_dev) : "",
          wdev_type2str(wdev.wdev_type));
    PRINT("\t\tWdev(list) Idx:%d\n", wdev.wdev_idx);
    PRINT("\t\tMacAddr:%pM\n", a);
    PRINT("\t\tBSSID:%pM\n", b);
    print_phy_mode_names("\t\tPhyMode:%s\n", wdev.PhyMode, 0);
    PRINT("\t\tChannel:%d,ExtCha:%d\n", wdev.channel, wlan_config_get_ext_cha(&wdev));
    PRINT("\t\tPortSecured/ForbidTx: %d(%sSecured)/%lx\n", wdev.PortSecured, secured ? "" : "Not", wdev.ForbidTx);
    PRINT("\t\tEdcaIdx:%d\n", wdev.EdcaIdx);
    PRINT("\t\ttx_pkt_checker:%p\n", code(wdev.tx_pkt_checker));
    PRINT("\t\ttx_pkt_handlerer:%p\n", code(wdev.tx_pkt_handle));
    PRINT("\t\ttx_pkt_hardTransmit:%p\n", code(wdev.wdev_hard_tx));
    PRINT("\t\tif_dev:0x%p\tfunc_dev:[%d]0x%p\tsys_handle:0x%p\n", static_cast<const void *>(wdev.if_dev),
          wdev.func_idx, static_cast<const void *>(wdev.func_dev), static_cast<const void *>(wdev.sys_handle));
    PRINT("\t\tIgmpSnoopEnable:%d\n", wdev.IgmpSnoopEnable);
    if (wdev.if_dev)
        print_netdev_state(wdev.if_dev, wdev.if_addr);
}

static void print_adapter_sizes()
{
    using A = VSMP_ADAPTER;
    constexpr u32 no_ring = 0; // this chip has no rings for beacons and management frames
    constexpr u32 total = sizeof(A::CommonCfg) + sizeof(A::ApCfg) + sizeof(A::TxRing) + sizeof(A::RxRing) +
                          sizeof(A::CtrlRing) + sizeof(ManagementCore) + sizeof(A::MacTab) + sizeof(A::BATable) +
                          sizeof(MacCounters) + sizeof(A::ScanTab);
    PRINT("Memory Statistics:\n\tsize>\n");
    PRINT("\t\tpAd = \t\t%zu bytes\n\n", sizeof(A));
    PRINT("\t\t\tCommonCfg = \t%zu bytes\n", sizeof(A::CommonCfg));
    PRINT("\t\t\tApCfg = \t%zu bytes\n", sizeof(A::ApCfg));
    PRINT("\t\t\t\tMBSSID = \t%zu B (PerMBSS =%zu B, Total MBSS Num= %d)\n", sizeof(AP_CFG::MBSSID), sizeof(MBSS_ENTRY),
          MAX_MBSSID_NUM);
    PRINT("\t\t\t\t\tAPCLI = \t%zu bytes (PerAPCLI =%zu bytes, Total APCLI Num= %d)\n", sizeof(AP_CFG::ApCliTab),
          sizeof(APCLI_ENTRY), MAX_APCLI_NUM);
    PRINT("\t\t\tTxRing = \t%zu bytes\n", sizeof(A::TxRing));
    PRINT("\t\t\tRxRing = \t%zu bytes\n", sizeof(A::RxRing));
    PRINT("\t\t\tCtrlRing = \t%zu bytes\n", sizeof(A::CtrlRing));
    PRINT("\t\t\tBcnRing = \t%zu bytes\n", no_ring);
    PRINT("\t\t\tMgmtRing = \t%zu bytes\n", no_ring);
    PRINT("\t\t\tMlme = \t%zu bytes\n", sizeof(ManagementCore));
    PRINT("\t\t\tMacTab = \t%zu bytes\n", sizeof(A::MacTab));
    PRINT("\t\t\tBATable = \t%zu bytes\n", sizeof(A::BATable));
    PRINT("\t\t\tCounter** = \t%d bytes\n", sizeof(MacCounters));
    PRINT("\t\t\tScanTab = \t%zu bytes\n", sizeof(A::ScanTab));
    PRINT("\tsize> Total = \t\t%d bytes, Others = %zu bytes\n\n", total, sizeof(A) - total);
}

static bool show_sysinfo_proc(VSMP_ADAPTER *pAd, char *)
{
    PRINT("Device Instance\n");
    for (u32 slot = 0; slot < WDEV_NUM_MAX; slot++) {
        PRINT("\tWDEV %02d:", slot);
        if (pAd->wdev_list[slot])
            print_interface_state(*pAd->wdev_list[slot]);
        else
            PRINT("\n");
    }
    print_adapter_sizes();
    return true;
}

// --- tokens and rings -----------------------------------------------------------------------------------------------
bool show_tpinfo_proc(VSMP_ADAPTER *pAd, char *)
{
    const CT_CTRL_BLOCK *ctrl = pAd->PktTokenCtrl;
    if (!is_tx_token_list_ready(ctrl) || !ctrl->RxTokenQue.list)
        return true;
    const CT_TOKEN_LIST &tx = *ctrl->TxTokenQue.list;
    PRINT("TxFreeToken Configuration\n");
    PRINT("\tTxFreeToken Number = %d\n", tx.FreeTokenNum);
    PRINT("\tTxFreeToken LowMark = %d\n", ctrl->TxTokenLowMark);
    PRINT("\tTxFreeToken HighMark = %d\n", ctrl->TxTokenHighMark);
    PRINT("\tTotalTxUsedToken Number = %d\n", tx.TotalTxUsedTokenNum);
    PRINT("\tTotalTxBackToken Number = %d\n", tx.TotalTxBackTokenNum);
    PRINT("\tTotalTxTokenEvent Number = %d\n", tx.TotalTxTokenEventNum);
    PRINT("\tTotalTxToken(From CR4) Number = %d\n", tx.TotalTxTokenNum);
    PRINT("\tFPTxElementFullNum = %d\n", pAd->FPTxElementFullNum);
    PRINT("\tFPTxElementFreeNum = %d\n", pAd->FPTxElementFreeNum);
    PRINT("\tMinFPTxElementFreeNum = %d\n", pAd->MinFPTxElementFreeNum);
    PRINT("\tWrong Wlan Index Num = %d\n", pAd->WrongWlanIdxNum);
    PRINT("RxFreeToken Configuration\n");
    PRINT("\tRxFreeToken Number = %d\n", ctrl->RxTokenQue.list->FreeTokenNum);
    PRINT("\tRxFreeToken LowMark = %d\n", ctrl->RxTokenLowMark);
    PRINT("\tRxFreeToken HighMark = %d\n", ctrl->RxTokenHighMark);
    PRINT("\tTxRingFull Count = %d\n", ctrl->TxRingFullNum);
    PRINT("\tTxTokenFull Count = %d\n", ctrl->TxTokenFullNum);
    return true;
}

static bool ShowCutThroughInfo(VSMP_ADAPTER *pAd, char *)
{
    if (pAd->PktTokenCtrl)
        dump_ct_token_list(pAd->PktTokenCtrl, 1);
    return true;
}

namespace {

struct RING_STATE {
    u32 reg, base, count, cpu_idx, dma_idx;
};
RING_STATE read_ring_registers(const VSMP_ADAPTER *pAd, const RING_REGS &ring)
{
    return {ring.RegBase, reg_read(pAd, ring.RegBase), reg_read(pAd, ring.RegCount), reg_read(pAd, ring.RegCpuIdx),
            reg_read(pAd, ring.RegDmaIdx)};
}

struct HIF_STATE { // state of the host interface, read at one moment and printed afterwards
    RING_STATE tx[TX_RING_NUM], rx[RX_RING_NUM], ctrl, download;
    u32 tx_free[TX_RING_NUM], rx_pending[RX_RING_NUM];
    u32 int_source, int_mask, int_delay, dma;
};

HIF_STATE read_dma_state(const VSMP_ADAPTER *pAd)
{
    BhOff together;
    HIF_STATE s;
    for (u32 i = 0; i < TX_RING_NUM; i++) {
        s.tx[i] = read_ring_registers(pAd, pAd->TxRing[i]);
        s.tx_free[i] = num_free_ring_slots(pAd->TxRing[i].TxCpuIdx, pAd->TxRing[i].TxDmaIdx, TX_RING_SIZE);
    }
    for (u32 i = 0; i < RX_RING_NUM; i++) {
        const u32 next = pAd->RxRing[i].RxSwReadIdx;
        s.rx[i] = read_ring_registers(pAd, pAd->RxRing[i]);
        s.rx_pending[i] = s.rx[i].dma_idx - next + (next > s.rx[i].dma_idx ? pAd->RxRing[i].RingSize : 0);
    }
    s.ctrl = read_ring_registers(pAd, pAd->CtrlRing);
    s.download = read_ring_registers(pAd, pAd->FwDwloRing);
    s.int_source = reg_read(pAd, REG_INT_SOURCE);
    s.int_mask = reg_read(pAd, REG_INT_MASK);
    s.int_delay = reg_read(pAd, REG_DMA_DELAY);
    s.dma = reg_read(pAd, REG_DMA_GLO_CFG);
    return s;
}

void print_ring_states(const char *title, std::span<const RING_STATE> rings)
{
    PRINT("%s Configuration\n\tRingIdx Reg \tBase \t\tCnt \tCIDX \tDIDX\n", title);
    for (u32 i = 0; i < rings.size(); i++)
        PRINT("\t%d \t0x%04x \t0x%08x \t0x%x \t0x%x \t0x%x\n", i, rings[i].reg, rings[i].base, rings[i].count,
              rings[i].cpu_idx, rings[i].dma_idx);
}

void print_watchdogs(const VSMP_ADAPTER *pAd)
{
    PRINT("PDMA Info\n");
    PRINT("\tPDMAMonitorEn=%d, TxRCntr = %ld, TxDMACheckTimes = %d,  RxRCounter = %ld, RxDMACheckTimes = %d, "
          "PDMARFailCount = %ld\n",
          pAd->PDMAMonitorEn, pAd->TxRCntr, pAd->TxDMACheckTimes, pAd->RxRCounter, pAd->RxDMACheckTimes,
          pAd->PDMARFailCount);
    PRINT("PSE Info\n");
    PRINT("\tPSEMonitorEn=%d, RCounter = %lu, RxPseCheckTimes = %d, PSETriggerType1Count = %lu, PSETriggerType2Count = "
          "%lu, PSERFailCount = %lu\n",
          pAd->PSEMonitorEn, pAd->RCounter, pAd->RxPseCheckTimes, pAd->PSETriggerType1Count, pAd->PSETriggerType2Count,
          pAd->PSERFailCount);
}

} // namespace

bool show_trinfo_proc(VSMP_ADAPTER *pAd, char *)
{
    constexpr u32 inf_type_on_chip_bus = 4;
    const bool has_rings =
        pAd->infType == INF_TYPE_PCI || pAd->infType == inf_type_on_chip_bus || pAd->infType == INF_TYPE_PCIE;
    if (!has_rings || IsStopingPdma(&pAd->SerCurStat))
        return true;
    const HIF_STATE s = read_dma_state(pAd);
    constexpr RING_STATE no_ring{};
    print_ring_states("TxRing", s.tx);
    PRINT("\tRingIdx \tTx Free TxD resource\n");
    for (u32 i = 0; i < TX_RING_NUM; i++)
        PRINT("\t%d \t%d\n", i, s.tx_free[i]);
    print_ring_states("\nRxRing", s.rx);
    print_ring_states("\nMgmtRing", {&no_ring, 1});
    PRINT("\tRingIdx \tRx Pending RX Packet\n");
    for (u32 i = 0; i < RX_RING_NUM; i++)
        PRINT("\t%d \t\t%d\n", i, s.rx_pending[i]);
    print_ring_states("\nCtrlRing", {&s.ctrl, 1});
    if (is_ql5290(pAd))
        print_ring_states("\nFwDwloadRing", {&s.download, 1});

    PRINT("Interrupt Configuration\n\tIntCSR \tIntMask \tDelayINT\n");
    PRINT("\t0x%x \t0x%x \t0x%x\n", s.int_source, s.int_mask, s.int_delay);
    PRINT("\tIntPending \tintDisableMask\n\t0x%x \t0x%x\n", pAd->int_pending, pAd->int_disable_mask);
    PRINT("DMA Configuration(0x%x)\n", s.dma);
    PRINT("\tTx/RxDMAEn=%d/%d, \tTx/RxDMABusy=%d/%d\n\n", s.dma & 0x1, s.dma & 0x4, s.dma & 0x2, s.dma & 0x8);
    if (pAd->chipCap.hif_type == HIF_QL)
        print_watchdogs(pAd);
    return true;
}

static bool show_txqinfo_proc(VSMP_ADAPTER *pAd, char *)
{
    PRINT("%s():Dump TxQ Info\n", __func__);
    vsmp_tx_swq_dump(pAd, 0);
    vsmp_sta_txq_dump(pAd, &pAd->MacTab.tr_entry[1], 0);
    return true;
}

// --- for other kernel modules ---------------------------------------------------------------------------------------
void wifi_dump_info()
{
    static constexpr struct {
        const char *name, *banner;
    } devices[] = {
        {"vn0", "--------VN0--------\n"}, {"vni0", "--------VNI0--------\n"}, {"vne0", "--------VNE0--------\n"}};
    PRINT("%s--------------------\n", __func__);
    for (const auto &row : devices) {
        NetDevice *dev = netdev_get_by_name(row.name);
        if (!dev)
            continue;
        PRINT(row.banner);
        VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(dev);
        // A card that is down has neither tokens nor firmware.
        if (pAd && flags_any(&pAd->Flags, fVSMP_ADAPTER_START_UP)) {
            char nothing[] = "";
            show_tpinfo_proc(pAd, nothing);
            show_trinfo_proc(pAd, nothing);
            ShowPLEInfo(pAd, nothing);
            Show_PSTable_Proc(pAd, nothing);
        }
        VsmpOSNetDeviceRefPut(dev);
    }
}

static constexpr PRIV_CMD_ENTRY kShow[] = {
    {"psinfo", Show_PSTable_Proc},    {"bainfo", Show_BaTable_Proc},
    {"wtbl", show_wtbl_proc},         {"wtbltlv", show_wtbltlv_proc, CMD_FOR_ANY, CMD_NEEDS_ADMIN},
    {"mibinfo", show_mib_proc},       {"dbdcinfo", ShowDbdcProc},
    {"sta_tr", Show_sta_tr_proc},     {"devinfo", show_devinfo_proc},
    {"sysinfo", show_sysinfo_proc},   {"tpinfo", show_tpinfo_proc},
    {"trinfo", show_trinfo_proc},     {"txqinfo", show_txqinfo_proc},
    {"txopinfo", show_tx_burst_info}, {"wifi_sys", show_wifi_sys},
    {"ctinfo", ShowCutThroughInfo},
};
const COMMAND_FILE table_dump_cmds{.show = kShow};
