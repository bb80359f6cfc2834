// Prints the driver's current records of own addresses, BSSs and stations.
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

static constexpr const char *RULE = "===============================";

static void show_addr(const char *text, const u8 *addr)
{
    LOG(LOG_ANY, LOG_OFF, text, addr[0], addr[1], addr[2], addr[3], addr[4], addr[5]);
}

static const char *network_type_name(u32 type)
{
    static constexpr struct {
        u32 bit;
        const char *name;
    } kNames[] = {{NETWORK_INFRA, "NETWORK_INFRA"}, {NETWORK_P2P, "NETWORK_P2P"}, {NETWORK_IBSS, "NETWORK_IBSS"},
                  {NETWORK_MESH, "NETWORK_MESH"},   {NETWORK_BOW, "NETWORK_BOW"}, {NETWORK_WDS, "NETWORK_WDS"}};
    for (const auto &row : kNames)
        if (type & row.bit)
            return row.name;
    return "UND";
}

static void WifiSysBssInfoListDump(WIFISYS_INFO *info)
{
    for (const BSS_INFO_ARGUMENT &bss : ListEach<&BSS_INFO_ARGUMENT::list>(&info->BssInfoHead)) {
        LOG(LOG_ANY, LOG_OFF, "#####WdevIdx (%d)#####", bss.pWdev->wdev_idx);
        LOG(LOG_ANY, LOG_OFF, "State: %d", bss.State);
        show_addr("Bssid: %x:%x:%x:%x:%x:%x", bss.Bssid);
        LOG(LOG_ANY, LOG_OFF, "CipherSuit: %d", bss.CipherSuit);
        LOG(LOG_ANY, LOG_OFF, "NetworkType: %s", network_type_name(bss.NetworkType));
        LOG(LOG_ANY, LOG_OFF, "OwnMacIdx: %d", bss.OwnMacIdx);
        LOG(LOG_ANY, LOG_OFF, "BssInfoFeature: %x", bss.BssInfoFeature);
        LOG(LOG_ANY, LOG_OFF, "ConnectionType: %d", bss.ConnectionType);
        LOG(LOG_ANY, LOG_OFF, "BcMcWlanIdx: %d", bss.BcMcWlanIdx);
        LOG(LOG_ANY, LOG_OFF, "BssIndex: %d", bss.BssIndex);
        LOG(LOG_ANY, LOG_OFF, "PeerWlanIdx: %d", bss.PeerWlanIdx);
        LOG(LOG_ANY, LOG_OFF, "WmmIdx: %d", bss.WmmIdx);
        LOG(LOG_ANY, LOG_OFF, "BcTransmit: (Mode/BW/MCS) %d/%d/%d", bss.BcTransmit.MODE, bss.BcTransmit.BW,
            bss.BcTransmit.MCS);
        LOG(LOG_ANY, LOG_OFF, "McTransmit: (Mode/BW/MCS) %d/%d/%d", bss.McTransmit.MODE, bss.McTransmit.BW,
            bss.McTransmit.MCS);
    }
}

static void show_bss_records(WIFISYS_INFO *info)
{
    LOG(LOG_ANY, LOG_OFF, "Current BssInfo Num: %d", info->BssInfoNum);
    WifiSysBssInfoListDump(info);
}

void WifiSysInfoBssInfoDump(VSMP_ADAPTER *pAd) { show_bss_records(&pAd->WifiSysInfo); }

void WifiSysInfoDump(VSMP_ADAPTER *pAd)
{
    WIFISYS_INFO *info = &pAd->WifiSysInfo;
    LOG(LOG_ANY, LOG_OFF, RULE);
    LOG(LOG_ANY, LOG_OFF, "Current DevInfo Num: %d", info->DevInfoNum);
    for (const WIFISYS_DEV_INFO &dev : ListEach<&WIFISYS_DEV_INFO::list>(&info->DevInfoHead)) {
        LOG(LOG_ANY, LOG_OFF, "#####WdevIdx (%d)#####", dev.pWdev->wdev_idx);
        LOG(LOG_ANY, LOG_OFF, "Active: %d", dev.Active);
        LOG(LOG_ANY, LOG_OFF, "BandIdx: %d", dev.BandIdx);
        LOG(LOG_ANY, LOG_OFF, "EnableFeature: %d", dev.EnableFeature);
        LOG(LOG_ANY, LOG_OFF, "OwnMacIdx: %d", dev.OwnMacIdx);
        show_addr("OwnMacAddr: %x:%x:%x:%x:%x:%x", dev.OwnMacAddr);
    }
    LOG(LOG_ANY, LOG_OFF, RULE);
    show_bss_records(info);
    LOG(LOG_ANY, LOG_OFF, RULE);
    LOG(LOG_ANY, LOG_OFF, "Current StaRec Num: %d", info->StaRecNum);
    for (const WIFISYS_STA_REC &sta : ListEach<&WIFISYS_STA_REC::list>(&info->StaRecHead)) {
        LOG(LOG_ANY, LOG_OFF, "#####MacEntry (%d)#####", sta.pOwner->wcid);
        show_addr("PeerAddr: %x:%x:%x:%x:%x:%x", sta.pOwner->Addr);
        LOG(LOG_ANY, LOG_OFF, "WlanIdx: %d", sta.WlanIdx);
        LOG(LOG_ANY, LOG_OFF, "BssIndex: %d", sta.BssIndex);
        LOG(LOG_ANY, LOG_OFF, "ConnectionState: %d", sta.ConnectionState);
        LOG(LOG_ANY, LOG_OFF, "ConnectionType: %d", sta.ConnectionType);
        LOG(LOG_ANY, LOG_OFF, "EnableFeature: %x", sta.EnableFeature);
    }
    LOG(LOG_ANY, LOG_OFF, RULE);
}
