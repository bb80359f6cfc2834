#include "ql_wifi/embedded/ap/ap_restart.h"
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/ap/commands/ap_cfg_bss.h"
#include "ql_wifi/embedded/ap/commands/ap_info.h"
#include "ql_wifi/embedded/ap/commands/ap_reports.h"
#include "ql_wifi/embedded/ap/stations/ap_auth.h"
#include "ql_wifi/embedded/ap/stations/ap_cfg_sta.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/commands/cmd_args.h"
#include "ql_wifi/embedded/common/commands/spectrum_cfg.h"
#include "ql_wifi/embedded/common/commands/value_cmds.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/wps/wsc_config.h"
#include "ql_wifi/embedded/common/wps/wsc_ioctl.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/dot1x.h"
#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/embedded/security/wpa/wpa_keys.h"
#include "ql_wifi/mcu/cmd_spectrum.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/private_commands.h"
#include "ql_wifi/txbf/airtime/vow_cmds.h"

#include <algorithm>
#include <cstring>

namespace {

// Copies a record from the request's buffer. Returns "other_length" if the buffer is not exactly as long as the record.
template <class Record>
int copy_record_from_user(const INFO_REQUEST &info, Record *record, int other_length = -T_EINVAL)
{
    return info.req->length == sizeof *record ? copy_request_record(info.req, record) : other_length;
}

// --- daemons --------------------------------------------------------------------------------------------------------
template <u32 OS_HANDLE::*Pid>
int set_daemon_pid(const INFO_REQUEST &info)
{
    le32 pid;
    if (const int status = copy_record_from_user(info, &pid, -T_EFAULT))
        return status;
    info.pAd->OS_Handle->*Pid = pid;
    constexpr bool is_iapp = Pid == &OS_HANDLE::IappPid;
    LOG(LOG_CFG, LOG_TRACE, is_iapp ? "VS_SET_APD_PID::(IappPid=%lu)\n" : "VS_SET_APD_PID::(ApdPid=%lu)\n", u32(pid));
    return 0;
}

template <void (*Serve)(VSMP_ADAPTER *, IOCTL_REQ_DATA *)>
int run_set_handler(const INFO_REQUEST &info)
{
    Serve(info.pAd, info.req);
    return 0;
}

// --- stations ----------------------------------------------------------------------------------------------------
int disconnect_station_and_repeater_client(const INFO_REQUEST &info)
{
    u8 a[ADDR_LEN];
    if (const int status = copy_record_from_user(info, &a, -T_EFAULT))
        return status;
    LOG(LOG_CFG, LOG_TRACE, "VS_SET_DEL_MAC_ENTRY::(%pM)\n", a);
    if (!find_station(info.pAd, a))
        return 0;
    disconnect_repeater_client(info.pAd, a, APCLI_DISCONNECT_SUB_MANUAL_DEL_ENTRY);
    disconnect_station(info.pAd, a, REASON_SENDER_LEFT);
    return 0;
}

int request_deauth(const INFO_REQUEST &info)
{
    DEAUTH_REQ request;
    if (const int status = copy_record_from_user(info, &request))
        return status;
    LOG(LOG_CFG, LOG_TRACE, "Set::OID_802_11_DEAUTHENTICATION\n");
    if (!MacTableLookup(info.pAd, request.Addr))
        return 0;
    if (!MlmeEnqueue(info.pAd, AP_AUTH_STATE_MACHINE, AP_AUTH_MSG_MLME_DEAUTH_REQ, sizeof request, &request, 0)) {
        LOG(LOG_CFG, LOG_TRACE, "Set::OID_802_11_DEAUTHENTICATION, Failed!!\n");
        return -T_ENOMEM;
    }
    MlmeWakeUp(info.pAd);
    LOG(LOG_CFG, LOG_TRACE, "Set::OID_802_11_DEAUTHENTICATION (Reason=%d)\n", request.Reason);
    return 0;
}

// --- settings of the BSS -----------------------------------------------------------------------------------------
int set_ssid_and_derive_pmk(const INFO_REQUEST &info)
{
    SSID_RECORD record;
    if (const int status = copy_record_from_user(info, &record))
        return status;
    if (record.length == 0 || record.length > SSID_LEN_MAX)
        return -T_EINVAL;
    const u32 len = u32(strnlen(record.text, record.length));
    set_ssid_and_clear_pmks(info.pAd, info.bss, record.text, len);
    SEC_CONFIG &sec = info.wdev->SecConfig;
    u8 pmk[LEN_PMK]; // the PMK of a PSK network depends on the SSID
    if (sec.AuthMode & AKM_KIND_PSK && SetWPAPSKKey(info.pAd, sec.PSK, u32(std::strlen(sec.PSK)),
                                                    reinterpret_cast<const u8 *>(info.bss->Ssid), len, pmk)) {
        os_move_mem(sec.PMK, pmk, sizeof pmk);
        set_wps_passphrase(&info.bss->WscControl, sec.PSK);
    }
    os_zero_mem(pmk, sizeof pmk);
    UpdateBeaconHandler(info.pAd, info.wdev, BCN_REASON_IE_CHANGE);
    return 0;
}

int set_cipher_and_restart_band(const INFO_REQUEST &info)
{
    le32 value;
    if (const int status = copy_record_from_user(info, &value))
        return status;
    const u32 cipher = SecEncryModeOldToNew(value & 0xFFFF);
    if (!cipher)
        return -T_EINVAL;
    info.wdev->SecConfig.NextCipher = cipher;
    const bool taken = restart_band_of(info.pAd, info.wdev);
    LOG(LOG_CFG, LOG_TRACE, "Set::OID_802_11_WEP_STATUS (=0x%x)\n", cipher);
    return taken ? 0 : -T_EIO;
}

int set_auth_mode_and_restart_band(const INFO_REQUEST &info)
{
    constexpr u32 modes = 10;
    le32 value;
    if (const int status = copy_record_from_user(info, &value))
        return status;
    if (value >= modes)
        return -T_EINVAL;
    // The value for "WEPAUTO" also allows open authentication, as it does in the private command.
    const u32 old = SecAuthModeOldToNew(value), mode = old & AKM_WEPAUTO ? old | AKM_OPEN : old;
    info.wdev->SecConfig.NextAuthMode = mode;
    info.wdev->PortSecured = PORT_NOT_SECURED;
    LOG(LOG_CFG, LOG_TRACE, "Set::OID_802_11_AUTHENTICATION_MODE (=0x%x) \n", mode);
    return restart_band_of(info.pAd, info.wdev) ? 0 : -T_EIO;
}

int store_passphrase(const INFO_REQUEST &info)
{
    struct {
        le32 length;
        char text[PASSPHRASE_LEN_MAX];
    } record;
    os_zero_mem(&record, sizeof record);
    if (info.req->length > sizeof record)
        return -T_EINVAL;
    if (!copy_from_user(&record, info.req->pointer, info.req->length))
        return -T_EFAULT;
    LOG(LOG_CFG, LOG_TRACE, "Set::OID_802_11_PASSPHRASE\n");

    char text[PASSPHRASE_LEN_MAX + 1] = {};
    u8 pmk[LEN_PMK];
    const u32 len = record.length;
    os_move_mem(text, record.text, sizeof record.text);
    const bool good =
        len <= PASSPHRASE_LEN_MAX && std::strlen(text) == len &&
        SetWPAPSKKey(info.pAd, text, len, reinterpret_cast<const u8 *>(info.bss->Ssid), info.bss->SsidLen, pmk);
    if (good) {
        Set_SecWPAPSK_Proc(info.pAd, text);
        os_move_mem(info.wdev->SecConfig.PMK, pmk, sizeof pmk);
        set_wps_passphrase(&info.bss->WscControl, text);
    } else {
        LOG(LOG_CFG, LOG_ERROR, "PassPhrase Generate Fail\n");
    }
    os_zero_mem(&record, sizeof record);
    os_zero_mem(text, sizeof text);
    os_zero_mem(pmk, sizeof pmk);
    return good ? 0 : -T_EINVAL;
}

int set_wps_uuid(const INFO_REQUEST &info)
{
    char text[36];
    u8 bytes[16];
    if (info.req->length == sizeof text) {
        if (const int status = copy_request_record(info.req, &text))
            return status;
        os_move_mem(info.wsc->Wsc_Uuid_Str, text, sizeof text);
        info.wsc->Wsc_Uuid_Str[sizeof text] = 0;
        LOG(LOG_CFG, LOG_TRACE, "UUID ASCII string: %s\n", info.wsc->Wsc_Uuid_Str);
        return 0;
    }
    if (const int status = copy_record_from_user(info, &bytes))
        return status;
    os_move_mem(info.wsc->Wsc_Uuid_E, bytes, sizeof bytes);
    for (const u8 byte : bytes)
        LOG_PIECE(LOG_CFG, LOG_TRACE, "%02x", byte);
    LOG_PIECE(LOG_CFG, LOG_TRACE, "\n");
    return 0;
}

// Reports whether a scan is running. Tools send this query with OID_SET_FLAG, so it is listed in kSets.
int query_scan_status(const INFO_REQUEST &info)
{
    LOG(LOG_CFG, LOG_TRACE, "Query::OID_802_11_SCAN_STATUS \n");
    return copy_record_to_user(info, u8(ScanRunning(info.pAd)));
}

// --- airtime fairness: the same settings as by private commands -----------------------------------------------------
template <PRIV_CMD_PROC Command, VALUE_LINE LINE, u16 CODE>
int set_airtime_feature_enabled(const INFO_REQUEST &info)
{
    u8 on;
    if (const int status = copy_request_record(info.req, &on))
        return status;
    LOG(LOG_CFG, LOG_TRACE, LINE.text, CODE, on);
    char text[8];
    os_format(text, "%d", on);
    return Command(info.pAd, text) ? 0 : -T_EINVAL;
}

// Calls the private command for each value in the request's buffer. The buffer contains the number of values, and then
// the values for group 0, group 1 and so on. Groups without a value keep their setting.
template <PRIV_CMD_PROC Command, VALUE_LINE LINE, u16 CODE>
int set_airtime_per_group(const INFO_REQUEST &info)
{
    struct {
        u8 num, reserved1;
        le16 value[VOW_GROUP_NUM];
    } list;
    constexpr u32 head = offsetof(decltype(list), value);
    if (info.req->length < head)
        return -T_EINVAL;
    if (!copy_from_user(&list, info.req->pointer, std::min<u32>(info.req->length, sizeof list)))
        return -T_EFAULT;
    const u32 num = std::min<u32>(list.num, (info.req->length - head) / sizeof(le16));
    int status = num > VOW_GROUP_NUM ? -T_EINVAL : 0;
    for (u32 group = 0; group < std::min(num, VOW_GROUP_NUM); group++) {
        LOG(LOG_CFG, LOG_TRACE, LINE.text, CODE, u16(list.value[group]));
        char text[16];
        os_format(text, "%d-%d", group, u16(list.value[group]));
        if (!Command(info.pAd, text))
            status = -T_EINVAL;
    }
    return status;
}

int ignore_airtime_base_oid(const INFO_REQUEST &) { return 0; }

// --- spectrum captures ----------------------------------------------------------------------------------------------
constexpr int CAPTURE_FAILED = -1; // the error code that tools expect

int start_spectrum_capture(const INFO_REQUEST &info)
{
    struct {
        le32 trigger, ring, event, node, length, stop_cycle, mac_event, address_low, address_high, band;
        u8 bw; // ignored: the driver determines the bandwidth
    } record;
    WIRE_SIZE(decltype(record), 41);
    os_zero_mem(&record, sizeof record);
    if (!copy_from_user(&record, info.req->pointer, std::min<u32>(info.req->length, sizeof record)))
        return -T_EFAULT;
    const ICAP_PARAM icap{.Trigger = record.trigger,
                          .RingCapEn = record.ring,
                          .TriggerEvent = record.event,
                          .CaptureNode = record.node,
                          .CaptureLen = record.length,
                          .CapStopCycle = record.stop_cycle,
                          .BW = u8(Get_Icap_WifiSpec_Bw_Info(info.pAd, record.node)),
                          .MACTriggerEvent = record.mac_event,
                          .SourceAddrLSB = record.address_low,
                          .SourceAddrMSB = record.address_high,
                          .Band = record.band};
    log_capture_settings("VSMPAPSetInformation", icap);
    return QlCmdWifiSpectrumParamSet(info.pAd, icap) == STATUS_OK ? 0 : CAPTURE_FAILED;
}

int query_spectrum_capture_status(const INFO_REQUEST &info)
{
    const int status = QlCmdWifiSpectrumResultGet(info.pAd) == CAPTURE_ENDED ? 0 : CAPTURE_FAILED;
    LOG(LOG_CFG, LOG_TRACE, "OID_802_11_WIFISPECTRUM_GET_CAPTURE_STOP_INFO Status : %d\n", status);
    return status;
}

int save_spectrum_samples(const INFO_REQUEST &info)
{
    return QlCmdWifiSpectrumRawDataProc(info.pAd) == STATUS_OK ? 0 : CAPTURE_FAILED;
}

#define AIRTIME_ROW(oid, set, command)                                                                                 \
    INFO_ROW { oid, set<command, #oid "(0x%08x) -> val %d\n", oid> }
constexpr INFO_ROW kSets[] = {
    {VS_SET_IAPP_PID, set_daemon_pid<&OS_HANDLE::IappPid>},
    {VS_SET_APD_PID, set_daemon_pid<&OS_HANDLE::ApdPid>},
    {VS_SET_DEL_MAC_ENTRY, disconnect_station_and_repeater_client},
    {OID_802_11_SSID, set_ssid_and_derive_pmk, CMD_FOR_BSS},
    {OID_802_11_WEP_STATUS, set_cipher_and_restart_band, CMD_FOR_BSS},
    {OID_802_11_AUTHENTICATION_MODE, set_auth_mode_and_restart_band, CMD_FOR_BSS},
    {OID_802_11_DEAUTHENTICATION, request_deauth},
    {OID_802_11_PASSPHRASE, store_passphrase, CMD_FOR_BSS},
    {OID_802_11_SCAN_STATUS, query_scan_status},
    {VS_OID_802_11_WPA2_ADD_PMKID_CACHE, run_set_handler<VSMPIoctlAddPMKIDCache>, CMD_FOR_BSS},
    {OID_802_DOT1X_RADIUS_DATA, run_set_handler<Dot1xIoctlRadiusData>, CMD_FOR_BSS},
    {OID_802_DOT1X_ADD_WPA_KEY, run_set_handler<Dot1xIoctlAddWPAKey>, CMD_FOR_BSS},
    {OID_802_DOT1X_STATIC_WEP_COPY, run_set_handler<Dot1xIoctlStaticWepCopy>, CMD_FOR_BSS},
    {OID_802_DOT1X_IDLE_TIMEOUT, run_set_handler<VSMPIoctlSetIdleTimeout>},
    {VS_OID_WSC_QUERY_UUID, set_wps_uuid, CMD_FOR_BSS},
    {VS_OID_WSC_SET_SELECTED_REGISTRAR, set_selected_registrar, CMD_FOR_BSS},
    {VS_OID_WSC_EAPMSG, queue_daemon_message, CMD_FOR_BSS},
    {VS_OID_WSC_READ_UFD_FILE, configure_bss_from_ufd_file, CMD_FOR_BSS},
    {VS_OID_WSC_WRITE_UFD_FILE, write_settings_to_ufd_file, CMD_FOR_BSS},
    {OID_802_11_VOW_BASE, ignore_airtime_base_oid},
    AIRTIME_ROW(OID_802_11_VOW_BW_AT_EN, set_airtime_per_group, set_vow_airtime_ctrl_en),
    AIRTIME_ROW(OID_802_11_VOW_BW_TPUT_EN, set_airtime_per_group, set_vow_bw_ctrl_en),
    AIRTIME_ROW(OID_802_11_VOW_ATF_EN, set_airtime_feature_enabled, set_vow_airtime_fairness_en),
    AIRTIME_ROW(OID_802_11_VOW_RX_EN, set_airtime_feature_enabled, set_vow_rx_airtime_en),
    AIRTIME_ROW(OID_802_11_VOW_GROUP_MAX_RATE, set_airtime_per_group, set_vow_max_rate),
    AIRTIME_ROW(OID_802_11_VOW_GROUP_MIN_RATE, set_airtime_per_group, set_vow_min_rate),
    AIRTIME_ROW(OID_802_11_VOW_GROUP_MAX_RATIO, set_airtime_per_group, set_vow_max_ratio),
    AIRTIME_ROW(OID_802_11_VOW_GROUP_MIN_RATIO, set_airtime_per_group, set_vow_min_ratio),
    {OID_802_11_WIFISPECTRUM_SET_PARAMETER, start_spectrum_capture},
    {OID_802_11_WIFISPECTRUM_GET_CAPTURE_STOP_INFO, query_spectrum_capture_status},
    {OID_802_11_WIFISPECTRUM_DUMP_RAW_DATA, save_spectrum_samples},
};

} // namespace

int VSMPAPSetInformation(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req, u16 code)
{
    const int status = serve_oid_request(pAd, req, kSets, code & ~OID_SET_FLAG);
    if (status == -T_EOPNOTSUPP)
        LOG(LOG_CFG, LOG_TRACE, "Set::unknown IOCTL's subcmd = 0x%08x\n", code);
    return status;
}
