#include "ql_wifi/embedded/common/wps/wsc_cmds.h"

#include "ql_wifi/embedded/common/commands/value_cmds.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_end.h"
#include "ql_wifi/embedded/common/wps/wsc_pin.h"
#include "ql_wifi/embedded/common/wps/wsc_timers.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

#include <cstring>

// --- numbers and flags -----------------------------------------------------------------------------------------------
// Accepts a text of exactly one digit, from 0 to Highest.
template <u8 WSC_CTRL::*Field, char Highest, VALUE_LINE LINE>
static bool set_wps_digit_field(VSMP_ADAPTER *pAd, char *text)
{
    WSC_CTRL *wsc = wsc_of_request(pAd);
    if (!wsc || text[0] < '0' || text[0] > Highest || text[1])
        return false;
    wsc->*Field = u8(text[0] - '0');
    LOG(LOG_CFG, LOG_TRACE, LINE.text, pAd->OS_Handle->ioctl_if, wsc->*Field);
    return true;
}

template <auto Field, VALUE_LINE LINE>
static bool set_wps_hex_field(VSMP_ADAPTER *pAd, char *text)
{
    WSC_CTRL *wsc = wsc_of_request(pAd);
    if (!wsc)
        return false;
    auto &field = wsc->*Field;
    field = std::remove_reference_t<decltype(field)>(parse_number(text, 16));
    LOG(LOG_CFG, LOG_TRACE, LINE.text, field);
    return true;
}

static bool Set_WscStatus_Proc(VSMP_ADAPTER *pAd, char *)
{
    const MBSS_ENTRY *bss = bss_of_request(pAd);
    if (bss)
        LOG(LOG_CFG, LOG_TRACE, "IF(vn%d) Set_WscStatus_Proc::(WscStatus=%d)\n", bss->wdev.func_idx,
            bss->WscControl.WscStatus);
    return true;
}

static bool Set_WscVersion_Proc(VSMP_ADAPTER *pAd, char *text)
{
    WSC_CTRL *wsc = wsc_of_request(pAd);
    const u8 version = u8(parse_number(text, 16));
    LOG(LOG_CFG, LOG_TRACE, "Set_WscVersion_Proc::(version=%x)\n", version);
    if (wsc)
        wsc->RegData.SelfInfo.Version = version;
    return wsc != nullptr;
}

static bool Set_WscVersion2_Proc(VSMP_ADAPTER *pAd, char *text)
{
    constexpr u8 first_version2 = 0x20;
    WSC_CTRL *wsc = wsc_of_request(pAd);
    const u8 version = u8(parse_number(text, 16));
    LOG(LOG_CFG, LOG_TRACE, "Set_WscVersion2_Proc::(version=%x)\n", version);
    if (!wsc || version < first_version2)
        return false;
    wsc->RegData.SelfInfo.Version2 = version;
    return true;
}

static bool Set_WscAutoTriggerDisable_Proc(VSMP_ADAPTER *pAd, char *text)
{
    WSC_CTRL *wsc = wsc_of_request(pAd);
    if (!wsc)
        return false;
    wsc->bWscAutoTriggerDisable = u8(parse_number(text)) != 0;
    LOG(LOG_CFG, LOG_TRACE, "Set_WscAutoTriggerDisable_Proc::(bWscAutoTriggerDisable=%d)\n",
        wsc->bWscAutoTriggerDisable);
    return true;
}

// --- UUID and user-defined attribute -----------------------------------------------------------------------------
static bool Set_WscUUID_STR_Proc(VSMP_ADAPTER *pAd, char *text)
{
    constexpr u32 uuid_len = 36;
    WSC_CTRL *wsc = wsc_of_request(pAd);
    const u32 len = u32(std::strlen(text)), idx = pAd->OS_Handle->ioctl_if;
    if (!wsc || len != uuid_len) {
        LOG(LOG_CFG, LOG_TRACE, "ERROR Set_WscUUID_E_Proc[%d]::(arg=%s), Leng(%d) is incorrect!\n", idx, text, len);
        return false;
    }
    os_move_mem(wsc->Wsc_Uuid_Str, text, len + 1);
    LOG(LOG_CFG, LOG_TRACE, "Set_WscUUID_E_Proc[%d]::(arg=%s)\n", idx, text);
    return true;
}

static bool Set_WscUUID_HEX_E_Proc(VSMP_ADAPTER *pAd, char *text)
{
    WSC_CTRL *wsc = wsc_of_request(pAd);
    const u32 idx = pAd->OS_Handle->ioctl_if;
    u8 uuid[16];
    if (!wsc || read_hex_bytes(text, uuid) != sizeof uuid) {
        LOG(LOG_CFG, LOG_TRACE, "ERROR Set_WscUUID_HEX_E_Proc[%d]::(arg=%s), Leng(%d) is incorrect!\n", idx, text,
            std::strlen(text));
        return false;
    }
    os_move_mem(wsc->Wsc_Uuid_E, uuid, sizeof uuid);
    LOG(LOG_CFG, LOG_TRACE, "Set_WscUUID_HEX_E_Proc[%d]::(arg=%s)\n", idx, text);
    hex_dump("Set_WscUUID_HEX_E_Proc OK:", uuid, sizeof uuid);
    return true;
}

// Sets the value of the user-defined attribute. ExtraType decides whether the argument is text or hexadecimal bytes.
static bool Set_WscExtraTlvData_Proc(VSMP_ADAPTER *pAd, char *text)
{
    WSC_CTRL *wsc = wsc_of_request(pAd);
    const u32 digits = u32(std::strlen(text));
    LOG(LOG_CFG, LOG_TRACE, "Set_WscExtraTlvData_Proc::(DataLen = %d)\n", digits);
    u8 bytes[sizeof wsc->ExtraData];
    const bool is_text = wsc && wsc->ExtraType == 0;
    const u32 len = is_text ? digits : read_hex_bytes(text, bytes);
    if (!wsc || len > sizeof bytes || (digits && !len))
        return false;
    os_move_mem(wsc->ExtraData, is_text ? reinterpret_cast<const u8 *>(text) : bytes, len);
    wsc->ExtraLen = u8(len);
    return true;
}

// --- settings of a client link -----------------------------------------------------------------------------------
static bool Set_AP_WscSsid_Proc(VSMP_ADAPTER *pAd, char *ssid)
{
    APCLI_ENTRY *link = link_of_request(pAd);
    const u32 len = u32(std::strlen(ssid));
    if (!link)
        return false;
    NDIS_802_11_SSID &wanted = link->WscControl.WscSsid;
    os_zero_mem(&wanted, sizeof wanted);
    os_zero_mem(link->WscControl.WscBssid, ADDR_LEN); // the old BSSID may be from a scan for a push button
    if (len == 0 || len > SSID_LEN_MAX)
        return false;
    os_move_mem(wanted.Ssid, ssid, len);
    wanted.SsidLength = len;
    LOG(LOG_CFG, LOG_TRACE, "Set_WscSsid_Proc:: (Select SsidLen=%d,Ssid=%s)\n", len, ssid);
    return true;
}

static bool Set_ApCli_WscScanMode_Proc(VSMP_ADAPTER *pAd, char *value)
{
    APCLI_ENTRY *link = link_of_request(pAd);
    if (!link)
        return false;
    const u8 partial = parse_number(value) == 1;
    PARTIAL_SCAN &scan = pAd->ScanCtrl.PartialScan;
    if (link->WscControl.WscApCliScanMode && !partial && scan.pwdev == &link->wdev) {
        scan.bScanning = FALSE;
        scan.pwdev = nullptr;
        scan.LastScanChannel = 0;
    }
    link->WscControl.WscApCliScanMode = partial;
    LOG(LOG_CFG, LOG_TRACE, "%s:: (WscApCliScanMode=%d)\n", __func__, partial);
    return true;
}

// --- mode, PIN, configured state and lock ------------------------------------------------------------------------
void log_command_interface(VSMP_ADAPTER *pAd, const char *handler)
{
    if (link_of_request(pAd))
        LOG(LOG_CLIENT, LOG_TRACE, "IF(apcli%d) %s:: This command is from apcli interface now.\n",
            pAd->OS_Handle->ioctl_if, handler);
    else
        LOG(LOG_CFG, LOG_TRACE, "IF(vn%d) %s:: This command is from vn interface now.\n", pAd->OS_Handle->ioctl_if,
            handler);
}

void log_wps_setting(VSMP_ADAPTER *pAd, const char *command, const char *what, u32 value)
{
    const u8 *a = wdev_of_request(pAd)->if_addr;
    LOG(LOG_CFG, LOG_TRACE, "IF(%pMU) Set_%s_Proc::(%s=%d)\n", a, command, what, value);
}

// Ends a running exchange of a BSS before the user changes the PIN or the method. Otherwise the station could still
// learn the old PIN, and the new one would count as disclosed.
static void end_exchange_with_old_pin(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    if (!is_link(*wsc))
        abort_wps_exchange(pAd, wsc);
}

static bool Set_AP_WscMode_Proc(VSMP_ADAPTER *pAd, char *value)
{
    WSC_CTRL *wsc = wsc_of_request(pAd);
    const u32 mode = u32(parse_number(value));
    if (!wsc)
        return false;
    log_command_interface(pAd, "Set_WscMode_Proc");
    if (mode != WSC_PIN_MODE && mode != WSC_PBC_MODE) {
        LOG(LOG_CFG, LOG_TRACE, "Set_WscMode_Proc:: WscMode is not changed (%d) \n", wsc->WscMode);
        return false;
    }
    if (mode != wsc->WscMode)
        end_exchange_with_old_pin(pAd, wsc);
    wsc->WscMode = mode;
    if (mode == WSC_PBC_MODE)
        wsc->WscPinCode = 0;
    log_wps_setting(pAd, "WscMode", "WscMode", mode);
    return true;
}

static void remove_blanks(char *text)
{
    char *to = text;
    for (; *text; text++)
        if (*text != ' ')
            *to++ = *text;
    *to = 0;
}

// Sets the PIN of the enrollee. The PIN is not logged, because a reader of the log could join the network with it.
static bool Set_AP_WscPinCode_Proc(VSMP_ADAPTER *pAd, char *text)
{
    constexpr u32 long_len = 8, short_len = 4;
    WSC_CTRL *wsc = wsc_of_request(pAd);
    if (!wsc)
        return false;
    log_command_interface(pAd, "Set_WscPinCode_Proc");
    remove_blanks(text);
    const u32 len = u32(std::strlen(text)), pin = u32(parse_number(text));
    if (len == 0 || len > long_len || os_str_spn(text, "0123456789") != len || pin == 0)
        return false;
    if (len != short_len && !ValidateChecksum(pin)) {
        LOG(LOG_CFG, LOG_TRACE, "Set_WscPinCode_Proc:: the checksum of the PIN is invalid\n");
        return false;
    }
    if (is_pin_disclosed(pin)) {
        LOG(LOG_CFG, LOG_TRACE, "Set_WscPinCode_Proc:: the registrar does not accept the same PIN again\n");
        return false;
    }
    end_exchange_with_old_pin(pAd, wsc);
    if (wsc->WscPinFailed) // WscLastPinCode is replaced below, but the disclosed PIN must stay refused
        remember_disclosed_pin(pAd, wsc->WscLastPinCode);
    wsc->WscPinCode = wsc->WscLastPinCode = pin;
    wsc->WscPinFailed = FALSE;
    wsc->WscPinCodeLen = len == short_len ? short_len : long_len;
    const u8 *a = wdev_of_request(pAd)->if_addr;
    LOG(LOG_CFG, LOG_TRACE, "IF(%pMU) Set_WscPinCode_Proc\n", a);
    return true;
}

bool Set_AP_WscConfStatus_Proc(VSMP_ADAPTER *pAd, char *text)
{
    MBSS_ENTRY *bss = bss_of_request(pAd);
    if (!bss) {
        LOG(LOG_CLIENT, LOG_TRACE, "IF(apcli%d) Set_WscConfStatus_Proc:: Ap Client doesn't need this command.\n",
            pAd->OS_Handle->ioctl_if);
        return false;
    }
    WSC_CTRL &wsc = bss->WscControl;
    if (!is_wps_allowed(wsc)) {
        wsc.WscIEBeacon.ValueLen = wsc.WscIEProbeResp.ValueLen = 0;
        return false;
    }
    const u8 status = u8(parse_number(text));
    if (status != WSC_CONF_STATUS_UNCONFIGURED && status != WSC_CONF_STATUS_CONFIGURED) {
        LOG(LOG_CFG, LOG_TRACE,
            "IF(vn%d) Set_WscConfStatus_Proc:: Set failed!!(WscConfStatus=%s), WscConfStatus is 1 or 2 \n",
            bss->wdev.func_idx, text);
        LOG(LOG_CFG, LOG_TRACE, "IF(vn%d) Set_WscConfStatus_Proc:: WscConfStatus is not changed (%d) \n",
            bss->wdev.func_idx, wsc.WscConfStatus);
        return false;
    }
    wsc.WscConfStatus = status;
    WscUpdateBeacon(pAd, &wsc);
    log_wps_setting(pAd, "WscConfStatus", "WscConfStatus", status);
    return true;
}

bool Set_WscSetupLock_Proc(VSMP_ADAPTER *pAd, char *value)
{
    MBSS_ENTRY *bss = bss_of_request(pAd);
    if (!bss)
        return false;
    WSC_CTRL &wsc = bss->WscControl;
    // A number other than 0 locks the BSS without a time limit, so the timer that ends a lock after wrong PINs is
    // stopped.
    if (parse_number(value)) {
        stop_timer(wsc.WscSetupLockTimer, &wsc.WscSetupLockTimerRunning);
        wsc.bSetupLock = TRUE;
        WscUpdateBeacon(pAd, &wsc);
    } else {
        wsc.PinAttackCount = 0;
        stop_timer(wsc.WscSetupLockTimer, &wsc.WscSetupLockTimerRunning);
        WscSetupLockTimeout(pAd, bss->wdev.func_idx);
    }
    LOG(LOG_CFG, LOG_TRACE, "Set_WscSetupLock_Proc::(bSetupLock=%d)\n", wsc.bSetupLock);
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"WscStatus", Set_WscStatus_Proc},
    {"WscSecurityMode",
     set_wps_digit_field<&WSC_CTRL::WscSecurityMode, '3',
                         VALUE_LINE("IF(vn%d) Set_WscSecurityMode_Proc::(WscSecurityMode=%d)\n")>,
     CMD_FOR_BSS},
    {"WscMultiByteCheck",
     set_wps_digit_field<&WSC_CTRL::bCheckMultiByte, '1',
                         VALUE_LINE("IF(vn%d) Set_AP_WscMultiByteCheck_Proc::(bCheckMultiByte=%d)\n")>},
    {"WscVersion", Set_WscVersion_Proc, CMD_FOR_BSS},
    {"WscVersion2", Set_WscVersion2_Proc, CMD_FOR_BSS},
    {"WscFragment", set_wps_hex_field<&WSC_CTRL::bWscFragment, VALUE_LINE("Set_WscFragment_Proc::(bool_flag=%d)\n")>,
     CMD_FOR_BSS},
    {"WscFragmentSize",
     run_setting_command<VALUE_ROW{.field = &WSC_CTRL::WscFragSize,
                                   .mask = 0xFFFF,
                                   .least = 128,
                                   .most = 300,
                                   .line = "Set_WscFragmentSize_Proc::(WscFragSize=%d)\n"}>,
     CMD_FOR_BSS},
    {"WscExtraTlvTag",
     set_wps_hex_field<&WSC_CTRL::ExtraTag, VALUE_LINE("Set_WscExtraTlvTag_Proc::(new_tag=0x%04X)\n")>, CMD_FOR_BSS},
    {"WscExtraTlvType",
     run_setting_command<VALUE_ROW{
         .field = &WSC_CTRL::ExtraType, .mask = 0xFF, .line = "Set_WscExtraTlvType_Proc::(type=%d)\n"}>,
     CMD_FOR_BSS},
    {"WscExtraTlvData", Set_WscExtraTlvData_Proc, CMD_FOR_BSS},
    {"WscMaxPinAttack",
     run_setting_command<VALUE_ROW{
         .field = &WSC_CTRL::MaxPinAttack, .mask = 0xFF, .line = "Set_WscMaxPinAttack_Proc::(MaxPinAttack=%d)\n"}>,
     CMD_FOR_BSS},
    {"WscSetupLockTime",
     run_setting_command<VALUE_ROW{.field = &WSC_CTRL::SetupLockTime,
                                   .line = "Set_WscSetupLockTime_Proc::(SetupLockTime=%d)\n"}>,
     CMD_FOR_BSS},
    {"WscAutoTriggerDisable", Set_WscAutoTriggerDisable_Proc, CMD_FOR_BSS},
    {"WscUUID_Str", Set_WscUUID_STR_Proc, CMD_FOR_BSS},
    {"WscUUID_E", Set_WscUUID_HEX_E_Proc, CMD_FOR_BSS},
    {"ApCliWscSsid", Set_AP_WscSsid_Proc, CMD_FOR_LINK},
    {"ApCliWscScanMode", Set_ApCli_WscScanMode_Proc, CMD_FOR_LINK},
    {"WscMode", Set_AP_WscMode_Proc},
    {"WscPinCode", Set_AP_WscPinCode_Proc},
    {"WscConfStatus", Set_AP_WscConfStatus_Proc},
    {"WscSetupLock", Set_WscSetupLock_Proc, CMD_FOR_BSS},
};
const COMMAND_FILE wsc_cmds{.set = kSet};
