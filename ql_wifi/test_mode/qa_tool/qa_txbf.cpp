// Commands 0x1540 to 0x155A of the factory tool: profiles of beamformed stations, their records in the firmware, and
// sounding. Most of them write the tool's values into the text of a private command, and run this command. If the text
// is hexadecimal, a value that is too large is refused. If the text is decimal, only the low bits of the value count.
#include "ql_wifi/test_mode/qa_tool/qa_txbf.h"

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/ate_radio.h"
#include "ql_wifi/test_mode/commands/ate_cmds.h"
#include "ql_wifi/test_mode/qa_tool/qa_settings.h"
#include "ql_wifi/txbf/bf_cmds.h"

#include <cstring>

// --- reports of the firmware ---------------------------------------------------------------------------------------
static void complete_bf_report_query(ATE_CTRL *ate, const u8 *payload, u8 length)
{
    ATE_BF_REPORT &report = ate->BfReport;
    os_move_mem(report.Data, payload + 8, length);
    report.Length = length;
    report.Arrived = TRUE;
    report.Awaited = 0;
    complete(ate->CmdDone);
}

// Handles a beamforming report of the firmware. payload[0] is the kind of the report, which determines its length. Only
// the requested report ends a wait, since other reports may arrive late or without a request.
void PQT_BF_INFO_CB(VSMP_ADAPTER *pAd, const u8 *payload, u32)
{
    constexpr u8 both_tags = 28, first_tag = 16, angles = 20;
    ATE_CTRL &ate = pAd->ATECtrl;
    ATE_BF_REPORT &report = ate.BfReport;
    const u8 kind = payload[0];
    if (kind == BF_REPORT_PHASES && ate.Band[0].Mode & ATE_MODE_BIT_IBF_PENDING) {
        report.CalStatus = payload[4];
        report.CalArrived = TRUE;
    } else if (kind == BF_REPORT_TAG && report.Awaited == kind) {
        // payload[4] is 1 if the card is the beamformer. Its profile then has a second tag, PFMU_PROFILE_TAG2.
        complete_bf_report_query(&ate, payload, payload[4] ? both_tags : first_tag);
    } else if (kind == BF_REPORT_DATA && report.Awaited == kind &&
               report.Subcarrier == (payload[2] | payload[3] << 8)) {
        complete_bf_report_query(&ate, payload, angles);
    }
    LOG(LOG_BF, LOG_INFO, "%s(%x)\n", __func__, 0);
}

int request_bf_report(VSMP_ADAPTER *pAd, u8 kind, u16 subcarrier, bool (*ask)(VSMP_ADAPTER *, char *), char *text)
{
    ATE_CTRL &ate = pAd->ATECtrl;
    ATE_BF_REPORT &report = ate.BfReport;
    completion_init(ate.CmdDone);
    report.Arrived = FALSE;
    report.Subcarrier = subcarrier;
    report.Awaited = kind;
    if (ask(pAd, text))
        // A late report on a spectrum capture also completes CmdDone. The wait for the beamforming report then
        // continues.
        while (!report.Arrived && wait_for_completion_timeout(ate.CmdDone, ate.WaitTime))
            ;
    report.Awaited = 0;
    return report.Arrived ? PQT_STATUS_OK : PQT_STATUS_FAIL;
}

// --- text of a private command -------------------------------------------------------------------------------------
void read_request_as_hex_text(std::span<char> text, QaCall &qa, const char *widths)
{
    u32 used = 0;
    for (const char *width = widths; *width && used < text.size(); width++) {
        const char *format = *width == '3' ? "%s%03x" : "%s%02x";
        used += os_format(text.subspan(used), format, width == widths ? "" : ":", qa.read_word());
    }
}

namespace {

constexpr u32 TEXT_SIZE = 512;

int command_result_to_qa_status(bool done) { return done ? PQT_STATUS_OK : PQT_STATUS_FAIL; }

// --- tags of a profile ---------------------------------------------------------------------------------------------
struct TAG_SETTER {
    const char *name;
    bool (*set)(VSMP_ADAPTER *, char *text);
    const char *widths; // digits of each value in the text: "22" for two bytes. Null: the text is one decimal number
};
constexpr u16 FIRST_TAG = 0x1540;
constexpr TAG_SETTER kTags[] = {
    {"PQT_TxBfProfileTagInValid", Set_TxBfProfileTag_InValid},
    {"PQT_TxBfProfileTagPfmuIdx", Set_TxBfProfileTag_PfmuIdx},
    {"PQT_TxBfProfileTagBfType", Set_TxBfProfileTag_BfType},
    {"PQT_TxBfProfileTagBw", Set_TxBfProfileTag_DBW},
    {"PQT_TxBfProfileTagSuMu", Set_TxBfProfileTag_SuMu},
    {"PQT_TxBfProfileTagMemAlloc", Set_TxBfProfileTag_Mem, "22222222"},
    {"PQT_TxBfProfileTagMatrix", Set_TxBfProfileTag_Matrix, "222222"},
    {"PQT_TxBfProfileTagSnr", Set_TxBfProfileTag_SNR, "2222"},
    {"PQT_TxBfProfileTagSmtAnt", Set_TxBfProfileTag_SmartAnt},
    {"PQT_TxBfProfileTagSeIdx", Set_TxBfProfileTag_SeIdx},
    {"PQT_TxBfProfileTagRmsdThrd", Set_TxBfProfileTag_RmsdThrd},
    {"PQT_TxBfProfileTagMcsThrd", Set_TxBfProfileTag_McsThrd, "222222"},
    {"PQT_TxBfProfileTagTimeOut", Set_TxBfProfileTag_TimeOut},
    {"PQT_TxBfProfileTagDesiredBw", Set_TxBfProfileTag_DesiredBW},
    {"PQT_TxBfProfileTagDesiredNc", Set_TxBfProfileTag_DesiredNc},
    {"PQT_TxBfProfileTagDesiredNr", Set_TxBfProfileTag_DesiredNr},
    {"PQT_TxBfProfileTagWrite", Set_TxBfProfileTagWrite},
};

int set_bf_profile_tag(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const TAG_SETTER &tag = kTags[qa.id - FIRST_TAG];
    char text[TEXT_SIZE];
    if (tag.widths) {
        const u32 num = u32(std::strlen(tag.widths));
        if (qa.length > sizeof(be32) * num)
            return PQT_STATUS_BAD_PARAM;
        read_request_as_hex_text(text, qa, tag.widths);
        LOG(LOG_BF, LOG_OFF, "%s, val:%x, str:%s\n", tag.name, num, text);
    } else {
        const u32 value = qa.read_word();
        os_format(text, "%u", value);
        LOG(LOG_BF, LOG_OFF, "%s, val:%u, str:%s\n", tag.name, value, text);
    }
    return command_result_to_qa_status(tag.set(pAd, text));
}

// --- reading and writing profiles ----------------------------------------------------------------------------------
void put_bf_report(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const ATE_BF_REPORT &report = pAd->ATECtrl.BfReport;
    for (u32 at = 0; at < report.Length; at += sizeof(le32)) {
        le32 word;
        os_move_mem(&word, report.Data + at, sizeof word);
        qa.put_word(word);
    }
}

int PQT_TxBfProfileTagRead(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 profile = qa.read_word(), is_bfer = qa.read_word();
    char text[TEXT_SIZE];
    os_format(text, "%02x:%02x", profile, is_bfer);
    LOG(LOG_BF, LOG_OFF, "%s, val:%x %x, str:%s\n", __func__, profile, is_bfer, text);
    const int status = request_bf_report(pAd, BF_REPORT_TAG, 0, Set_TxBfProfileTagRead, text);
    if (status == PQT_STATUS_OK)
        put_bf_report(pAd, qa);
    return status;
}

int PQT_BFProfileDataRead(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 most = 102; // subcarriers that fit into one reply
    const u32 profile = qa.read_word(), is_bfer = qa.read_word(), first = qa.read_word(), last = qa.read_word();
    if (last < first || last - first >= most)
        return PQT_STATUS_BAD_PARAM;
    const QuietLog quiet;
    // Number of requested subcarriers. If a report doesn't arrive, the reply contains only the subcarriers before it.
    qa.put_word(last - first + 1);
    for (u32 subcarrier = first; subcarrier <= last; subcarrier++) {
        char text[TEXT_SIZE];
        os_format(text, "%02x:%02x:%02x:%02x", profile, is_bfer, subcarrier >> 8, subcarrier & 0xFF);
        LOG(LOG_BF, LOG_INFO, "%s, idx:%02x fgBFer:%02x Sub_H:%02x Sub_L:%02x subidx:%d\n", __func__, profile, is_bfer,
            subcarrier >> 8, subcarrier & 0xFF, subcarrier);
        if (request_bf_report(pAd, BF_REPORT_DATA, u16(subcarrier), Set_TxBfProfileDataRead, text))
            break;
        put_bf_report(pAd, qa);
    }
    return PQT_STATUS_OK;
}

int PQT_BFProfileDataWrite(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr char widths[] = "23"           // profile, subcarrier
                              "323232323232" // six pairs of angles: Phi, Psi
                              "2222";        // SNR of the streams
    if (qa.length > sizeof(be32) * (sizeof widths - 1))
        return PQT_STATUS_BAD_PARAM;
    const QuietLog quiet;
    char text[TEXT_SIZE];
    read_request_as_hex_text(text, qa, widths);
    return command_result_to_qa_status(Set_TxBfProfileDataWrite(pAd, text));
}

// Only logs the request: pqt_iBFChanProfUpdateAll_ext() writes the data.
int PQT_TXBFProfileDataWriteAllExt(VSMP_ADAPTER *, QaCall &qa)
{
    const u32 bw = qa.read_word(), profile = qa.read_word();
    LOG(LOG_BF, LOG_TRACE, "%s, bw:%x, profile_idx:%x\n", __func__, bw, profile);
    return PQT_STATUS_OK;
}

// --- station records of the firmware -------------------------------------------------------------------------------
int PQT_StaRecCmmUpdate(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 size = 18;
    const u32 wcid = qa.read_word(), bss = qa.read_word(), aid = qa.read_word();
    u8 a[ADDR_LEN];
    qa.read_mac_address(a);
    LOG(LOG_BF, LOG_TRACE, "%s, wlan_idx:%x, bss_idx:%x, aid:%x, mac:%pM\n", __func__, wcid, bss, aid, a);
    if (qa.length > size || wcid >= ATE_PEER_NUM)
        return PQT_STATUS_BAD_PARAM;

    ATE_PEER &peer = pAd->ATECtrl.Peer[wcid];
    peer.Wcid = u8(wcid);
    peer.BssIdx = u8(bss);
    os_move_mem(peer.Addr, a, ADDR_LEN);
    ate_mark_station_for_cleanup(pAd, u8(wcid));
    char text[TEXT_SIZE];
    os_format(text, "%02x:%02x:%02x:%pM", wcid, bss, aid, a);
    return command_result_to_qa_status(Set_StaRecCmmUpdate(pAd, text));
}

int PQT_StaRecBfUpdate(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr char widths[] = "22222222222222222222222";
    if (qa.length > sizeof(be32) * (sizeof widths - 1))
        return PQT_STATUS_BAD_PARAM;
    char text[TEXT_SIZE];
    read_request_as_hex_text(text, qa, widths);
    const int status = command_result_to_qa_status(Set_StaRecBfUpdate(pAd, text));
    // log_args() prints the line even if the log category LOG_BF is switched off.
    log_args<log_line>(LOG_BF, LOG_OFF, "StaRecBfUpdate%s\n", std::strchr(text, ':'));
    return status;
}

int PQT_TxBfTxApply(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 ebf = qa.read_word(), ibf = qa.read_word(), wcid = qa.read_word(), mu_tx = qa.read_word();
    const s8 of_interface = QL_ATEGetBandIdxByIf(pAd);
    ATE_BAND_INFO &band = pAd->ATECtrl.Band[has_band(pAd, wcid) ? wcid : of_interface > 0 ? 1 : 0];
    band.ETxBf = u8(ebf);
    band.ITxBf = u8(ibf);
    LOG(LOG_BF, LOG_TRACE, "%s,wlan_id:%x, eBF enable:%x, iBF enable:%x, MuTx:%x\n", __func__, wcid, ebf, ibf, mu_tx);
    char text[TEXT_SIZE];
    os_format(text, "%02x:%02x:%02x:%02x:%02x", wcid, ebf, ibf, mu_tx, 0);
    return command_result_to_qa_status(Set_TxBfTxApply(pAd, text));
}

int PQT_ManualAssoc(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u8 modes[] = {WMODE_2G | WMODE_5G, WMODE_2G | WMODE_AN, WMODE_5G};
    const u8 role = qa.read_word_as_u8();
    const u32 wcid = qa.read_word();
    if (wcid >= MAX_LEN_OF_MAC_TABLE)
        return PQT_STATUS_BAD_PARAM;
    ATE_MANUAL_PEER &peer = pAd->ManualPeer; // the capabilities that "ManualAssoc" has set for the peer stay unchanged
    peer.IsAp = role;
    peer.Wcid = u8(wcid);
    peer.OwnMacIdx = qa.read_word_as_u8();
    const u32 mode = qa.read_word(), bw = qa.read_word();
    peer.PhyMode = modes[mode < std::size(modes) ? mode : 0];
    if (!ate_decode_bandwidth(bw, &peer.BW))
        LOG(LOG_BF, LOG_WARN, "%s: Cannot find BW with manual_conn.bw:%x\n", __func__, bw);
    peer.PfmuId = u16(qa.read_word());
    peer.MaxRateMode = qa.read_word_as_u8();
    peer.MaxRateMcs = qa.read_word();
    peer.SpeIdx = qa.read_word_as_u8();
    peer.Aid = u16(qa.read_word());
    peer.Nss = 1;
    qa.read_mac_address(peer.Addr);
    return command_result_to_qa_status(ate_apply_manual_peer(pAd, LOG_OFF));
}

// --- sounding ------------------------------------------------------------------------------------------------------
int PQT_BFSounding(VSMP_ADAPTER *pAd, QaCall &qa)
{
    // The request has seven values for Set_Trigger_Sounding_Proc(), of two hexadecimal digits each, and then the band.
    constexpr char widths[] = "2222222";
    if (qa.length > sizeof(be32) * sizeof widths)
        return PQT_STATUS_BAD_PARAM;
    char text[TEXT_SIZE];
    read_request_as_hex_text(text, qa, widths);
    const u32 band = qa.read_word();
    if (!has_band(pAd, band))
        return PQT_STATUS_BAD_PARAM;
    const Status status = QlATESetMacTxRx(pAd, ATE_MAC_TX, TRUE, u8(band));
    return status != STATUS_OK ? status : command_result_to_qa_status(Set_Trigger_Sounding_Proc(pAd, text));
}

int PQT_TXBFSoundingStop(VSMP_ADAPTER *pAd, QaCall &)
{
    return command_result_to_qa_status(Set_Stop_Sounding_Proc(pAd, nullptr));
}

constexpr QA_COMMAND kTxBf[] = {
    {.id = FIRST_TAG, .handle = set_bf_profile_tag, .last = FIRST_TAG + std::size(kTags) - 1},
    // Outside a test, the driver only prints the firmware's reports, and has nothing to send to the tool. The commands
    // that read a profile are therefore refused.
    {0x1551, PQT_TxBfProfileTagRead, QA_IN_TEST},
    {0x1552, PQT_StaRecCmmUpdate, QA_IN_TEST},
    {0x1553, PQT_StaRecBfUpdate, QA_IN_TEST},
    {0x1554, PQT_BFProfileDataRead, QA_IN_TEST},
    {0x1555, PQT_BFProfileDataWrite},
    {0x1556, PQT_BFSounding},
    {0x1557, PQT_TXBFSoundingStop},
    {0x1558, PQT_TXBFProfileDataWriteAllExt},
    {0x1559, PQT_TxBfTxApply},
    {0x155A, PQT_ManualAssoc, QA_IN_TEST},
};

} // namespace

constinit const QA_COMMANDS qa_txbf = kTxBf;
