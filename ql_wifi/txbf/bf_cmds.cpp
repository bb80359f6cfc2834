#include "ql_wifi/txbf/bf_cmds.h"

#include "ql_wifi/embedded/common/commands/value_cmds.h"
#include "ql_wifi/embedded/common/modes/vht.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/mcu/cmd_sta_rec.h"
#include "ql_wifi/mcu/cmd_txbf.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/private_commands.h"
#include "ql_wifi/txbf/cmm_txbf_ql.h"
#include "ql_wifi/txbf/pfmu.h"

#include <cstring>

// --- parsing of arguments -------------------------------------------------------------------------------------------
namespace {

constexpr bool is_valid_wcid(u8 wlan_idx) { return wlan_idx < MAX_LEN_OF_MAC_TABLE; }

template <u32 NUM, class Run>
bool parse_bytes_and_run(const char *text, Run run) // text: exactly NUM bytes, such as "0a:1f"
{
    u8 bytes[NUM];
    const char *rest = text ? parse_colon_bytes(text, bytes) : nullptr;
    return rest && !*rest && run(bytes);
}

// Parses hexadecimal values of two to four digits: "0a:1ff:...". Missing values become 0. Returns false if the text is
// not exactly "length" characters long, has another format, or has more values than "words" has elements.
bool parse_hex_words(const char *text, u32 length, std::span<u16> words)
{
    if (!text || std::strlen(text) != length)
        return false;
    os_zero_mem(words.data(), u32(words.size_bytes()));
    for (u16 &word : words) {
        u32 digits = 0;
        for (; BtoH(*text) != NOT_HEX; text++, digits++)
            word = u16(word << 4 | BtoH(*text));
        if (digits < 2 || digits > 4)
            return false;
        if (!*text)
            return true;
        if (*text++ != ':')
            return false;
    }
    return false; // the text has more values than "words" has elements
}

// --- settings -------------------------------------------------------------------------------------------------------
bool Set_InvTxBfTag_Proc(VSMP_ADAPTER *, char *) { return true; }

template <VALUE_LINE NAME, s32 MOST>
bool check_chip_and_value_range(VSMP_ADAPTER *pAd, char *text)
{
    if (pAd->chipCap.hif_type == HIF_QL) {
        LOG(LOG_CFG, LOG_ERROR, "%s(): Not support for HIF_QL yet!\n", NAME.text);
        return false;
    }
    if (parse_number(text) >= 0 && parse_number(text) <= MOST)
        return true;
    LOG(LOG_CFG, LOG_ERROR, "%s: value > %d!\n", NAME.text, MOST);
    return false;
}

bool Set_ETxBfNoncompress_Proc(VSMP_ADAPTER *pAd, char *text)
{
    const s32 value = parse_number(text);
    if (value < 0 || value > 1) {
        LOG(LOG_CFG, LOG_ERROR, "Set_ETxBfNoncompress_Proc: value > 1!\n");
        return false;
    }
    pAd->CommonCfg.ETxBfNoncompress = u8(value);
    return true;
}

bool Set_ETxBfIncapable_Proc(VSMP_ADAPTER *pAd, char *text)
{
    const s32 value = parse_number(text);
    WDEV *wdev = wdev_of_request(pAd);
    if (value < 0 || value > 1 || !wdev)
        return false;
    COMMON_CONFIG &cfg = pAd->CommonCfg;
    cfg.ETxBfIncapable = u8(value);
    ql_WrapSetETxBFCap(pAd, wdev, cfg.ETxBfEnCond, &wdev->HtCapability.TxBFCap);
    return true;
}

bool has_stations(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    for (u32 wcid = 0; wcid < HcGetMaxStaNum(pAd); wcid++) {
        const MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
        if (entry.wdev == wdev && entry.EntryType != ENTRY_TYPE_FREE && !(entry.EntryType & ENTRY_CAT_MCAST))
            return true;
    }
    return false;
}

// Switches beamforming on or off for the stations of each interface that supports it. Only the interface's own
// capabilities are checked, not those of its stations. False: the value is not 0 or 1, no such interface has stations,
// or a command failed.
bool set_beamforming_of_all_stations(VSMP_ADAPTER *pAd, s32 value, u8 TXBF_CAP_CFG::*which)
{
    if (value < 0 || value > 1)
        return false;
    bool any = false, done = true;
    for (WDEV *wdev : pAd->wdev_list) {
        // Only one band of a card supports beamforming.
        if (!wdev || !has_stations(pAd, wdev) || !HcIsBfCapSupport(wdev))
            continue;
        constexpr u32 both_ways = 1;
        le32 ht = 0, vht = 0;
        ql_WrapSetETxBFCap(pAd, wdev, both_ways, &ht);
        ql_WrapSetVHTETxBFCap(pAd, wdev, both_ways, &vht);
        TXBF_CAP_CFG cfg{.PhyMode = wdev->PhyMode,
                         .Channel = wdev->channel,
                         .pWdev = wdev,
                         .pHtTxBFCap = ht.byte,
                         .pVhtCapInfo = vht.byte};
        cfg.*which = u8(value);
        any = true;
        done = AsicTxBfEnCondProc(pAd, cfg) && done;
    }
    return any && done;
}
bool Set_ETxBfEnCond_Proc(VSMP_ADAPTER *pAd, char *text)
{
    return set_beamforming_of_all_stations(pAd, parse_number(text), &TXBF_CAP_CFG::ETxBfEn);
}
bool Set_ITxBfEn_Proc(VSMP_ADAPTER *pAd, char *text)
{
    return set_beamforming_of_all_stations(pAd, parse_number(text), &TXBF_CAP_CFG::ITxBfEn);
}

// Runs the ITxBfDivCal calibration of a chip while the MAC neither sends nor receives. Returns false if the MAC does
// not become idle, or if the chip has no such calibration. The QL5290 has none.
bool Set_ITxBfDivCal_Proc(VSMP_ADAPTER *pAd, char *text)
{
    constexpr char waits[] = "%s:: Wait until MAC 0x1200 bit0 and BBP 0x2130 become 0\n";
    constexpr u32 REG_MAC_CTRL = 0x1004, RX_TX = 0x0C, patience = 300;
    if (!pAd->chipOps.ITxBfDivCal)
        return false;
    const u32 before = reg_read(pAd, REG_MAC_CTRL);
    reg_write(pAd, REG_MAC_CTRL, before & ~RX_TX);
    reg_write(pAd, 0x1344, 0x92B00);
    bool rests = false;
    for (u32 i = 0; i < patience && !rests; i++) {
        rests = !(reg_read(pAd, 0x1200) & 1) && reg_read(pAd, 0x2130) == 0;
        LOG(LOG_CFG, LOG_INFO, waits, __func__);
        VsmpusecDelay(1);
    }
    if (rests)
        pAd->chipOps.ITxBfDivCal(pAd, parse_number(text), 0, 0);
    else
        LOG(LOG_CFG, LOG_OFF, "%s:: Wait until MAC 0x1200 bit0 and BBP 0x2130 become 0 > 300 times\n", __func__);
    reg_write(pAd, REG_MAC_CTRL, before);
    return rests;
}

template <u8 TXBF_STATE::*FIELD>
bool set_txbf_field_of_stations(VSMP_ADAPTER *pAd, char *text)
{
    for (u32 wcid = 0; wcid < HcGetMaxStaNum(pAd); wcid++)
        pAd->MacTab.Content[wcid].TxBf.*FIELD = u8(parse_number(text));
    return true;
}

} // namespace

// --- sounding and beamforming of single stations --------------------------------------------------------------------
bool Set_TxBfTxApply(VSMP_ADAPTER *pAd, char *text)
{
    return parse_bytes_and_run<5>(text, [pAd](const u8 *b) {
        return is_valid_wcid(b[0]) && CmdTxBfTxApplyCtrl(pAd, b[0], b[1], b[2], b[3], b[4]) == STATUS_OK;
    });
}

bool Set_Trigger_Sounding_Proc(VSMP_ADAPTER *pAd, char *text)
{
    return parse_bytes_and_run<7>(text, [pAd](const u8 *b) {
        const u8 type = b[0], mode = b[1], interval = b[2];
        return (pAd->Antenna >> 4 & 0xF) >= 2 &&
               ql_Trigger_Sounding_Packet(pAd, TRUE, interval << 2 & 0xFC, type, mode, b + 3) == STATUS_OK;
    });
}

bool Set_Stop_Sounding_Proc(VSMP_ADAPTER *pAd, char *)
{
    constexpr u8 nobody[4] = {};
    return ql_Trigger_Sounding_Packet(pAd, FALSE, 0, 0, 0, nobody) == STATUS_OK;
}

template <Status (*Command)(VSMP_ADAPTER *, u8)>
static bool run_bf_command_for_wcid(VSMP_ADAPTER *pAd, char *text)
{
    return Command(pAd, u8(parse_number(text))) == STATUS_OK;
}
bool Set_StaRecBfRead(VSMP_ADAPTER *pAd, char *text)
{
    return is_valid_wcid(u8(parse_number(text))) && run_bf_command_for_wcid<CmdETxBfStaRecRead>(pAd, text);
}

static bool Set_TxBfAwareCtrl(VSMP_ADAPTER *pAd, char *text)
{
    const u8 on = u8(parse_number(text));
    return on <= 1 && CmdTxBfAwareCtrl(pAd, on) == STATUS_OK;
}

static bool Set_TxBfPfmuMemAlloc(VSMP_ADAPTER *pAd, char *text)
{
    return parse_bytes_and_run<2>(
        text, [pAd](const u8 *b) { return is_valid_wcid(b[1]) && CmdPfmuMemAlloc(pAd, b[0], b[1]) == STATUS_OK; });
}
static bool Set_TxBfPfmuMemAllocMapRead(VSMP_ADAPTER *pAd, char *) { return CmdPfmuMemAllocMapRead(pAd) == STATUS_OK; }

static bool Set_TxBfTxPwrBackOff(VSMP_ADAPTER *pAd, char *text)
{
    return parse_bytes_and_run<1 + 2 * BF_BACKOFF_NUM>(text, [pAd](const u8 *b) {
        return CmdTxBfTxPwrBackOff(pAd, b[0], b + 1, b + 1 + BF_BACKOFF_NUM) == STATUS_OK;
    });
}

// --- records that are sent to the firmware --------------------------------------------------------------------------
bool Set_StaRecBfUpdate(VSMP_ADAPTER *pAd, char *text)
{
    return parse_bytes_and_run<23>(text, [pAd](const u8 *b) {
        if (!is_valid_wcid(b[0]))
            return false;
        MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[b[0]];
        entry.rStaRecBf = {.u2PfmuId = b[2],
                           .fgSU_MU = b[3],
                           .fgETxBfCap = b[4],
                           .ucSoundingPhy = 1,
                           .ucNdpaRate = b[5],
                           .ucNdpRate = b[6],
                           .ucReptPollRate = b[7],
                           .ucTxMode = b[8],
                           .ucNc = b[9],
                           .ucNr = b[10],
                           .ucCBW = b[11],
                           .ucTotMemRequire = b[13],
                           .ucMemRequire20M = b[14],
                           .ucMemRow0 = b[15],
                           .ucMemCol0 = b[16],
                           .ucMemRow1 = b[17],
                           .ucMemCol1 = b[18],
                           .ucMemRow2 = b[19],
                           .ucMemCol2 = b[20],
                           .ucMemRow3 = b[21],
                           .ucMemCol3 = b[22],
                           .ucSEIdx = b[12],
                           .uciBfTimeOut = 0xFF};
        return CmdExtStaRecUpdate(pAd, {.BssIndex = b[1],
                                        .WlanIdx = b[0],
                                        .ConnectionState = STA_REC_STATE_CONNECT,
                                        .EnableFeature = STA_REC_BF,
                                        .pEntry = &entry}) == STATUS_OK;
    });
}

bool Set_StaRecCmmUpdate(VSMP_ADAPTER *pAd, char *text)
{
    return parse_bytes_and_run<9>(text, [pAd](const u8 *b) {
        if (!is_valid_wcid(b[0]))
            return false;
        MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[b[0]];
        entry.Aid = b[2];
        MacTableChangeAddress(pAd, &entry, b + 3);
        return CmdExtStaRecUpdate(pAd, {.BssIndex = b[1],
                                        .WlanIdx = b[0],
                                        .ConnectionState = STA_REC_STATE_CONNECT,
                                        .ConnectionType = CONN_TYPE_INFRA_AP,
                                        .EnableFeature = STA_REC_BASIC,
                                        .IsNewSta = TRUE,
                                        .pEntry = &entry}) == STATUS_OK;
    });
}

bool Set_BssInfoUpdate(VSMP_ADAPTER *pAd, char *text)
{
    return parse_bytes_and_run<8>(text, [pAd](const u8 *b) {
        BSS_INFO_ARGUMENT info{.State = BSS_INFO_STATE_ACTIVE,
                               .OwnMacIdx = b[0],
                               .BssIndex = b[1],
                               .NetworkType = NETWORK_INFRA,
                               .ConnectionType = CONN_TYPE_INFRA_AP,
                               .BssInfoFeature = BSS_INFO_BASIC};
        os_move_mem(info.Bssid, b + 2, ADDR_LEN);
        return AsicBssInfoUpdate(pAd, info) == STATUS_OK;
    });
}

bool Set_DevInfoUpdate(VSMP_ADAPTER *pAd, char *text)
{
    return parse_bytes_and_run<8>(text, [pAd](const u8 *b) {
        return AsicDevInfoUpdate(pAd, b[0], b + 1, b[7], TRUE, DEVINFO_ACTIVE_FEATURE) == STATUS_OK;
    });
}

// Sends a VHT NDP Announcement to a station. The text is the station's address and a number: "aa:bb:cc:dd:ee:ff-1". The
// number is only logged.
static bool Set_VhtNDPA_Sounding_Proc(VSMP_ADAPTER *pAd, char *text)
{
    constexpr u32 address_len = 17;
    LOG(LOG_CFG, LOG_TRACE, "\n%s\n", text ? text : "");
    const char *rest;
    u8 a[ADDR_LEN];
    if (!text || std::strlen(text) <= address_len + 1 || !(rest = parse_colon_mac(text, a)) || *rest != '-')
        return false;
    LOG(LOG_CFG, LOG_TRACE, "\n%pM-%02x\n", a, parse_number(rest + 1));
    if (MAC_TABLE_ENTRY *entry = MacTableLookup(pAd, a))
        trigger_vht_ndpa(pAd, entry);
    return true;
}

// --- profiles in PFMU memory ----------------------------------------------------------------------------------------
template <auto Setter>
static bool set_pfmu_tag1_field(VSMP_ADAPTER *pAd, const char *text)
{
    Setter(&pAd->rPfmuTag1, u8(parse_number(text)));
    return true;
}
template <auto Setter>
static bool set_pfmu_tag2_field(VSMP_ADAPTER *pAd, const char *text)
{
    Setter(&pAd->rPfmuTag2, u16(parse_number(text)));
    return true;
}

bool Set_TxBfProfileTag_PfmuIdx(VSMP_ADAPTER *pAd, char *text)
{
    return set_pfmu_tag1_field<TxBfProfileTag_PfmuIdx>(pAd, text);
}
bool Set_TxBfProfileTag_BfType(VSMP_ADAPTER *pAd, char *text)
{
    return set_pfmu_tag1_field<TxBfProfileTag_TxBfType>(pAd, text);
}
bool Set_TxBfProfileTag_DBW(VSMP_ADAPTER *pAd, char *text)
{
    return set_pfmu_tag1_field<TxBfProfileTag_DBW>(pAd, text);
}
bool Set_TxBfProfileTag_SuMu(VSMP_ADAPTER *pAd, char *text)
{
    return set_pfmu_tag1_field<TxBfProfileTag_SuMu>(pAd, text);
}
bool Set_TxBfProfileTag_InValid(VSMP_ADAPTER *pAd, char *text)
{
    return set_pfmu_tag1_field<TxBfProfileTag_InValid>(pAd, text);
}
bool Set_TxBfProfileTag_SmartAnt(VSMP_ADAPTER *pAd, char *text)
{
    return set_pfmu_tag2_field<TxBfProfileTag_SmtAnt>(pAd, text);
}
bool Set_TxBfProfileTag_SeIdx(VSMP_ADAPTER *pAd, char *text)
{
    return set_pfmu_tag2_field<TxBfProfileTag_SeIdx>(pAd, text);
}
bool Set_TxBfProfileTag_RmsdThrd(VSMP_ADAPTER *pAd, char *text)
{
    return set_pfmu_tag2_field<TxBfProfileTag_RmsdThd>(pAd, text);
}
bool Set_TxBfProfileTag_TimeOut(VSMP_ADAPTER *pAd, char *text)
{
    return set_pfmu_tag2_field<TxBfProfileTag_TimeOut>(pAd, text);
}
bool Set_TxBfProfileTag_DesiredBW(VSMP_ADAPTER *pAd, char *text)
{
    return set_pfmu_tag2_field<TxBfProfileTag_DesiredBW>(pAd, text);
}
bool Set_TxBfProfileTag_DesiredNc(VSMP_ADAPTER *pAd, char *text)
{
    return set_pfmu_tag2_field<TxBfProfileTag_DesiredNc>(pAd, text);
}
bool Set_TxBfProfileTag_DesiredNr(VSMP_ADAPTER *pAd, char *text)
{
    return set_pfmu_tag2_field<TxBfProfileTag_DesiredNr>(pAd, text);
}

bool Set_TxBfProfileTag_Mem(VSMP_ADAPTER *pAd, char *text)
{
    return parse_bytes_and_run<8>(text, [pAd](const u8 *b) { // text: column and row of each memory block
        const u8 columns[] = {b[0], b[2], b[4], b[6]}, rows[] = {b[1], b[3], b[5], b[7]};
        TxBfProfileTag_Mem(&pAd->rPfmuTag1, columns, rows);
        return true;
    });
}
bool Set_TxBfProfileTag_Matrix(VSMP_ADAPTER *pAd, char *text)
{
    return parse_bytes_and_run<6>(text, [pAd](const u8 *b) {
        TxBfProfileTag_Matrix(&pAd->rPfmuTag1, b[0], b[1], b[2], b[3], b[4], b[5]);
        return true;
    });
}
bool Set_TxBfProfileTag_SNR(VSMP_ADAPTER *pAd, char *text)
{
    return parse_bytes_and_run<4>(text, [pAd](const u8 *b) {
        TxBfProfileTag_SNR(&pAd->rPfmuTag1, b[0], b[1], b[2], b[3]);
        return true;
    });
}
bool Set_TxBfProfileTag_McsThrd(VSMP_ADAPTER *pAd, char *text)
{
    // The text contains two MCS thresholds for each number of streams from 1 to 3.
    return parse_bytes_and_run<6>(text, [pAd](const u8 *b) {
        const u8 l[] = {b[0], b[2], b[4]}, s[] = {b[1], b[3], b[5]};
        TxBfProfileTag_McsThd(&pAd->rPfmuTag2, l, s);
        return true;
    });
}

bool Set_TxBfProfileTagRead(VSMP_ADAPTER *pAd, char *text)
{
    return parse_bytes_and_run<2>(text, [pAd](const u8 *b) { return TxBfProfileTagRead(pAd, b[0], b[1]); });
}
bool Set_TxBfProfileTagWrite(VSMP_ADAPTER *pAd, char *text)
{
    return TxBfProfileTagWrite(pAd, &pAd->rPfmuTag1, &pAd->rPfmuTag2, u8(parse_number(text)));
}
bool Set_TxBfProfileDataRead(VSMP_ADAPTER *pAd, char *text)
{
    return parse_bytes_and_run<4>(
        text, [pAd](const u8 *b) { return TxBfProfileDataRead(pAd, b[0], b[1], u16(b[2] << 8 | b[3])); });
}

// Builds a record of a beamforming profile (PFMU_PROFILE_*) from the values of its fields, in the order of FIELDS.
template <const auto &FIELDS, class Record>
static Record build_pfmu_record(std::span<const u16> values)
{
    Record record{};
    for (u32 i = 0; i < values.size(); i++)
        FIELDS.set(record, i, values[i]);
    return record;
}

bool Set_TxBfProfileDataWrite(VSMP_ADAPTER *pAd, char *text)
{
    u16 w[2 + std::size(kPfmuData.width)];
    if (!parse_hex_words(text, 60, w))
        return false;
    const auto data = build_pfmu_record<kPfmuData, PFMU_PROFILE_DATA>(std::span(w).subspan(2));
    return TxBfProfileDataWrite(pAd, u8(w[0]), w[1], &data);
}

static bool Set_TxBfProfilePnRead(VSMP_ADAPTER *pAd, char *text)
{
    return TxBfProfilePnRead(pAd, u8(parse_number(text)));
}

static bool Set_TxBfProfilePnWrite(VSMP_ADAPTER *pAd, char *text)
{
    constexpr u32 pn_values_160m = 4; // number of values in a record for 160 MHz
    u16 w[2 + std::size(kPfmuPn.width)];
    if (!parse_hex_words(text, 55, w))
        return false;
    const u8 bw = u8(w[1]);
    const std::span<const u16> values = std::span(w).subspan(2);
    const auto pn =
        build_pfmu_record<kPfmuPn, PFMU_PROFILE_PN>(bw == PN_BW_NUM - 1 ? values.first(pn_values_160m) : values);
    return TxBfProfilePnWrite(pAd, u8(w[0]), bw, &pn);
}

static bool Set_TxBfProfileTag_Help(VSMP_ADAPTER *, char *)
{
    static constexpr char rule[] = "========================================================================="
                                   "===============================================\n";
    static constexpr struct {
        const char *keyword, *form; // form: syntax of the command's text. Null: the line is a heading
    } lines[] = {
        {"TxBfProfile Tag1 setting example :"},
        {"TxBfProfileTagPfmuIdx", "xx"},
        {"TxBfProfileTagBfType", "xx (0: iBF; 1: eBF) "},
        {"TxBfProfileTagBw", "xx (0/1/2/3 : BW20/40/80/160NC) "},
        {"TxBfProfileTagSuMu", "xx (0:SU, 1:MU)"},
        {"TxBfProfileTagInValid", "xx (0: valid, 1: invalid)"},
        {"TxBfProfileTagMemAlloc", "xx:xx:xx:xx:xx:xx:xx:xx (mem_col0:mem_row0:mem_col1:mem_row1:....)"},
        {"TxBfProfileTagMatrix", "xx:xx:xx:xx:xx:xx (nrow:nol:ng:LM:CodeBook:HtcExist)"},
        {"TxBfProfileTagSnr", "xx:xx:xx:xx (SNR_STS0:SNR_STS1:SNR_STS2:SNR_STS3)"},
        {""},
        {""},
        {"TxBfProfile Tag2 setting example :"},
        {"TxBfProfileTagSmtAnt", "xx (11:0)"},
        {"TxBfProfileTagSeIdx", "xx"},
        {"TxBfProfileTagRmsdThrd", "xx"},
        {"TxBfProfileTagMcsThrd", "xx:xx:xx:xx:xx:xx (MCS TH L1SS:S1SS:L2SS:....)"},
        {"TxBfProfileTagTimeOut", "xx"},
        {"TxBfProfileTagDesiredBw", "xx (0/1/2/3 : BW20/40/80/160NC)"},
        {"TxBfProfileTagDesiredNc", "xx"},
        {"TxBfProfileTagDesiredNr", "xx"},
        {"Read TxBf profile Tag :"},
        {"TxBfProfileTagRead", "xx:xx (PFMU ID:beamformer)"},
        {"Write TxBf profile Tag :"},
        {"TxBfProfileTagWrite", "xx (PFMU ID)"},
        {"When you use one of relative CMD to update one of tag parameters, you should call TxBfProfileTagWrite to "
         "update Tag"},
        {"Read TxBf profile Data\t:"},
        {"TxBfProfileDataRead", "xx:xx:xx:xx (PFMU ID:beamformer:subcarrier)"},
        {"Write TxBf profile Data :"},
        {"TxBfProfileDataWrite", "xx:xxx:xxx:xx:xxx:xx:xxx:xx:xxx:xx:xxx:xx:xxx:xx:xx:xx:xx:xx"},
        {"Read TxBf profile PN\t:"},
        {"TxBfProfilePnRead", "xx (PFMU ID)"},
        {"Write TxBf profile PN :"},
        {"TxBfProfilePnWrite", "xxx:xxx:xxx:xxx:xxx:xxx:xxx:xxx:xxx:xxx:xxx:xxx:xxx:xxx"},
    };
    LOG(LOG_CFG, LOG_OFF, rule);
    for (const auto &line : lines)
        if (line.form)
            LOG(LOG_CFG, LOG_OFF, "iwpriv vn0 set %-23s=%s\n", line.keyword, line.form);
        else
            LOG(LOG_CFG, LOG_OFF, "%s\n", line.keyword);
    LOG(LOG_CFG, LOG_OFF, rule);
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"InvTxBfTag", Set_InvTxBfTag_Proc},
    {"ETxBfCodebook", check_chip_and_value_range<"Set_ETxBfCodebook_Proc", 3>},
    {"ETxBfCoefficient", check_chip_and_value_range<"Set_ETxBfCoefficient_Proc", 3>},
    {"ETxBfGrouping", check_chip_and_value_range<"Set_ETxBfGrouping_Proc", 2>},
    {"ETxBfNoncompress", Set_ETxBfNoncompress_Proc},
    {"ETxBfIncapable", Set_ETxBfIncapable_Proc},
    {"ETxBfEnCond", Set_ETxBfEnCond_Proc},
    {"ITxBfEn", Set_ITxBfEn_Proc},
    {"ITxBfDivCal", Set_ITxBfDivCal_Proc},
    {"NoSndgCntThrd", set_txbf_field_of_stations<&TXBF_STATE::no_sounding_threshold>},
    {"NdpSndgStreams", set_txbf_field_of_stations<&TXBF_STATE::sounding_streams>},
    {"TxBfTxApply", Set_TxBfTxApply},
    {"TriggerSounding", Set_Trigger_Sounding_Proc},
    {"StopSounding", Set_Stop_Sounding_Proc},
    {"TxBfPfmuMemAlloc", Set_TxBfPfmuMemAlloc},
    {"TxBfPfmuMemRelease", run_bf_command_for_wcid<CmdPfmuMemRelease>},
    {"TxBfPfmuMemAllocMapRead", Set_TxBfPfmuMemAllocMapRead},
    {"StaRecBfUpdate", Set_StaRecBfUpdate},
    {"StaRecBfRead", Set_StaRecBfRead},
    {"TxBfTxPwrBackOff", Set_TxBfTxPwrBackOff},
    {"TxBfAwareCtrl", Set_TxBfAwareCtrl},
    {"StaRecCmmUpdate", Set_StaRecCmmUpdate},
    {"BssInfoUpdate", Set_BssInfoUpdate},
    {"DevInfoUpdate", Set_DevInfoUpdate},
    {"VhtNDPA", Set_VhtNDPA_Sounding_Proc},
    {"TxBfProfileTagHelp", Set_TxBfProfileTag_Help},
    {"TxBfProfileTagPfmuIdx", Set_TxBfProfileTag_PfmuIdx},
    {"TxBfProfileTagBfType", Set_TxBfProfileTag_BfType},
    {"TxBfProfileTagBw", Set_TxBfProfileTag_DBW},
    {"TxBfProfileTagSuMu", Set_TxBfProfileTag_SuMu},
    {"TxBfProfileTagInValid", Set_TxBfProfileTag_InValid},
    {"TxBfProfileTagMemAlloc", Set_TxBfProfileTag_Mem},
    {"TxBfProfileTagMatrix", Set_TxBfProfileTag_Matrix},
    {"TxBfProfileTagSnr", Set_TxBfProfileTag_SNR},
    {"TxBfProfileTagSmtAnt", Set_TxBfProfileTag_SmartAnt},
    {"TxBfProfileTagSeIdx", Set_TxBfProfileTag_SeIdx},
    {"TxBfProfileTagRmsdThrd", Set_TxBfProfileTag_RmsdThrd},
    {"TxBfProfileTagMcsThrd", Set_TxBfProfileTag_McsThrd},
    {"TxBfProfileTagTimeOut", Set_TxBfProfileTag_TimeOut},
    {"TxBfProfileTagDesiredBw", Set_TxBfProfileTag_DesiredBW},
    {"TxBfProfileTagDesiredNc", Set_TxBfProfileTag_DesiredNc},
    {"TxBfProfileTagDesiredNr", Set_TxBfProfileTag_DesiredNr},
    {"TxBfProfileTagRead", Set_TxBfProfileTagRead},
    {"TxBfProfileTagWrite", Set_TxBfProfileTagWrite},
    {"TxBfProfileDataRead", Set_TxBfProfileDataRead},
    {"TxBfProfileDataWrite", Set_TxBfProfileDataWrite},
    {"TxBfProfilePnRead", Set_TxBfProfilePnRead},
    {"TxBfProfilePnWrite", Set_TxBfProfilePnWrite},
};
const COMMAND_FILE bf_cmds{.set = kSet};
