#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/ap/commands/ap_info.h"
#include "ql_wifi/embedded/ap/commands/ap_ioctl.h"
#include "ql_wifi/embedded/ap/commands/ap_reports.h"
#include "ql_wifi/embedded/common/commands/driver_version.h"
#include "ql_wifi/embedded/common/commands/spectrum_cfg.h"
#include "ql_wifi/embedded/common/commands/value_cmds.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/wps/wsc_ioctl.h"
#include "ql_wifi/embedded/security/dot1x.h"
#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mcu/cmd_spectrum.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/private_commands.h"

#include <cstring>

namespace {

// --- queries of one value ----------------------------------------------------------------------------------------
template <class Value, u32 (*Read)(const INFO_REQUEST &), VALUE_LINE LINE>
int query_value(const INFO_REQUEST &info)
{
    const u32 value = Read(info);
    const int status = copy_record_to_user(info, Value(value));
    if (LINE.text[0])
        LOG(LOG_CFG, LOG_TRACE, LINE.text, value);
    return status;
}
#define QUERY_VALUE(Value, line, ...)                                                                                  \
    query_value<Value, [](const INFO_REQUEST &info) -> u32 { return __VA_ARGS__; }, VALUE_LINE(line)>

template <VALUE_LINE LINE>
int query_interface_bssid(const INFO_REQUEST &info)
{
    if (LINE.text[0])
        LOG(LOG_CFG, LOG_TRACE, LINE.text);
    return copy_reply_to_caller(info.req, info.wdev->bssid);
}

// --- SSID, BSSID, mode, channel and version ----------------------------------------------------------------------
int query_link_ssid(const INFO_REQUEST &info)
{
    if (!info.link->Enable)
        return 0;
    SSID_RECORD record;
    os_zero_mem(&record, sizeof record);
    record.length = info.link->SsidLen;
    os_move_mem(record.text, info.link->Ssid, std::min<u32>(info.link->SsidLen, SSID_LEN_MAX));
    const int status = copy_record_to_user(info, record);
    LOG(LOG_CLIENT, LOG_TRACE, "Query Apcli::OID_802_11_SSID (Len=%d, ssid=%s)\n", info.link->SsidLen, info.link->Ssid);
    return status;
}

// Returns the BSSID of the main BSS or of an enabled client link. For any other interface, the query succeeds, but the
// caller's buffer stays as it is.
int query_main_or_link_bssid(const INFO_REQUEST &info)
{
    const u8 *a = info.wdev->bssid;
    if (info.link ? !info.link->Enable : info.bss != &info.pAd->ApCfg.MBSSID[0])
        return 0;
    const int status = copy_reply_to_caller(info.req, info.wdev->bssid);
    if (info.link)
        LOG(LOG_CFG, LOG_INFO, "IOCTL::SIOCGIWAP(=%pM)\n", a);
    else
        LOG(LOG_CFG, LOG_TRACE, "Query::OID_802_11_BSSID (%pM)\n", a);
    return status;
}

int query_phy_mode(const INFO_REQUEST &info)
{
    const u8 mode = info.wdev->PhyMode;
    const int status = copy_record_to_user(info, le32(mode));
    char *names = wmode_2_str(mode);
    LOG(LOG_CFG, LOG_TRACE, "Query::VS_OID_802_11_PHY_MODE (=%lu), %s\n", mode, names ? names : "Null");
    if (names)
        os_free_mem(names);
    return status;
}

int query_channel(const INFO_REQUEST &info)
{
    const u8 channel = info.wdev->channel;
    LOG(LOG_CFG, LOG_TRACE, "Query::OID_802_11_CURRENTCHANNEL \n");
    LOG(LOG_CFG, LOG_TRACE, "sizeof UCHAR=%d, channel=%d \n", u32(sizeof channel), channel);
    const int status = copy_record_to_user(info, channel);
    LOG(LOG_CFG, LOG_TRACE, "Status=%d\n", status);
    return status;
}

int query_version(const INFO_REQUEST &info)
{
    LOG(LOG_CFG, LOG_TRACE, "Query::VS_OID_VERSION_INFO \n");
    return copy_reply_to_caller(info.req, {reinterpret_cast<const u8 *>(DRIVER_VERSION), sizeof DRIVER_VERSION - 1});
}

int ignore_signal_query(const INFO_REQUEST &)
{
    LOG(LOG_CFG, LOG_TRACE, "Query::VS_QUERY_SIGNAL_CONTEXT \n");
    return 0;
}

// --- queries of records ------------------------------------------------------------------------------------------
int query_access_list(const INFO_REQUEST &info)
{
    const u16 declared = info.req->length;
    if (declared < sizeof info.bss->AccessControlList)
        return -T_EINVAL;
    const int status = copy_record_to_user(info, info.bss->AccessControlList);
    info.req->length = declared;
    return status;
}

int query_link_port_state(const INFO_REQUEST &info)
{
    const MAC_TABLE_ENTRY *pEntry = root_ap_of(info.pAd, *info.link);
    if (!pEntry || !is_root_ap(pEntry))
        return -T_EOPNOTSUPP;
    const bool secured = info.pAd->MacTab.tr_entry[pEntry->tr_tb_idx].PortSecured == PORT_SECURED;
    return copy_record_to_user(info, le32(secured));
}

int query_card_statistics(const INFO_REQUEST &info)
{
    const MacCounters &c = *info.pAd;
    u64 record[24] = {};
    ignore_failure(update_tx_totals(info.pAd)); // if this fails, the totals of the last query are reported
    record[1] = c.TxSuccessCount + c.MulticastTransmittedFrameCount;
    record[2] = c.MulticastTransmittedFrameCount;
    record[3] = c.TxFailCount;
    record[9] = c.FrameDuplicateCount;
    record[10] = c.ReceivedFragmentCount;
    record[11] = c.MulticastReceivedFrameCount;
    record[12] = c.RealFcsErrCount;
    record[13] = c.TxSuccessCount;
    record[14] = c.WEPUndecryptableCount;
    LOG(LOG_CFG, LOG_TRACE, "Query::OID_802_11_STATISTICS \n");
    return copy_record_to_user(info, record);
}

int query_bss_statistics(const INFO_REQUEST &info)
{
    const NET_COUNTERS &c = info.bss->counters;
    const GROUP_AND_DROP_COUNTERS &cast = info.bss->cast;
    const auto to_one = [](u32 all, u64 multicast, u64 broadcast) { return all - u32(multicast + broadcast); };
    const u32 record[14] = {c.TxCount,
                            c.RxCount,
                            c.ReceivedByteCount,
                            c.TransmittedByteCount,
                            c.RxErrorCount,
                            cast.RxDropped,
                            c.TxErrorCount,
                            to_one(c.TxCount, cast.MulticastTx, cast.BroadcastTx),
                            u32(cast.MulticastTx),
                            u32(cast.BroadcastTx),
                            to_one(c.RxCount, cast.MulticastRx, cast.BroadcastRx),
                            u32(cast.MulticastRx),
                            u32(cast.BroadcastRx),
                            0};
    return copy_record_to_user(info, record);
}

int query_wps_uuid(const INFO_REQUEST &info)
{
    LOG(LOG_CFG, LOG_TRACE, "Query::VS_OID_WSC_QUERY_UUID \n");
    char text[37] = {};
    os_move_mem(text, info.wsc->Wsc_Uuid_Str, sizeof text - 1);
    return copy_record_to_user(info, text);
}

int query_wps_credentials(const INFO_REQUEST &info)
{
    if (info.link)
        LOG(LOG_CFG, LOG_TRACE,
            "IF(apcli : %d) VS_OID_802_11_WSC_QUERY_PROFILE :: This command is from apcli interface now.\n",
            info.pAd->OS_Handle->ioctl_if);
    WSC_PROFILE profile = info.wsc->WscProfile;
    WSC_CREDENTIAL &first = profile.Profile[0];
    if (first.AuthType == 1 && first.EncrType == 1) { // open authentication without encryption: there is no key
        os_zero_mem(first.Key, sizeof first.Key);
        first.KeyLength = 0;
    }
    LOG(LOG_CFG, LOG_TRACE, "Query::VS_OID_802_11_WSC_QUERY_PROFILE \n");
    return copy_record_to_user(info, profile);
}

int query_wps_peer(const INFO_REQUEST &info)
{
    LOG(LOG_CFG, LOG_TRACE, "Query::VS_OID_WSC_QUERY_PEER_INFO_ON_RUNNING \n");
    return info.wsc->WscState < WSC_STATE_RX_M2D ? -T_EFAULT : copy_record_to_user(info, info.wsc->WscPeerInfo);
}

// Returns the client link with the index of the request's interface: a query on "vn1" reads a value of "apcli1". If no
// link has this index, returns the first link.
const APCLI_ENTRY &link_with_index_of_request(const INFO_REQUEST &info)
{
    const u32 idx = info.pAd->OS_Handle->ioctl_if;
    if (idx < MAX_APCLI_NUM)
        return info.pAd->ApCfg.ApCliTab[idx];
    LOG(LOG_CFG, LOG_TRACE, "%s> Error! apcli-idx > MAX_APCLI_NUM!\n", "VSMPAPQueryInformation");
    return info.pAd->ApCfg.ApCliTab[0];
}

// --- queries whose handlers write the reply themselves -----------------------------------------------------------
template <void (*Serve)(VSMP_ADAPTER *, IOCTL_REQ_DATA *), VALUE_LINE LINE>
int run_query_handler(const INFO_REQUEST &info)
{
    if (LINE.text[0])
        LOG(LOG_CFG, LOG_TRACE, LINE.text);
    Serve(info.pAd, info.req);
    return 0;
}

constexpr INFO_ROW kQueries[] = {
    {OID_802_11_NETWORK_TYPES_SUPPORTED,
     QUERY_VALUE(u8, "Query::OID_802_11_NETWORK_TYPES_SUPPORTED \n", info.pAd->RfIcType)},
    {VS_QUERY_SIGNAL_CONTEXT, ignore_signal_query},
    {VS_OID_802_11_COUNTRY_REGION,
     QUERY_VALUE(le32, "Query::VS_OID_802_11_COUNTRY_REGION (=%lu)\n", info.pAd->CommonCfg.CountryRegion)},
    {OID_802_11_SSID, query_link_ssid, CMD_FOR_LINK},
    {OID_802_11_BSSID, query_main_or_link_bssid},
    {VS_OID_802_11_PHY_MODE, query_phy_mode},
    {VS_OID_802_11_PREAMBLE,
     QUERY_VALUE(le32, "Query::VS_OID_802_11_PREAMBLE(=%lu)\n", info.pAd->CommonCfg.TxPreamble)},
    {OID_802_11_AUTHENTICATION_MODE, QUERY_VALUE(le32, "Query::OID_802_11_AUTHENTICATION_MODE \n",
                                                 SecAuthModeNewToOld(auth_mode_for_next_start(info.wdev->SecConfig)))},
    {OID_802_11_TX_PACKET_BURST,
     QUERY_VALUE(u8, "Query::OID_802_11_TX_PACKET_BURST (=%d)\n", info.pAd->CommonCfg.bEnableTxBurst)},
    {VS_OID_ACL_LIST_QUERY, query_access_list, CMD_FOR_BSS},
    {OID_802_11_CHANNEL_WIDTH,
     QUERY_VALUE(u8, "Query::OID_802_11_CHANNEL_WIDTH (=%lu)\n", wlan_config_get_ht_bw(info.wdev))},
    {OID_802_11_BEACON_PERIOD,
     QUERY_VALUE(le32, "Query::OID_802_11_BEACON_PERIOD (=%lu)\n", info.pAd->CommonCfg.BeaconPeriod)},
    {OID_802_11_HT_STBC,
     QUERY_VALUE(le32, "Query::OID_802_11_HT_STBC(=%u)\n", wlan_config_get_ht_stbc(info.wdev) != 0)},
    {OID_802_11_UAPSD, QUERY_VALUE(u8, "Query::OID_802_11_UAPSD (=%d)\n", info.bss->UapsdCapable), CMD_FOR_BSS},
    {OID_802_11_COEXISTENCE,
     QUERY_VALUE(u8, "Query::OID_802_11_COEXISTENCE (=%d)\n", info.pAd->CommonCfg.bBssCoexEnable)},
    {OID_802_11_AMSDU, QUERY_VALUE(le32, "Query::OID_802_11_AMSDU (=%lu)\n",
                                   (info.pAd->CommonCfg.BACapability & BA_CAP_AMSDU_ENABLE) != 0)},
    {OID_802_11_AMPDU,
     QUERY_VALUE(le32, "Query::OID_802_11_AMPDU (=%lu)\n", (info.pAd->CommonCfg.REGBACapability & BA_CAP_AUTO) != 0)},
    {OID_802_11_ASSOLIST, run_query_handler<VSMPAPGetAssoMacTable, VALUE_LINE("Query::OID_802_11_ASSOLIST \n")>},
    {OID_802_11_CURRENT_CRED, run_query_handler<VSMPGetCurrentCred, VALUE_LINE("Query::OID_802_11_CURRENT_CRED \n")>,
     CMD_FOR_BSS},
    {OID_802_DOT1X_RADIUS_CONF,
     run_query_handler<Dot1xIoctlQueryRadiusConf, VALUE_LINE("Query::Get Radius setting(3445)\n")>, CMD_FOR_BSS},
    {OID_802_DOT1X_QUERY_STA_AID, run_query_handler<VSMPIoctlQueryStaAid, VALUE_LINE("")>},
    {VS_OID_VERSION_INFO, query_version},
    {VS_OID_APCLI_LINK_STATUS, query_link_port_state, CMD_FOR_LINK},
    {OID_802_11_STATISTICS, query_card_statistics},
    {VS_OID_802_11_TX_POWER_LEVEL_1, QUERY_VALUE(le32, "Query::VS_OID_802_11_TX_POWER_LEVEL_1 (=%lu)\n",
                                                 info.pAd->CommonCfg.TxPowerPercentage[HcGetBandByWdev(info.wdev)])},
    {OID_802_11_SET_IEEE8021X,
     QUERY_VALUE(le32, "Query::OID_802_11_SET_IEEE8021X \n", info.wdev->SecConfig.IEEE8021X == TRUE)},
    {VS_OID_802_11_QUERY_WMM, QUERY_VALUE(u8, "Query::VS_OID_802_11_QUERY_WMM (=%d)\n", info.wdev->bWmmCapable)},
    {VS_OID_MBSS_STATISTICS, query_bss_statistics, CMD_FOR_BSS},
    {OID_802_11_CURRENTCHANNEL, query_channel},
    {VS_OID_BSS_MAC_ADDRESS, query_interface_bssid<VALUE_LINE("")>, CMD_FOR_BSS},
    {VS_OID_APCLI_WSC_PIN_CODE,
     QUERY_VALUE(le32, "Query::VS_OID_APCLI_WSC_PIN_CODE \n", link_with_index_of_request(info).WscControl.WscPinCode)},
    {VS_OID_WSC_FRAGMENT_SIZE, QUERY_VALUE(le16, "Query::VS_OID_WSC_FRAGMENT_SIZE (=%d)\n", info.wsc->WscFragSize)},
    {VS_OID_WSC_V2_SUPPORT, QUERY_VALUE(u8, "Query::VS_OID_WSC_V2_SUPPORT (=%d)\n", info.wsc->bEnableWpsV2)},
    {VS_OID_WSC_CONFIG_STATUS, QUERY_VALUE(u8, "Query::VS_OID_WSC_CONFIG_STATUS \n", info.wsc->WscConfStatus)},
    {VS_OID_802_11_WSC_QUERY_PROFILE, query_wps_credentials},
    {VS_OID_WSC_QUERY_STATUS, QUERY_VALUE(le32, "Query::VS_OID_WSC_QUERY_STATUS \n", info.wsc->WscStatus)},
    {VS_OID_WSC_PIN_CODE, QUERY_VALUE(le32, "Query::VS_OID_WSC_PIN_CODE \n", info.wsc->WscPinCode)},
    {VS_OID_WSC_QUERY_UUID, query_wps_uuid},
    {VS_OID_WSC_QUERY_PEER_INFO_ON_RUNNING, query_wps_peer, CMD_FOR_BSS},
    {VS_OID_WSC_MAC_ADDRESS, query_interface_bssid<VALUE_LINE("Query::VS_OID_WSC_MAC_ADDRESS \n")>, CMD_FOR_BSS},
    {OID_802_11_WIFISPECTRUM_GET_CAPTURE_BW,
     QUERY_VALUE(u8, "Query::OID_802_11_WIFISPECTRUM_GET_CAPTURE_BW CaptureBw = %d\n",
                 Get_Icap_WifiSpec_Bw_Info(info.pAd, Get_Icap_WifiSpec_Capture_Node_Info(info.pAd)))},
    {OID_802_11_WIFISPECTRUM_GET_CENTRAL_FREQ,
     QUERY_VALUE(le16, "Query::OID_802_11_WIFISPECTRUM_GET_CENTRAL_FREQ CentralFreq = %d\n",
                 Get_Icap_WifiSpec_CentralFreq_Info(info.pAd, Get_Icap_WifiSpec_Capture_Node_Info(info.pAd)))},
};

int serve_oid_ioctl(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    return call.subcode & OID_SET_FLAG ? VSMPAPSetInformation(pAd, call.req, call.subcode)
                                       : VSMPAPQueryInformation(pAd, call.req, call.subcode);
}
constexpr IOCTL_CODE_ROW kCodes[] = {{CMD_VSPRIV_IOCTL_INFORMATION, serve_oid_ioctl}};

} // namespace

const COMMAND_FILE ap_query_cmds{.codes = kCodes};

int serve_oid_request(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req, std::span<const INFO_ROW> rows, u16 code)
{
    const INFO_REQUEST info = {
        pAd, req, wdev_of_request(pAd), wsc_of_request(pAd), bss_of_request(pAd), link_of_request(pAd)};
    if (!info.wdev || (info.bss && pAd->OS_Handle->ioctl_if >= pAd->ApCfg.BssidNum))
        return -T_EFAULT;
    for (const INFO_ROW &row : rows)
        if (row.code == code && (row.target == CMD_FOR_ANY || (row.target == CMD_FOR_LINK) == (info.link != nullptr)))
            return row.serve(info);
    return -T_EOPNOTSUPP;
}

int VSMPAPQueryInformation(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req, u16 code)
{
    const int status = serve_oid_request(pAd, req, kQueries, code);
    if (status == -T_EOPNOTSUPP && code == OID_802_11_SSID)
        return 0; // a BSS ignores this query: tools read its SSID by SIOCGIWESSID
    if (status == -T_EOPNOTSUPP)
        LOG(LOG_CFG, LOG_TRACE, "Query::unknown IOCTL's subcmd = 0x%08x, apidx=%d\n", code, pAd->OS_Handle->ioctl_if);
    return status;
}
