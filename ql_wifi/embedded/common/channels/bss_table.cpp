#include "ql_wifi/embedded/common/channels/bss_table.h"

#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/modes/ht.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/security/wpa/suites.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <utility>

namespace {

constexpr u8 SES_OUI[3] = {0x00, 0x90, 0x4C};
constexpr u8 BSS_INFRA = 1;

bool same_band(u8 a, u8 b) { return is_5g_channel(a) == is_5g_channel(b); }

bool all_zero(const char *text, u32 len)
{
    for (u32 i = 0; i < len; i++)
        if (text[i])
            return false;
    return true;
}

void clear_bss_entry(BSS_ENTRY *entry)
{
    os_zero_mem(entry, sizeof *entry);
    entry->Rssi = RSSI_NOT_MEASURED;
}

// Stores the SSID, unless the frame hides it. The entry of a hidden network keeps the SSID from an earlier probe
// response.
void update_ssid_and_hidden_flag(BSS_ENTRY *entry, const BCN_IE_LIST *list)
{
    entry->Hidden = TRUE;
    if (list->SsidLen && !all_zero(list->Ssid, list->SsidLen)) {
        os_zero_mem(entry->Ssid, sizeof entry->Ssid);
        os_move_mem(entry->Ssid, list->Ssid, list->SsidLen);
        entry->SsidLen = list->SsidLen;
        entry->Hidden = FALSE;
    } else if (!list->SsidLen && all_zero(entry->Ssid, sizeof entry->Ssid)) {
        entry->SsidLen = 0;
    }
}

u8 copy_rates(u8 *to, const u8 *from, u8 len)
{
    const u8 n = len < MAX_LEN_OF_SUPPORTED_RATES ? len : MAX_LEN_OF_SUPPORTED_RATES;
    os_move_mem(to, from, n);
    return n;
}

void update_centre_channel_from_vht(VSMP_ADAPTER *pAd, BSS_ENTRY *entry)
{
    const auto &ht = reinterpret_cast<const HT_CAPABILITY &>(entry->HtCapability);
    const auto &op = reinterpret_cast<const HT_OPERATION &>(entry->AddHtInfo);
    const auto &vht = reinterpret_cast<const VHT_OPERATION &>(entry->VhtOp);
    if (!vht.Width || !(op.Info1 & HT_OP_OFFSET) || !(ht.Info & HT_CAP_WIDTH_40) || op.Channel == entry->CentralChannel)
        return;
    LOG(LOG_SEC, LOG_TRACE,
        "%s():VHT cent_ch=%d, vht_op_info->center_freq_1=%d, Bss->CentCh=%d, change from CentralChannel to cent_ch!\n",
        "BssEntrySet", vht_cent_ch_freq(op.Channel, pAd->CommonCfg.vht_bw), vht.Centre0, entry->CentralChannel);
    entry->CentralChannel = vht.Centre0;
}

void store_ht_vht_elements_and_centre(VSMP_ADAPTER *pAd, BSS_ENTRY *entry, const BCN_IE_LIST *list)
{
    entry->HtCapabilityLen = entry->AddHtInfoLen = entry->VhtCapLen = entry->VhtOpLen = 0;
    if (!list->HtCapabilityLen)
        return;
    entry->HtCapabilityLen = sizeof entry->HtCapability;
    os_move_mem(entry->HtCapability, list->HtCapability, sizeof entry->HtCapability);
    if (list->AddHtInfoLen) {
        entry->AddHtInfoLen = sizeof entry->AddHtInfo;
        os_move_mem(entry->AddHtInfo, list->AddHtInfo, sizeof entry->AddHtInfo);
        entry->CentralChannel = get_cent_ch_by_htinfo(pAd, reinterpret_cast<const HT_OPERATION *>(entry->AddHtInfo),
                                                      reinterpret_cast<const HT_CAPABILITY *>(entry->HtCapability));
    }
    if (list->vht_cap_len) {
        entry->VhtCapLen = list->vht_cap_len;
        os_move_mem(entry->VhtCap, list->vht_cap_ie, sizeof entry->VhtCap);
    }
    if (list->vht_op_len) {
        entry->VhtOpLen = list->vht_op_len;
        os_move_mem(entry->VhtOp, list->vht_op_ie, sizeof entry->VhtOp);
        update_centre_channel_from_vht(pAd, entry);
    }
}

void parse_bss_wps_elements(VSMP_ADAPTER *pAd, BSS_ENTRY *entry)
{
    entry->WpsAP = 0;
    entry->WscDPIDFromWpsAP = 0xFFFF;
    FrameView view{std::span(entry->VarIEs).first(entry->VarIELen)};
    for (FrameElement element = next_element(&view); element.valid(); element = next_element(&view)) {
        if (element.id != IE_VENDOR || !starts_with_bytes(element.body, OUI_WPS))
            continue;
        entry->WpsAP |= 1;
        WscCheckWpsIeFromWpsAP(pAd, element.whole, &entry->WscDPIDFromWpsAP);
    }
}

u32 akm_of_suite_type(u8 suite_type)
{
    constexpr u32 ft_8021x = 0x100, ft_psk = 0x200;
    switch (suite_type) {
    case 0:
        return AKM_WPANONE;
    case 3:
        return ft_8021x;
    case 4:
        return ft_psk;
    default:
        return bit_of_suite(kRsnAkms, rsn_suite(suite_type));
    }
}

void parse_rsn_element(BSS_ENTRY *entry, FrameView body)
{
    if (body.get_le16(0) != 1 || !starts_with_bytes(body.from(2).left, OUI_RSN))
        return;
    entry->GroupCipher |= bit_of_suite(kRsnCiphers, rsn_suite(body.byte(5)));
    body.consume_bytes(6);
    for (u32 left = FrameView{body.consume_bytes(2)}.get_le16(0); left && body.has(4); left--)
        entry->PairwiseCipher |= bit_of_suite(kRsnCiphers, rsn_suite(body.consume_bytes(4)[3]));
    u32 left = FrameView{body.consume_bytes(2)}.get_le16(0);
    for (; left && starts_with_bytes(body.left, OUI_RSN) && body.has(4); left--) {
        const u8 type = body.consume_bytes(4)[3];
        entry->AKMMap |= akm_of_suite_type(type);
        if (type == 5 || type == 6)
            entry->IsSupportSHA256KeyDerivation = TRUE;
    }
    if (entry->BssType != BSS_INFRA)
        entry->AKMMap |= AKM_WPANONE;
    entry->RsnCapability = body.from(4 * left).get_le16(0);
}

void parse_wpa_element(BSS_ENTRY *entry, FrameView body)
{
    body.consume_bytes(6); // OUI, type and version
    if (!body.has(4))
        return;
    entry->GroupCipher |= bit_of_suite(kWpaCiphers, wpa_suite(body.consume_bytes(4)[3]));
    for (u32 left = FrameView{body.consume_bytes(2)}.get_le16(0); left && body.has(4); left--)
        entry->PairwiseCipher |= bit_of_suite(kWpaCiphers, wpa_suite(body.consume_bytes(4)[3]));
    if (FrameView{body.consume_bytes(2)}.get_le16(0) && body.has(4))
        entry->AKMMap |= bit_of_suite(kWpaAkms, wpa_suite(body.left[3])) & (AKM_WPA | AKM_WPAPSK);
    if (entry->BssType != BSS_INFRA)
        entry->AKMMap |= AKM_WPANONE;
}

} // namespace

void BssTableInit(BSS_TABLE *table)
{
    table->BssNr = 0;
    for (BSS_ENTRY &entry : table->BssEntry)
        clear_bss_entry(&entry);
}

s32 BssTableSearch(const BSS_TABLE *table, const u8 *bssid, u8 channel)
{
    for (u32 i = 0; i < table->BssNr; i++)
        if (same_band(table->BssEntry[i].Channel, channel) && os_equal_mem(table->BssEntry[i].Bssid, bssid, ADDR_LEN))
            return s32(i);
    return BSS_NOT_FOUND;
}

s32 BssSsidTableSearchBySSID(VSMP_ADAPTER *pAd, const WDEV *wdev, const char *ssid, u8 ssid_len)
{
    for (u32 i = 0; i < pAd->ScanTab.BssNr; i++) {
        const BSS_ENTRY &entry = pAd->ScanTab.BssEntry[i];
        if (entry.SsidLen == ssid_len && os_equal_mem(entry.Ssid, ssid, ssid_len) &&
            is_channel_allowed(pAd, wdev, entry.Channel))
            return s32(i);
    }
    return BSS_NOT_FOUND;
}

void BssEntrySet(VSMP_ADAPTER *pAd, BSS_ENTRY *entry, const BCN_IE_LIST *list, s8 rssi, std::span<const u8> elements)
{
    os_move_mem(entry->Bssid, list->Bssid, ADDR_LEN);
    update_ssid_and_hidden_flag(entry, list);
    entry->BssType = list->BssType;
    entry->BeaconPeriod = list->BeaconPeriod;
    if (list->BssType != BSS_INFRA) {
        entry->AtimWin = list->AtimWin;
    } else if (list->CfParm.bValid) {
        entry->CfpCount = list->CfParm.CfpCount;
        entry->CfpPeriod = list->CfParm.CfpPeriod;
        entry->CfpMaxDuration = list->CfParm.CfpMaxDuration;
        entry->CfpDurRemaining = list->CfParm.CfpDurRemaining;
    }
    entry->LastBeaconRxTime = VSMP_GetCurrentSystemTime(nullptr);
    entry->CapabilityInfo = list->CapabilityInfo;
    entry->Privacy = list->CapabilityInfo & CAP_PRIVACY ? 1 : 0;
    ASSERT_TEXT(list->SupRateLen <= MAX_LEN_OF_SUPPORTED_RATES, "ie_list->SupRateLen <= MAX_LEN_OF_SUPPORTED_RATES");
    entry->SupRateLen = copy_rates(entry->SupRate, list->SupRate, list->SupRateLen);
    ASSERT_TEXT(list->ExtRateLen <= MAX_LEN_OF_SUPPORTED_RATES, "ie_list->ExtRateLen <= MAX_LEN_OF_SUPPORTED_RATES");
    entry->ExtRateLen = copy_rates(entry->ExtRate, list->ExtRate, list->ExtRateLen);
    entry->NewExtChanOffset = list->NewExtChannelOffset;
    entry->Erp = list->Erp;
    entry->Channel = entry->CentralChannel = list->Channel;
    entry->Rssi = rssi;
    entry->CkipFlag = list->CkipFlag;
    os_move_mem(entry->FixIEs.TimeStamp, list->TimeStamp, sizeof entry->FixIEs.TimeStamp);
    entry->FixIEs.BeaconPeriod = list->BeaconPeriod;
    entry->FixIEs.CapabilityInfo = list->CapabilityInfo;
    entry->VarIELen = u16(elements.size() < MAX_VIE_LEN ? elements.size() : MAX_VIE_LEN);
    os_move_mem(entry->VarIEs, elements.data(), entry->VarIELen);

    store_ht_vht_elements_and_centre(pAd, entry, list);
    BssCipherParse(entry);
    entry->EdcaParm = list->EdcaParm;
    entry->QbssLoad = list->QbssLoad;
    parse_bss_wps_elements(pAd, entry);
}

s32 BssTableSetEntry(VSMP_ADAPTER *pAd, BSS_TABLE *table, const BCN_IE_LIST *list, s8 rssi,
                     std::span<const u8> elements)
{
    s32 index = BssTableSearch(table, list->Bssid, list->Channel);
    if (index == BSS_NOT_FOUND) {
        if (table->BssNr >= MAX_LEN_OF_BSS_TABLE - 1) {
            LOG(LOG_SEC, LOG_INFO, "%s(error):Idx is larger than MAX_LEN_OF_BSS_TABLE", __func__);
            return BSS_NOT_FOUND;
        }
        index = table->BssNr++;
    }
    BssEntrySet(pAd, &table->BssEntry[index], list, rssi, elements);
    return index;
}

void BssTableDeleteEntry(BSS_TABLE *table, const u8 *bssid, u8 channel)
{
    u32 at = 0;
    while (at < table->BssNr &&
           !(table->BssEntry[at].Channel == channel && os_equal_mem(table->BssEntry[at].Bssid, bssid, ADDR_LEN)))
        at++;
    if (at == table->BssNr)
        return;
    for (; at + 1 < table->BssNr; at++)
        os_move_mem(&table->BssEntry[at], &table->BssEntry[at + 1], sizeof(BSS_ENTRY));
    clear_bss_entry(&table->BssEntry[at]);
    table->BssNr--;
}

void BssTableDeleteOldest(BSS_TABLE *table)
{
    const u32 now = VSMP_GetCurrentSystemTime(nullptr);
    const BSS_ENTRY *oldest = std::max_element(
        table->BssEntry, table->BssEntry + table->BssNr,
        [now](const BSS_ENTRY &a, const BSS_ENTRY &b) { return now - a.LastBeaconRxTime < now - b.LastBeaconRxTime; });
    if (!table->BssNr)
        return;
    u8 bssid[ADDR_LEN]; // a copy, because BssTableDeleteEntry overwrites the entry
    os_move_mem(bssid, oldest->Bssid, ADDR_LEN);
    BssTableDeleteEntry(table, bssid, oldest->Channel);
}

// Sorts the entries by RSSI. First sorts only their indexes, and then moves the entries, because entries are large.
void BssTableSortByRssi(BSS_TABLE *table, u8 weakest_first)
{
    const u32 n = table->BssNr;
    u8 order[MAX_LEN_OF_BSS_TABLE]; // order[i]: old index of the entry that moves to index i
    for (u32 i = 0; i < n; i++)
        order[i] = u8(i);
    for (u32 i = 0; i + 1 < n; i++) {
        for (u32 j = i + 1; j < n; j++) {
            const s8 a = table->BssEntry[order[i]].Rssi, b = table->BssEntry[order[j]].Rssi;
            if (weakest_first ? b < a : b > a) {
                const u8 other = order[i];
                order[i] = order[j];
                order[j] = other;
            }
        }
    }

    BSS_ENTRY *moved;
    if (os_alloc_mem(nullptr, &moved, sizeof *moved) != STATUS_OK) {
        LOG(LOG_SEC, LOG_ERROR, "%s: Allocate memory fail!!!\n", __func__);
        return;
    }
    for (u32 start = 0; start < n; start++) {
        if (order[start] == start)
            continue;
        os_move_mem(moved, &table->BssEntry[start], sizeof *moved);
        u32 to = start;
        while (order[to] != start) { // copies each entry of one cycle to the index that the previous copy has freed
            const u8 from = order[to];
            os_move_mem(&table->BssEntry[to], &table->BssEntry[from], sizeof *moved);
            order[to] = u8(to);
            to = from;
        }
        os_move_mem(&table->BssEntry[to], moved, sizeof *moved);
        order[to] = u8(to);
    }
    os_free_mem(moved);
}

void BssCipherParse(BSS_ENTRY *entry)
{
    entry->AKMMap = entry->PairwiseCipher = entry->GroupCipher = 0;
    entry->bSES = FALSE;
    entry->IsSupportSHA256KeyDerivation = FALSE;
    // Uses only the first RSN element that fits into MAC_TABLE_ENTRY::RsnIe, because copy_negotiated_security() stores
    // the same element. A client link compares the stored element in the 4-way handshake, and so detects a forged
    // beacon.
    bool has_rsn = false;
    FrameView view{std::span(entry->VarIEs).first(entry->VarIELen)};
    for (FrameElement element = next_element(&view); element.valid(); element = next_element(&view)) {
        if (element.whole.size() > sizeof MAC_TABLE_ENTRY::RsnIe)
            continue;
        if (element.id == IE_RSN && !std::exchange(has_rsn, true))
            parse_rsn_element(entry, {element.body});
        else if (element.id == IE_VENDOR && element.body.size() == 7 && starts_with_bytes(element.body, SES_OUI))
            entry->bSES = TRUE;
        else if (element.id == IE_VENDOR && starts_with_bytes(element.body, OUI_WPA))
            parse_wpa_element(entry, {element.body});
    }
    if (entry->AKMMap)
        return;
    entry->AKMMap = entry->Privacy ? u32(AKM_OPEN | AKM_SHARED) : u32(AKM_OPEN);
    entry->PairwiseCipher = entry->GroupCipher = entry->Privacy ? u32(CIPHER_WEP) : u32(CIPHER_NONE);
}
