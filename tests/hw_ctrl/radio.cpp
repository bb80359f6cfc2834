#include "tests/hw_ctrl/radio.h"

#include "ql_wifi/chip/ql5290.h"
#include "ql_wifi/embedded/common/wdev.h"
#include "ql_wifi/hw_ctrl/hdev.h"
#include "ql_wifi/hw_ctrl/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/hw_ctrl.h"
#include "ql_wifi/hw_ctrl/wifi_sys.h"
#include "ql_wifi/hw_ctrl/wlan_config.h"
#include "ql_wifi/records/assoc_req.h"

#include <utility>

static Radio *radio;

template <class... Args>
static void add(std::string &log, const char *text, Args... args)
{
    char line[128];
    snprintf(line, sizeof line, text, args...);
    log += line;
}

// --- the firmware: refuses what does not fit together ------------------------------------------------------------
static int device_record(VSMP_ADAPTER *, u8 omac, const u8 *, u8 band, u8 active, u32)
{
    add(radio->told, "mac%x %s%u ", omac, active ? "on band" : "off band", band);
    for (const auto &[bss, own_mac] : radio->bsses)
        if (!active && own_mac == omac)
            add(radio->refused, "own-MAC %x closes under BSS %u\n", omac, bss);
    active ? void(radio->own_macs.insert(omac)) : void(radio->own_macs.erase(omac));
    return 0;
}

static int bss_record(VSMP_ADAPTER *, BSS_INFO_ARGUMENT bss)
{
    const bool up = bss.State >= BSS_INFO_STATE_ACTIVE;
    add(radio->told, "bss%u %s %x ", bss.BssIndex, up ? "up" : "down", bss.BssInfoFeature);
    if (!up) {
        radio->bsses.erase(bss.BssIndex);
        return 0;
    }
    if (!radio->own_macs.contains(bss.OwnMacIdx))
        add(radio->refused, "BSS %u on own-MAC %x, which is not open\n", bss.BssIndex, bss.OwnMacIdx);
    for (const auto &[other, own_mac] : radio->bsses)
        if (other != bss.BssIndex && own_mac == bss.OwnMacIdx)
            add(radio->refused, "BSSs %u and %u on own-MAC %x\n", other, bss.BssIndex, own_mac);
    radio->bsses[bss.BssIndex] = bss.OwnMacIdx;
    return 0;
}

static int station_record(VSMP_ADAPTER *, STA_REC_CFG sta)
{
    add(radio->told, "sta%u:%u %x ", sta.WlanIdx, sta.ConnectionState, sta.EnableFeature);
    if (sta.WlanIdx >= MAX_LEN_OF_MAC_TABLE)
        add(radio->refused, "station %u\n", sta.WlanIdx);
    if (sta.ConnectionState && !radio->bsses.contains(sta.BssIndex))
        add(radio->refused, "station %u joins BSS %u, which is down\n", sta.WlanIdx, sta.BssIndex);
    sta.ConnectionState ? void(radio->stations.insert(sta.WlanIdx)) : void(radio->stations.erase(sta.WlanIdx));
    return 0;
}

static int edca_record(VSMP_ADAPTER *, const EDCA_SET *set)
{
    add(radio->told, "wmm%u%s ", set->WmmSet, set->bValid ? "" : " none");
    return 0;
}

static int band_record(VSMP_ADAPTER *, DBDC_BAND_CTRL *list)
{
    radio->band_ctrl = *list;
    return 0;
}

// --- the card ----------------------------------------------------------------------------------------------------
Radio::Radio(u8 dual_band)
{
    radio = this;
    ql5290_init(pAd);
    pAd->archOps.archDevInfoUpdate = device_record;
    pAd->archOps.archBssInfoUpdate = bss_record;
    pAd->archOps.archStaRecUpdate = station_record;
    pAd->archOps.archSetEdcaParm = edca_record;
    pAd->archOps.archSetDbdcCtrl = band_record;
    pAd->archOps.archSetWmmParam = nullptr;
    pAd->RfIcType = 25;
    pAd->Flags = fVSMP_ADAPTER_START_UP;
    pAd->ApCfg.BssidNum = MAX_MBSSID_NUM;

    HcCfgInit(pAd);
    WifiSysInfoInit(pAd);
    wpf_config_init(pAd);
    wpf_init(pAd);
    for (u32 slot = 0; slot < WDEV_NUM_MAX; slot++) {
        const u32 idx = slot % MAX_MBSSID_NUM;
        const bool is_link = slot >= LINK;
        WDEV &wdev = is_link ? pAd->ApCfg.ApCliTab[idx].wdev : pAd->ApCfg.MBSSID[idx].wdev;
        const bool on_5g = is_link ? idx == 1 : idx >= 8;
        wdev.PhyMode = on_5g ? WMODE_5G : WMODE_2G;
        wdev.channel = on_5g ? 36 : 6;
        wdev.if_addr[5] = u8(slot);
        wdev_init(pAd, &wdev, is_link ? WDEV_TYPE_APCLI : WDEV_TYPE_AP, &devices[slot], s32(idx), nullptr, pAd);
    }
    HwCtrlInit(pAd);
    start(dual_band);
    run();
}

Radio::~Radio()
{
    HwCtrlExit(pAd);
    HcCfgExit(pAd);
}

void Radio::start(u8 dual_band)
{
    pAd->CommonCfg.dbdc_mode = dual_band;
    WifiSysInfoReset(pAd, &pAd->WifiSysInfo);
    HcSetMaxStaNum(pAd);
    HcRadioInit(pAd, 0, dual_band);
}

std::string Radio::entries()
{
    constexpr const char *names[] = {"WMM", "MGMT", "BSS", "MBSS", "REPT", "MU", "BF", "PTA"};
    std::string list;
    add(list, "%u:", band_ctrl.DbdcEnable);
    for (u32 i = 0; i < band_ctrl.TotalNum; i++)
        add(list, " %s%u/%u", names[band_ctrl.Entry[i].Type], band_ctrl.Entry[i].Index, band_ctrl.Entry[i].BandIdx);
    return list;
}

std::string Radio::run()
{
    board.kernel.run(1000);
    return std::exchange(told, {});
}

// --- stations ----------------------------------------------------------------------------------------------------
MAC_TABLE_ENTRY *Radio::insert(WDEV *wdev, u32 type)
{
    const u8 wcid = HcAcquireUcastWcid(pAd, wdev);
    if (wcid >= MAX_LEN_OF_MAC_TABLE)
        return nullptr;
    MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
    entry = {.EntryType = type, .wdev = wdev, .pAd = pAd, .wcid = wcid, .tr_tb_idx = wcid};
    entry.ConnectionType = CONN_TYPE_INFRA_STA;
    pAd->MacTab.tr_entry[wcid].wcid = wcid;
    pAd->MacTab.tr_entry[wcid].PortSecured = PORT_SECURED;
    return &entry;
}

MAC_TABLE_ENTRY *Radio::join(WDEV *wdev)
{
    MAC_TABLE_ENTRY *entry = insert(wdev);
    const ASSOC_REQ_INFO assoc{.HtCapLen = 26};
    if (entry)
        WifiSysApPeerLinkUp(pAd, entry, &assoc);
    return entry;
}

void Radio::leave(MAC_TABLE_ENTRY *entry)
{
    WifiSysPeerLinkDown(pAd, entry);
    entry->EntryType = ENTRY_TYPE_FREE;
}

std::string Radio::taken()
{
    const HDEV_CFG &cfg = *pAd->pHdevCfg;
    const WIFISYS_INFO &info = pAd->WifiSysInfo;
    std::string list;
    if (cfg.OmacBitmap || cfg.ReptOmacBitmap || pAd->BssInfoIdxBitMap[0] || pAd->BssInfoIdxBitMap[1])
        add(list, "own-MACs %x %x, BSSs %x %x\n", cfg.OmacBitmap, cfg.ReptOmacBitmap, pAd->BssInfoIdxBitMap[0],
            pAd->BssInfoIdxBitMap[1]);
    for (const EDCA_SET &set : std::span(cfg.pWmmSet, WMM_SET_NUM))
        if (set.bValid || set.RfCnt)
            add(list, "WMM set %u\n", set.WmmSet);
    for (u32 wcid = 0; wcid < WTC_ENTRY_NUM; wcid++)
        if (cfg.WcidCtrl.Entry[wcid].State != WTC_STATE_FREE)
            add(list, "WCID %u in state %u\n", wcid, cfg.WcidCtrl.Entry[wcid].State);
    for (const HDEV_OBJ *obj : cfg.pObj)
        if (obj)
            add(list, "band object %u\n", obj->ObjIdx);
    if (info.DevInfoNum || info.BssInfoNum || info.StaRecNum)
        add(list, "records %u %u %u\n", info.DevInfoNum, info.BssInfoNum, info.StaRecNum);
    if (!own_macs.empty() || !bsses.empty() || !stations.empty())
        add(list, "in the firmware %zu %zu %zu\n", own_macs.size(), bsses.size(), stations.size());
    return list;
}
