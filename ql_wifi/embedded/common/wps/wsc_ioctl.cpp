#include "ql_wifi/embedded/common/wps/wsc_ioctl.h"

#include "ql_wifi/embedded/ap/ap_restart.h"
#include "ql_wifi/embedded/ap/commands/ap_cfg_bss.h"
#include "ql_wifi/embedded/ap/commands/ap_info.h"
#include "ql_wifi/embedded/ap/commands/ap_ioctl.h"
#include "ql_wifi/embedded/common/commands/reply_text.h"
#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/profile/profile_file.h"
#include "ql_wifi/embedded/common/tasks/mlme.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_cmds.h"
#include "ql_wifi/embedded/common/wps/wsc_daemon.h"
#include "ql_wifi/embedded/common/wps/wsc_frame.h"
#include "ql_wifi/embedded/common/wps/wsc_ie.h"
#include "ql_wifi/embedded/common/wps/wsc_messages.h"
#include "ql_wifi/embedded/common/wps/wsc_peers.h"
#include "ql_wifi/embedded/common/wps/wsc_timers.h"
#include "ql_wifi/embedded/common/wps/wsc_tlv.h"
#include "ql_wifi/embedded/common/wps/wsc_types.h"
#include "ql_wifi/embedded/common/wps/wsc_xml.h"
#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/os/linux/user.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

#include <algorithm>
#include <cstring>

// --- factory settings of a BSS ---------------------------------------------------------------------------------------
// Applies the factory settings. The SSID is set last, because this restarts the band, and the BSS then uses all new
// settings.
int VSMPIoctlSetWSCOOB(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *)
{
    MBSS_ENTRY *bss = bss_of_request(pAd);
    if (!bss) {
        LOG(LOG_CLIENT, LOG_TRACE, "IF(apcli%d) Set_WscPinCode_Proc:: Ap Client doesn't need this command.\n",
            pAd->OS_Handle->ioctl_if);
        return 0;
    }
    char passphrase[sizeof pAd->WscOobPassphrase];
    os_move_mem(passphrase, pAd->WscOobPassphrase, sizeof passphrase);
    if (std::strlen(passphrase) < PASSPHRASE_LEN_MIN) {
        LOG(LOG_CFG, LOG_ERROR, "IF(vn%d) WscOobPassphrase is not configured\n", bss->wdev.func_idx);
        return -T_EINVAL;
    }
    SEC_CONFIG *sec = &bss->wdev.SecConfig;
    pAd->OS_Handle->pSecConfig = sec;
    char unlocked[] = "0", not_configured[] = "1", ssid[SSID_LEN_MAX + 1];
    Set_WscSetupLock_Proc(pAd, unlocked);
    Set_AP_WscConfStatus_Proc(pAd, not_configured);
    sec->NextAuthMode = AKM_WPAPSK;
    // WPS version 2 is not available with TKIP alone.
    sec->NextCipher = bss->WscControl.bEnableWpsV2 ? CIPHER_TKIPCCMP128 : CIPHER_TKIP;
    Set_SecWPAPSK_Proc(pAd, passphrase);
    os_zero_mem(passphrase, sizeof passphrase);
    const u8 *own = bss->wdev.bssid;
    os_format(ssid, "VesnorInitialAP%02X%02X%02X", own[3], own[4], own[5]);
    const bool taken = Set_AP_SSID_Proc(pAd, ssid);
    LOG(LOG_CFG, LOG_TRACE, "IF(vn%d) Set_WscOOB_Proc\n", bss->wdev.func_idx);
    return taken ? 0 : -T_EIO;
}

// --- credential of a BSS -----------------------------------------------------------------------------------------
namespace {

struct Credential {
    le16 status;
    char ssid[SSID_LEN_MAX];
    u8 ssid_len;
    le16 auth_type, encry_type;
    u8 key_idx;
    char key[64];
    u8 key_len;
};
WIRE_SIZE(Credential, 105);

void set_credential_key(const MBSS_ENTRY &bss, Credential &record)
{
    enum : u16 { NONE = 1, WEP = 2, FIRST_OF_WPA = 4 };
    const SEC_CONFIG &sec = bss.wdev.SecConfig;
    const u16 type = record.encry_type;
    record.key_idx = 1;
    if (type == WEP) {
        const u8 id = wep_key_id_for_next_start(sec);
        const SEC_WEP_KEY &key = wep_key_for_next_start(sec, id);
        record.key_idx = u8(id + 1);
        record.key_len = key.KeyLen;
        write_hex_text({key.Key, key.KeyLen}, record.key);
    } else if (type >= FIRST_OF_WPA) {
        const WSC_CTRL &wsc = bss.WscControl;
        record.key_idx = 2;
        record.key_len = u8(std::min<u32>(wsc.WpaPskLen, sizeof record.key));
        os_move_mem(record.key, wsc.WpaPsk, record.key_len);
    }
}

int copy_credential_to_user(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req, const char *who)
{
    const MBSS_ENTRY *bss = bss_of_request(pAd);
    if (!bss)
        return -T_EOPNOTSUPP;
    const SEC_CONFIG &sec = bss->wdev.SecConfig;
    Credential record;
    os_zero_mem(&record, sizeof record);
    record.status = bss->WscControl.WscConfStatus;
    record.ssid_len = bss->SsidLen;
    os_move_mem(record.ssid, bss->Ssid, std::min<u32>(bss->SsidLen, SSID_LEN_MAX));
    const u32 auth_mode = auth_mode_for_next_start(sec), cipher = cipher_for_next_start(sec);
    record.auth_type = WscGetAuthType(auth_mode);
    record.encry_type = WscGetEncryType(cipher);
    set_credential_key(*bss, record);
    const int status = copy_reply_to_caller(req, {reinterpret_cast<const u8 *>(&record), sizeof record});
    if (status)
        LOG(LOG_CFG, LOG_TRACE, "%s: copy_to_user() fail\n", who);
    os_zero_mem(record.key, sizeof record.key);

    const char *mode_text = auth_mode & AKM_KIND_PSK ? "WPAPSKWPA2PSK" : WscGetAuthTypeStr(record.auth_type);
    const char *cipher_text = cipher & CIPHER_TKIPCCMP128 ? "TKIPAES" : WscGetEncryTypeStr(record.encry_type);
    LOG(LOG_CFG, LOG_TRACE, "\n%-12s%-33s%-12s%-12s\n", "Configured", "SSID", "AuthMode", "EncrypType");
    LOG(LOG_CFG, LOG_TRACE, "%-12s%-33s%-12s%-12s\n", record.status == WSC_CONF_STATUS_UNCONFIGURED ? "No" : "Yes",
        bss->Ssid, mode_text, cipher_text);
    return status;
}

} // namespace

void VSMPGetCurrentCred(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req) { copy_credential_to_user(pAd, req, __func__); }
int VSMPIoctlWscProfile(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req) { return copy_credential_to_user(pAd, req, __func__); }

// --- messages from the daemon ------------------------------------------------------------------------------------
u8 WscRxMsgTypeFromUpnp(VSMP_ADAPTER *, std::span<const u8> message)
{
    ATTRIBUTE attribute;
    if (!next_wsc_attribute(message, &attribute) || attribute.type != WSC_ID_VERSION)
        return WSC_MSG_NONE;
    while (next_wsc_attribute(message, &attribute))
        if (attribute.type == WSC_ID_MSG_TYPE && !attribute.value.empty())
            return attribute.value[0];
    return WSC_MSG_NONE;
}

bool WscCheckEnrolleeNonceFromUpnp(VSMP_ADAPTER *, std::span<const u8> message, const WSC_CTRL *wsc)
{
    // If the enrollee's nonce is ours, the message is for this access point. Otherwise, it is for a station.
    return WscCheckNonce(message, FALSE, *wsc);
}

// --- requests from the daemon ----------------------------------------------------------------------------------------
// Copies the request's payload from user space. The buffer must have one byte more than the payload, for a terminating
// 0. Returns 0 or a negative error (-T_*).
static int copy_request_payload(const INFO_REQUEST &info, char *payload)
{
    if (info.req->length == 0)
        return -T_EINVAL;
    if (!payload)
        return -T_ENOMEM;
    return copy_from_user(payload, info.req->pointer, info.req->length) ? 0 : -T_EFAULT;
}

int set_selected_registrar(const INFO_REQUEST &info)
{
    const u32 len = info.req->length;
    LOG(LOG_CFG, LOG_TRACE, "WSC::VS_OID_WSC_SET_SELECTED_REGISTRAR, wrq->u.data.length=%d!\n", len);
    const SecretText payload(info.pAd, len + 1);
    if (const int status = copy_request_payload(info, payload))
        return status == -T_ENOMEM ? -T_EINVAL : status;
    if (!(info.wsc->WscConfMode & WSC_PROXY)) // the BSS does not relay messages to external registrars
        return 0;
    WSC_CTRL &wsc = *info.wsc;
    WscSelectedRegistrar(info.pAd, {reinterpret_cast<const u8 *>(&payload[0]), len}, info.bss->wdev.func_idx);
    // The daemon neither restarts nor stops the timer of a WPS window that the user has opened.
    if (awaits_enrollee(wsc))
        return 0;
    if (wsc.WscSelReg)
        arm_timer(wsc.Wsc2MinsTimer, &wsc.Wsc2MinsTimerRunning, WPS_WINDOW_MS);
    else if (!wsc.bWscTrigger) // a WPS window that a registrar has opened still needs this timer
        stop_timer(wsc.Wsc2MinsTimer, &wsc.Wsc2MinsTimerRunning);
    return 0;
}

// Prepares an unconfigured BSS for an external registrar that begins to configure it. The registrar begins with its
// identity, or directly with M2.
static void prepare_bss_for_daemon_registrar(const INFO_REQUEST &info, std::span<const u8> message)
{
    static constexpr char identity[] = "SimpleConfig";
    WSC_CTRL &wsc = *info.wsc;
    if (wsc.WscConfStatus != WSC_CONF_STATUS_UNCONFIGURED || !is_wps_allowed(wsc) || is_wps_exchange_running(wsc) ||
        wsc.EapMsgRunning || wsc.bUPnPExchangeActive)
        return;
    if (std::search(message.begin(), message.end(), identity, identity + sizeof identity - 1) != message.end()) {
        WscInit(info.pAd, FALSE, info.bss->wdev.func_idx);
        wsc.RegData.ReComputePke = TRUE;
    } else if (WscRxMsgTypeFromUpnp(info.pAd, message) == WSC_MSG_M2 && is_enrollee_of_external_registrar(wsc) &&
               WscCheckEnrolleeNonceFromUpnp(info.pAd, message, &wsc) &&
               // A WPS window that the user has opened stays open.
               (awaits_enrollee(wsc) || WscGetConfWithoutTrigger(info.pAd, &wsc, TRUE))) {
        wsc.WscState = WSC_STATE_SENT_M1;
    }
}

int queue_daemon_message(const INFO_REQUEST &info)
{
    struct DaemonHead {
        le32 event_id;
        u8 bss[ADDR_LEN];
        le32 registrar_id;
        u8 reserved14[2], peer[ADDR_LEN], reserved22[19];
    };
    WIRE_SIZE(DaemonHead, 41);
    const u32 len = info.req->length;
    LOG(LOG_CFG, LOG_TRACE, "WSC::VS_OID_WSC_EAPMSG, wrq->u.data.length=%d, ioctl_if=%d\n", len,
        info.pAd->OS_Handle->ioctl_if);
    const SecretText payload(info.pAd, std::max<u32>(len, sizeof(DaemonHead)) + 1);
    if (const int status = copy_request_payload(info, payload))
        return status == -T_ENOMEM ? -T_EINVAL : status;
    const u8 *bytes = reinterpret_cast<const u8 *>(&payload[0]);
    DaemonHead head;
    os_move_mem(&head, bytes, sizeof head);
    LOG(LOG_CFG, LOG_TRACE, "VS_OID_WSC_EAPMSG++++++++\n\n");
    hex_dump("MAC::", head.peer, sizeof head.peer);
    if (len > sizeof head)
        prepare_bss_for_daemon_registrar(info, {bytes + sizeof head, len - sizeof head});

    const bool queued =
        MlmeEnqueueForWsc(info.pAd, head.event_id, head.registrar_id, WSC_STATE_MACHINE, WSC_MSG_UPNP_EAP, len, bytes);
    MlmeWakeUp(info.pAd);
    const bool is_missed = !queued && head.event_id != 0; // with event_id 0, the daemon expects no response
    if (is_missed)
        LOG(LOG_CFG, LOG_ERROR, "MlmeEnqueuForWsc return False and envID=0x%x!\n", u32(head.event_id));
    LOG(LOG_CFG, LOG_TRACE, "VS_OID_WSC_EAPMSG finished!\n");
    return is_missed ? -T_EINVAL : 0;
}

int configure_bss_from_ufd_file(const INFO_REQUEST &info)
{
    const SecretText path(info.pAd, info.req->length + 1u);
    if (const int status = copy_request_payload(info, path))
        return status;
    LOG(LOG_CFG, LOG_TRACE, "VS_OID_WSC_READ_UFD_FILE (WscUfdFileName=%s)\n", &path[0]);
    if (info.wsc->WscConfStatus != WSC_CONF_STATUS_UNCONFIGURED) {
        LOG(LOG_CFG, LOG_TRACE, "VS_OID_WSC_READ_UFD_FILE: AP is configured.\n");
        return -T_EINVAL;
    }
    if (!WscReadProfileFromUfdFile(info.pAd, info.bss->wdev.func_idx, path))
        return -T_EINVAL;
    info.wsc->WscConfStatus = WSC_CONF_STATUS_CONFIGURED;
    return restart_bss(info.pAd, info.bss->wdev.func_idx) ? 0 : -T_EIO;
}

int write_settings_to_ufd_file(const INFO_REQUEST &info)
{
    const SecretText path(info.pAd, info.req->length + 1u);
    if (const int status = copy_request_payload(info, path))
        return status;
    LOG(LOG_CFG, LOG_TRACE, "VS_OID_WSC_WRITE_UFD_FILE (WscUfdFileName=%s)\n", &path[0]);
    if (info.wsc->WscConfStatus != WSC_CONF_STATUS_CONFIGURED) {
        LOG(LOG_CFG, LOG_TRACE, "VS_OID_WSC_WRITE_UFD_FILE: AP is un-configured.\n");
        return -T_EINVAL;
    }
    return WscWriteProfileToUfdFile(info.pAd, info.bss->wdev.func_idx, path) ? 0 : -T_EINVAL;
}

// --- ioctl codes -----------------------------------------------------------------------------------------------------
template <int (*Serve)(VSMP_ADAPTER *, IOCTL_REQ_DATA *)>
static int call_request_handler(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    return Serve(pAd, call.req);
}

static int init_link_wps(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    const u32 link = call.extra & 0xFF;
    if (link >= MAX_APCLI_NUM)
        return -T_EINVAL;
    WscUUIDInit(pAd, link, TRUE);
    return 0;
}

static constexpr IOCTL_CODE_ROW kCodes[] = {
    {CMD_VSPRIV_IOCTL_SET_WSC_OOB, call_request_handler<VSMPIoctlSetWSCOOB>},
    {CMD_VSPRIV_IOCTL_GET_WSC_PROFILE, call_request_handler<VSMPIoctlWscProfile>},
    {CMD_VSPRIV_IOCTL_WSC_INIT, init_link_wps},
};
const COMMAND_FILE wsc_ioctl_cmds{.codes = kCodes};
