// The private command "ManualAssoc" enters a peer in the station tables of driver and chip without an association.
// Tests of rates and beamforming use this peer.
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_wtbl.h"
#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/mac/tx_rate.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/private_commands.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/commands/ate_args.h"
#include "ql_wifi/test_mode/commands/ate_cmds.h"

#include <cstring>

namespace {

constexpr char PARSER[] = "ATEManualParsingParam";
#define LOG_PEER(...) LOG(LOG_CFG, LOG_TRACE, __VA_ARGS__)

// --- values that are numbers ----------------------------------------------------------------------------------------
struct NUMBER_KEY {
    const char *key;
    void (*store_peer_field)(ATE_MANUAL_PEER &, u32 value);
    u32 least = 0, most = ~0u;
    u32 fallback = 0; // replaces a value below "least" or above "most"
    const char *invalid = nullptr;
};
using Peer = ATE_MANUAL_PEER;

template <auto FIELD>
void store_peer_field(Peer &peer, u32 value)
{
    auto &field = peer.*FIELD;
    field = std::remove_reference_t<decltype(field)>(value);
}
template <auto FIELD, u32 BIT, u32 MASK = 1>
void set_peer_bits(Peer &peer, u32 value) // sets the bits of the field that are 1 in "value", and clears no bits
{
    auto &field = peer.*FIELD;
    field = std::remove_reference_t<decltype(field)>(field | (value & MASK) << BIT);
}
template <u32 STREAMS>
void store_vht_max_mcs(Peer &peer, u32 value)
{
    constexpr u32 at = 2 * (STREAMS - 1);
    peer.VhtMcsSet[0] = u8((peer.VhtMcsSet[0] & ~(3 << at)) | (value & 3) << at);
}
void store_bandwidth(Peer &peer, u32 mhz)
{
    peer.BW = mhz == 40 ? BW_40 : mhz == 80 ? BW_80 : mhz == 160 ? BW_160 : BW_20;
}

constexpr NUMBER_KEY kNumbers[] = {
    {"wtbl", store_peer_field<&Peer::Wcid>, 1, 127, 1, "\t%s(): Invalid wtbl idx(%s), use default\n"},
    {"ownmac", store_peer_field<&Peer::OwnMacIdx>},
    {"pfmuId", store_peer_field<&Peer::PfmuId>},
    {"aid", store_peer_field<&Peer::Aid>},
    {"speIdx", store_peer_field<&Peer::SpeIdx>},
    {"mubfee", set_peer_bits<&Peer::VhtCapInfo, 20>, 0, 1, 0, "\t%s(): Invalid mubfee(%s), use default\n"},
    {"sgi160", set_peer_bits<&Peer::VhtCapInfo, 6>, 0, 1, 0, "\t%s(): Invalid sgi160(%s), use default\n"},
    {"sgi80", set_peer_bits<&Peer::VhtCapInfo, 5>, 0, 1, 0, "\t%s(): Invalid sgi80(%s), use default\n"},
    {"sgi40", set_peer_bits<&Peer::HtCapInfo, 6>, 0, 1, 0, "\t%s(): Invalid sgi40(%s), use default\n"},
    {"sgi20", set_peer_bits<&Peer::HtCapInfo, 5>, 0, 1, 0, "\t%s(): Invalid sgi20(%s), use default\n"},
    {"subfee", set_peer_bits<&Peer::VhtCapInfo, 12>, 0, 1, 0, "\t%s(): Invalid subfee(%s), use default\n"},
    {"bfeensts", set_peer_bits<&Peer::VhtCapInfo, 13, 7>},
    {"rxmcsnss1", store_vht_max_mcs<1>},
    {"rxmcsnss2", store_vht_max_mcs<2>},
    {"rxmcsnss3", store_vht_max_mcs<3>},
    {"rxmcsnss4", store_vht_max_mcs<4>},
    {"bw", store_bandwidth},
    {"rca2", store_peer_field<&Peer::Rca2>, 0, 1, 0, "\t%s(): Invalid RCA2 string(%s), use default!\n"},
    {"rv", store_peer_field<&Peer::Rv>, 0, 1, 0, "\t%s(): Invalid RV string(%s), use default!\n"},
};

void parse_numeric_parameter(Peer *peer, const char *key, const char *text)
{
    for (const NUMBER_KEY &row : kNumbers) {
        if (std::strcmp(row.key, key) != 0)
            continue;
        u32 value = u32(parse_number(text));
        if (value < row.least || value > row.most) {
            LOG_PEER(row.invalid, PARSER, text);
            value = row.fallback;
        }
        row.store_peer_field(*peer, value);
    }
}

// --- values that are texts ------------------------------------------------------------------------------------------
void parse_peer_address(VSMP_ADAPTER *, Peer *peer, const char *text)
{
    if (parse_exact_colon_bytes(text, peer->Addr))
        return;
    LOG_PEER("\t%s(): Invalid MAC address(%s), use default\n", PARSER, text);
    os_zero_mem(peer->Addr, ADDR_LEN);
}

void parse_peer_role(VSMP_ADAPTER *, Peer *peer, const char *text)
{
    peer->IsAp = std::strcmp(text, "ap") == 0;
    if (!peer->IsAp && std::strcmp(text, "sta") != 0)
        LOG_PEER("\t%s(): Invalid type(%s), use default\n", PARSER, text);
}

void parse_phy_modes(VSMP_ADAPTER *, Peer *peer, const char *text)
{
    static constexpr struct {
        const char *letters;
        u8 mode;
    } modes[] = {{"gn", WMODE_GN}, {"an", WMODE_AN}, {"ac", WMODE_AC}, {"b", WMODE_B}, {"g", WMODE_G}, {"a", WMODE_A}};
    while (*text) {
        u32 length = 0;
        for (const auto &mode : modes)
            if (const u32 letters = u32(std::strlen(mode.letters));
                !length && std::strncmp(text, mode.letters, letters) == 0) {
                peer->PhyMode |= mode.mode;
                length = letters;
            }
        if (!length)
            LOG_PEER("\t%s(): Invalid phy_mode %c\n", PARSER, *text);
        text += length ? length : 1;
    }
}

void parse_spatial_streams(VSMP_ADAPTER *pAd, Peer *peer, const char *text)
{
    const u32 most = tx_path_num_of_band(pAd, 1);
    const u32 streams = u32(parse_number(text));
    if (streams > most)
        LOG_PEER("\t%s(): Invalid NSS string(%s), use default!\n", PARSER, text);
    peer->Nss = streams > most ? u8(1) : u8(streams);
}

void parse_max_rate(VSMP_ADAPTER *, Peer *peer, const char *text) // text: "vht_9" for VHT and MCS 9
{
    static constexpr struct {
        const char *name;
        u8 mode, most;
    } modes[] = {{"cck", MODE_CCK, 3},
                 {"ofdm", MODE_OFDM, 7},
                 {"htmix", MODE_HTMIX, 32},
                 {"htgf", MODE_HTGREENFIELD, 32},
                 {"vht", MODE_VHT, 9}};
    peer->MaxRateMode = MODE_CCK;
    peer->MaxRateMcs = 0;
    const char *mcs_at = std::strchr(text, '_');
    if (!mcs_at || !mcs_at[1]) {
        LOG_PEER("\t%s(): Invalid maxmcs setting(%s), use default!\n", PARSER, text);
        return;
    }
    for (const auto &mode : modes)
        if (std::strlen(mode.name) == u32(mcs_at - text) && std::strncmp(text, mode.name, u32(mcs_at - text)) == 0) {
            const u32 mcs = u32(parse_number(mcs_at + 1));
            peer->MaxRateMode = mode.mode;
            peer->MaxRateMcs = mcs > mode.most ? mode.most : mcs;
            return;
        }
    LOG_PEER("%s(): Invalid RateMode string(%s), use default!\n", PARSER, text);
}

constexpr struct {
    const char *key;
    void (*parse)(VSMP_ADAPTER *, Peer *, const char *text);
} kTexts[] = {{"mac", parse_peer_address},
              {"type", parse_peer_role},
              {"mode", parse_phy_modes},
              {"nss", parse_spatial_streams},
              {"maxrate", parse_max_rate}};

void ATEManualParsingParam(VSMP_ADAPTER *pAd, const char *key, const char *value)
{
    for (const auto &row : kTexts)
        if (std::strcmp(row.key, key) == 0)
            return row.parse(pAd, &pAd->ManualPeer, value);
    parse_numeric_parameter(&pAd->ManualPeer, key, value); // ignores unknown keys
}

// --- the whole description ------------------------------------------------------------------------------------------
struct WORD {
    char text[40];
};
// Copies a key or value. A text of 40 or more characters is cut: no valid key or value is that long.
WORD copy_parameter_text(const char *from, const char *end)
{
    WORD word;
    os_format({word.text, std::min(sizeof word.text, std::size_t(end - from) + 1)}, "%s", from);
    return word;
}

void show_peer(const Peer &peer, u32 level)
{
    const auto say = [level](const char *line, u32 value) { LOG(LOG_CFG, level, line, value); };
    LOG(LOG_CFG, level, "%s():User manual configured peer STA info:\n", "SetATEAssocProc");
    LOG(LOG_CFG, level, "\tMAC=>0x%pM\n", peer.Addr);
    say("\tBAND=>%d\n", peer.Band);
    say("\tOwnMacIdx=>%d\n", peer.OwnMacIdx);
    say("\tWTBL_Idx=>%d\n", peer.Wcid);
    say("\tOperationType=>%d\n", peer.IsAp);
    say("\tPhyMode=>%d\n", peer.PhyMode);
    say("\tBandWidth=>%d\n", peer.BW);
    say("\tNSS=>%d\n", peer.Nss);
    say("\tPfmuId=>%d\n", peer.PfmuId);
    say("\tAid=>%d\n", peer.Aid);
    say("\tSpe_idx=>%d\n", peer.SpeIdx);
    say("\tMaxRate_Mode=>%d\n", peer.MaxRateMode);
    say("\tMaxRate_MCS=>%d\n", peer.MaxRateMcs);
    LOG(LOG_CFG, level, "Now apply it to hardware!\n");
}

} // namespace

bool SetATEAssocProc(VSMP_ADAPTER *pAd, char *text)
{
    os_zero_mem(&pAd->ManualPeer, sizeof pAd->ManualPeer);
    for (const char *item = text_or_empty(text); *item;) {
        const char *end = item + std::strcspn(item, "-"), *colon = item + std::strcspn(item, ":");
        if (colon > item && colon + 1 < end)
            ATEManualParsingParam(pAd, copy_parameter_text(item, colon).text, copy_parameter_text(colon + 1, end).text);
        item = *end ? end + 1 : end;
    }
    return ate_apply_manual_peer(pAd, LOG_TRACE);
}

bool ate_apply_manual_peer(VSMP_ADAPTER *pAd, u32 log_level)
{
    const Peer &peer = pAd->ManualPeer;
    show_peer(peer, log_level);
    if (!SetATEApplyStaToMacTblEntry(pAd))
        return false;
    const u8 mcs = u8(peer.MaxRateMcs), nsts = get_nsts_by_mcs(peer.MaxRateMode, mcs, 0, peer.Nss);
    u32 rates[RATE_TABLE_SIZE];
    for (u32 &rate : rates)
        rate = tx_rate_to_tmi_rate(peer.MaxRateMode, mcs, nsts, 0, 0) & 0xFFF;
    const TX_CAP_INFO capability{.Bw = peer.BW};
    QlAsicTxCapAndRateTableUpdate(pAd, peer.Wcid, &capability, rates, 0);
    return SetATEApplyStaToAsic(pAd);
}

bool SetATEApplyStaToMacTblEntry(VSMP_ADAPTER *pAd)
{
    const Peer &peer = pAd->ManualPeer;
    if (peer.Wcid >= MAX_LEN_OF_MAC_TABLE || ate_is_ap_station(pAd, peer.Wcid))
        return false;
    MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[peer.Wcid];
    const u8 *map = peer.VhtMcsSet; // bytes 0 and 1: MCS map for receiving, bytes 4 and 5: MCS map for sending
    entry.VhtCapInfo = peer.VhtCapInfo;
    entry.HtCapInfo = peer.HtCapInfo;
    entry.VhtRxMcsMap = u16(map[0] | map[1] << 8);
    entry.VhtTxMcsMap = u16(map[4] | map[5] << 8);
    return true;
}

bool SetATEApplyStaToAsic(VSMP_ADAPTER *pAd)
{
    constexpr u8 group_own_mac = 14, density = 3;
    const Peer &peer = pAd->ManualPeer;
    const u32 num = pAd->chipCap.wtbl_entry_num;
    if (!num) {
        LOG(LOG_CFG, LOG_ERROR, "%s():PSE not init yet!\n", __func__);
        return false;
    }
    WCID_TABLE_INFO info{.Wcid = u16(peer.Wcid < num ? peer.Wcid : 0),
                         .Aid = peer.Aid,
                         .MacAddrIdx = group_own_mac,
                         .EntryKind = WCID_KIND_GROUP,
                         .PfmuIdx = u8(peer.PfmuId),
                         .SpeIdx = peer.SpeIdx};
    os_move_mem(info.Addr, peer.Addr, ADDR_LEN);
    if (info.Wcid % 128) {
        info.EntryKind = peer.IsAp ? WCID_KIND_STA_OF_STA : WCID_KIND_STA_OF_AP;
        info.MacAddrIdx = peer.OwnMacIdx;
        info.SupportQos = TRUE;
        if (peer.PhyMode & (WMODE_GN | WMODE_AN)) {
            info.SupportHT = info.SupportRDG = TRUE;
            info.MpduDensity = density;
            info.SupportVHT = (peer.PhyMode & WMODE_AC) != 0;
        }
    }
    LOG_PEER("%s():Update WTBL table, WCID=%d, Addr=%pM, WtblInfo.MacAddrIdx=%d\n", __func__, info.Wcid, info.Addr,
             info.MacAddrIdx);
    ate_mark_station_for_cleanup(pAd, u8(info.Wcid));
    QlAsicUpdateRxWCIDTable(pAd, info);
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {{"ManualAssoc", SetATEAssocProc}};
const COMMAND_FILE ate_peer_cmds{.set = kSet};
