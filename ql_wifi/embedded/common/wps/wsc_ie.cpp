// WPS elements: writes the elements of BSSs and client links, and reads the elements of other access points. Also reads
// the daemon's messages about external registrars.
#include "ql_wifi/embedded/common/wps/wsc_ie.h"

#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_peers.h"
#include "ql_wifi/embedded/common/wps/wsc_tlv.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

namespace {

constexpr u32 HEAD = 2, ATTRIBUTES_AT = HEAD + sizeof OUI_WPS, ATTRIBUTES_MAX = 255 - sizeof OUI_WPS;
enum : u8 { REQUEST_ENROLLEE_INFO = 0, REQUEST_ENROLLEE = 1, REQUEST_REGISTRAR = 2, RESPONSE_AP = 3 };

// --- writing ---------------------------------------------------------------------------------------------------------
// Writes an element to "room", and returns its length. If the element is too long, its texts are cut to 20 characters.
// If this isn't enough, the user-defined attribute is left out. 0: the element is still too long, or "room" is too
// small.
template <class Fill>
u32 write_wps_element(std::span<u8> room, const WSC_CTRL *with_extra, Fill fill)
{
    constexpr u32 whole = 64, cut = 20;
    if (room.size() <= ATTRIBUTES_AT)
        return 0;
    const std::span<u8> attributes = room.subspan(ATTRIBUTES_AT);
    WSC_WRITER w;
    for (const u32 longest_text : {whole, cut}) {
        w = {.room = attributes.first(std::min<std::size_t>(attributes.size(), ATTRIBUTES_MAX)), .len = 0};
        w.overflow = false;
        fill(w, longest_text);
        const bool complete = !w.overflow;
        if (with_extra)
            append_user_defined_attribute(with_extra, &w);
        if (complete && (!w.overflow || longest_text == cut))
            break;
        if (longest_text == cut) {
            LOG(LOG_CFG, LOG_TRACE, "Len is overflow!\n");
            return 0;
        }
    }
    room[0] = IE_VENDOR;
    room[1] = u8(sizeof OUI_WPS + w.len);
    os_move_mem(&room[HEAD], OUI_WPS, sizeof OUI_WPS);
    return ATTRIBUTES_AT + w.len;
}

void append_device_text(WSC_WRITER *w, u16 id, std::span<const char> text, u32 longest)
{
    text = text.first(std::min<std::size_t>(text.size(), longest));
    const u32 len = u32(std::find(text.begin(), text.end(), 0) - text.begin());
    AppendWSCTLV(w, id, text.data(), len ? len : u32(text.size())); // an empty text is sent as zeros
}

// Writes the UUID that the BSS announces. All BSSs of a card with an open push button window announce the UUID of the
// card's first BSS: a station that receives two different UUIDs joins neither BSS.
void append_advertised_uuid(WSC_WRITER *w, const WSC_CTRL &wsc)
{
    const auto &uuid = (is_pbc_window_open(wsc) ? wsc.pAd->ApCfg.MBSSID[0].WscControl : wsc).Wsc_Uuid_E;
    AppendWSCTLV(w, WSC_ID_UUID_E, uuid, sizeof uuid);
}

void append_state_and_selected_registrar(WSC_WRITER *w, const WSC_CTRL &wsc, u8 conf_status,
                                         const WSC_SELECTED *selected)
{
    append_number_attribute(w, WSC_ID_VERSION, wsc.RegData.SelfInfo.Version);
    append_number_attribute(w, WSC_ID_SC_STATE, conf_status);
    if (wsc.bSetupLock)
        append_number_attribute(w, WSC_ID_AP_SETUP_LOCKED, 1);
    if (!selected)
        return;
    append_number_attribute(w, WSC_ID_SEL_REGISTRAR, 1);
    append_number_attribute(w, WSC_ID_DEVICE_PWD_ID, selected->DevPwdId);
    append_number_attribute(w, WSC_ID_SEL_REG_CFG_METHODS, selected->ConfigMethods);
}

void append_band_and_version2(WSC_WRITER *w, const MBSS_ENTRY &bss, const WSC_SELECTED *selected)
{
    append_number_attribute(w, WSC_ID_RF_BAND, bss.wdev.PhyMode & WMODE_5G ? 2 : 1);
    if (bss.WscControl.bEnableWpsV2)
        WscGenV2Msg(&bss.WscControl, selected, w);
}

const WSC_CTRL *wsc_if_version2(const WSC_CTRL &wsc) { return wsc.bEnableWpsV2 ? &wsc : nullptr; }

void WscBuildBeaconIE(MBSS_ENTRY &bss, u8 conf_status, const WSC_SELECTED *selected)
{
    WSC_CTRL &wsc = bss.WscControl;
    wsc.WscIEBeacon.ValueLen =
        u16(write_wps_element(wsc.WscIEBeacon.Value, wsc_if_version2(wsc), [&](WSC_WRITER &w, u32) {
            append_state_and_selected_registrar(&w, wsc, conf_status, selected);
            append_advertised_uuid(&w, wsc);
            append_band_and_version2(&w, bss, selected);
        }));
}

void WscBuildProbeRespIE(MBSS_ENTRY &bss, u8 conf_status, const WSC_SELECTED *selected)
{
    // methods_without_pbc: all config methods except push buttons. first_methods: the config methods of WPS version 1,
    // without the keypad.
    constexpr u16 methods_without_pbc = 0xF97F, first_methods = 0x00FF;
    WSC_CTRL &wsc = bss.WscControl;
    const WSC_DEV_INFO &own = wsc.RegData.SelfInfo;
    const auto fill = [&](WSC_WRITER &w, u32 longest) {
        append_state_and_selected_registrar(&w, wsc, conf_status, selected);
        append_number_attribute(&w, WSC_ID_RESP_TYPE, RESPONSE_AP);
        append_advertised_uuid(&w, wsc);
        append_device_text(&w, WSC_ID_MANUFACTURER, own.Manufacturer, longest);
        append_device_text(&w, WSC_ID_MODEL_NAME, own.ModelName, longest);
        append_device_text(&w, WSC_ID_MODEL_NUMBER, own.ModelNumber, longest);
        append_device_text(&w, WSC_ID_SERIAL_NUMBER, own.SerialNumber, longest);
        AppendWSCTLV(&w, WSC_ID_PRIM_DEV_TYPE, own.PriDeviceType, sizeof own.PriDeviceType);
        append_device_text(&w, WSC_ID_DEVICE_NAME, own.DeviceName, longest);
        append_number_attribute(&w, WSC_ID_CONFIG_METHODS,
                                wsc.WscConfigMethods & (wsc.bEnableWpsV2 ? methods_without_pbc : first_methods));
        append_band_and_version2(&w, bss, selected);
    };
    wsc.WscIEProbeResp.ValueLen = u16(write_wps_element(wsc.WscIEProbeResp.Value, wsc_if_version2(wsc), fill));
}

} // namespace

void WscUpdateApElements(VSMP_ADAPTER *pAd, u32 apidx, const WSC_SELECTED *selected)
{
    if (apidx >= MAX_MBSSID_NUM)
        return;
    MBSS_ENTRY &bss = pAd->ApCfg.MBSSID[apidx];
    WSC_CTRL &wsc = bss.WscControl;
    // A BSS that announces an external registrar also announces that it is configured: stations get their settings from
    // this registrar.
    const u8 conf_status = announces_daemon_registrar(wsc) ? u8(WSC_CONF_STATUS_CONFIGURED) : wsc.WscConfStatus;
    if (!is_wps_allowed(wsc)) {
        wsc.WscIEBeacon.ValueLen = wsc.WscIEProbeResp.ValueLen = 0;
        return;
    }
    WscBuildBeaconIE(bss, conf_status, selected);
    WscBuildProbeRespIE(bss, conf_status, selected);
}

u32 WscBuildAssocRespIE(VSMP_ADAPTER *pAd, u8 apidx, std::span<u8> room)
{
    if (apidx >= MAX_MBSSID_NUM)
        return 0;
    const WSC_CTRL &wsc = pAd->ApCfg.MBSSID[apidx].WscControl;
    return write_wps_element(room, nullptr, [&](WSC_WRITER &w, u32) {
        append_number_attribute(&w, WSC_ID_VERSION, wsc.RegData.SelfInfo.Version);
        append_number_attribute(&w, WSC_ID_RESP_TYPE, RESPONSE_AP);
        if (wsc.bEnableWpsV2)
            WscGenV2Msg(&wsc, nullptr, &w);
    });
}

u32 WscBuildProbeReqIE(VSMP_ADAPTER *pAd, u8, u8 link, std::span<u8> room)
{
    constexpr u16 first_methods = 0x00FF;
    if (link >= MAX_APCLI_NUM)
        return 0;
    const WSC_CTRL &wsc = pAd->ApCfg.ApCliTab[link].WscControl;
    const WSC_DEV_INFO &own = wsc.RegData.SelfInfo;
    const u8 request = wsc.WscConfMode == WSC_REGISTRAR  ? REQUEST_REGISTRAR
                       : wsc.WscConfMode == WSC_ENROLLEE ? REQUEST_ENROLLEE
                                                         : REQUEST_ENROLLEE_INFO;
    return write_wps_element(room, nullptr, [&](WSC_WRITER &w, u32 longest) {
        append_number_attribute(&w, WSC_ID_VERSION, own.Version);
        append_number_attribute(&w, WSC_ID_REQ_TYPE, request);
        append_number_attribute(&w, WSC_ID_CONFIG_METHODS,
                                wsc.WscConfigMethods & (wsc.bEnableWpsV2 ? 0xFFFF : first_methods));
        AppendWSCTLV(&w, WSC_ID_UUID_E, own.Uuid, sizeof own.Uuid);
        AppendWSCTLV(&w, WSC_ID_PRIM_DEV_TYPE, own.PriDeviceType, sizeof own.PriDeviceType);
        append_number_attribute(&w, WSC_ID_RF_BAND, own.RfBand);
        AppendWSCTLV(&w, WSC_ID_ASSOC_STATE, own.AssocState, sizeof own.AssocState);
        // The error is in host byte order, as registrars expect it.
        AppendWSCTLV(&w, WSC_ID_CONFIG_ERROR, &own.ConfigError, sizeof own.ConfigError);
        AppendWSCTLV(&w, WSC_ID_DEVICE_PWD_ID, own.DevPwdId, sizeof own.DevPwdId);
        if (!wsc.bEnableWpsV2)
            return;
        append_device_text(&w, WSC_ID_MANUFACTURER, own.Manufacturer, longest);
        append_device_text(&w, WSC_ID_MODEL_NAME, own.ModelName, longest);
        append_device_text(&w, WSC_ID_MODEL_NUMBER, own.ModelNumber, longest);
        append_device_text(&w, WSC_ID_DEVICE_NAME, own.DeviceName, longest);
        WscGenV2Msg(&wsc, nullptr, &w);
    });
}

u32 WscBuildAssocReqIE(VSMP_ADAPTER *pAd, u8 link, std::span<u8> room)
{
    if (link >= MAX_APCLI_NUM) {
        LOG(LOG_CFG, LOG_ERROR, "WscBuildAssocReqIE: pWscControl is NULL\n");
        return 0;
    }
    const WSC_CTRL &wsc = pAd->ApCfg.ApCliTab[link].WscControl;
    return write_wps_element(room, nullptr, [&](WSC_WRITER &w, u32) {
        append_number_attribute(&w, WSC_ID_VERSION, wsc.RegData.SelfInfo.Version);
        append_number_attribute(&w, WSC_ID_REQ_TYPE,
                                wsc.WscConfMode == WSC_ENROLLEE ? REQUEST_ENROLLEE_INFO : REQUEST_REGISTRAR);
        if (wsc.bEnableWpsV2)
            WscGenV2Msg(&wsc, nullptr, &w);
    });
}

// --- reading ---------------------------------------------------------------------------------------------------------
void WscCheckWpsIeFromWpsAP(VSMP_ADAPTER *, std::span<const u8> element, u16 *device_password_id)
{
    if (element.size() < ATTRIBUTES_AT || !os_equal_mem(&element[HEAD], OUI_WPS, sizeof OUI_WPS))
        return;
    std::span<const u8> rest = element.subspan(ATTRIBUTES_AT);
    for (ATTRIBUTE attribute; next_wsc_attribute(rest, &attribute);) {
        if (attribute.type != WSC_ID_DEVICE_PWD_ID || attribute.value.size() != sizeof(be16))
            continue;
        const u16 id = u16(attribute.number());
        LOG(LOG_CFG, LOG_INFO, "WscCheckWpsIeFromWpsAP : DevicePasswordID = 0x%04x\n", id);
        if (id == WSC_DPID_PIN || id == WSC_DPID_PBC)
            *device_password_id = id;
    }
}

// Stores up to 5 authorized stations from a list. An incomplete address at the end of the list is ignored.
static void read_authorized_macs(std::span<const u8> list, WSC_SELECTED *selected)
{
    selected->AddrNum = u8(std::min(list.size() / ADDR_LEN, std::size(selected->Addr)));
    os_move_mem(selected->Addr, list.data(), selected->AddrNum * ADDR_LEN);
}

// Returns the only authorized station. Null: any station or several stations are authorized.
static const u8 *find_single_authorized_mac(const WSC_SELECTED &selected)
{
    const auto &addr = selected.Addr[0];
    const bool is_station_addr = std::any_of(addr, addr + ADDR_LEN, [](u8 byte) { return byte != 0; }) &&
                                 std::any_of(addr, addr + ADDR_LEN, [](u8 byte) { return byte != 0xFF; });
    return selected.AddrNum == 1 && is_station_addr ? addr : nullptr;
}

void WscSelectedRegistrar(VSMP_ADAPTER *pAd, std::span<const u8> message, u32 apidx)
{
    constexpr u32 shortest = 4;
    WSC_CTRL &wsc = pAd->ApCfg.MBSSID[apidx].WscControl;
    if (message.size() < shortest) {
        LOG(LOG_CFG, LOG_TRACE, "WscSelectedRegistrar --> Unknown IE \n");
        return;
    }
    hex_dump("WscSelectedRegistrar - Reginfo", message.data(), u32(message.size()));
    WSC_SELECTED selected;
    os_zero_mem(&selected, sizeof selected);
    u32 flag = 0;
    for (ATTRIBUTE attribute; next_wsc_attribute(message, &attribute);) {
        switch (attribute.type) {
        case WSC_ID_VERSION:
            break;
        case WSC_ID_SEL_REGISTRAR:
            flag = attribute.number();
            break;
        case WSC_ID_DEVICE_PWD_ID:
            selected.DevPwdId = u16(attribute.number());
            break;
        case WSC_ID_SEL_REG_CFG_METHODS:
            selected.ConfigMethods = u16(attribute.number());
            break;
        case WSC_ID_VENDOR_EXT:
            if (wsc.bEnableWpsV2)
                read_authorized_macs(WscParseV2SubItem(WSC_V2_AUTHORIZED_MACS, attribute.value), &selected);
            break;
        default:
            LOG(LOG_CFG, LOG_TRACE, "WscSelectedRegistrar --> Unknown IE 0x%04x\n", attribute.type);
        }
    }
    wsc.WscSelReg = flag == 1;
    wsc.SelectedByDaemon = selected;
    WscUpdateBeacon(pAd, &wsc);
    if (wsc.WscSelReg)
        hex_dump("WscSelectedRegistrar - AuthorizedMACs::", selected.Addr, selected.AddrNum * ADDR_LEN);
    const u8 *station = wsc.WscSelReg ? find_single_authorized_mac(selected) : nullptr;
    if (!station)
        return;
    if (!is_wps_exchange_running(wsc)) // otherwise, EntryAddr is the peer of the running exchange
        os_move_mem(wsc.EntryAddr, station, ADDR_LEN);
    WscClearPeerList(pAd, &wsc.WscPeerList);
    WscInsertPeerEntryByMAC(pAd, &wsc.WscPeerList, station);
    LOG(LOG_CFG, LOG_TRACE, "WscSelectedRegistrar --> Add this MAC to WscPeerList\n");
}
