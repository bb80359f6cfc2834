// Commands 0x1560 to 0x156C and 0x1580 of the factory tool: MU-MIMO, and captures of the spectrum.
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/test_mode/ate_cal.h"
#include "ql_wifi/test_mode/qa_tool/qa_frame.h"
#include "ql_wifi/txbf/pqt_mu.h"

namespace {

// --- MU-MIMO settings ----------------------------------------------------------------------------------------------
int PQT_MUSetSNROffset(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u8 offset = qa.read_word_as_u8();
    LOG(LOG_BF, LOG_TRACE, "%s, offset:%x\n", __func__, offset);
    return pqt_wifi_test_snr_offset_set(pAd, offset);
}

int PQT_MUSetZeroNss(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u8 value = qa.read_word_as_u8();
    LOG(LOG_BF, LOG_TRACE, "%s, zero_nss:%x\n", __func__, value);
    return pqt_wifi_test_mu_set_zero_nss(pAd, value);
}

int PQT_MUSetSpeedUpLQ(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u8 value = qa.read_word_as_u8();
    LOG(LOG_BF, LOG_TRACE, "%s, spdup_lq:%x\n", __func__, value);
    return pqt_wifi_test_mu_speed_up_lq(pAd, value);
}

int PQT_MUSetEnable(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u8 on = qa.read_word_as_u8();
    LOG(LOG_BF, LOG_TRACE, "%s,MU is_enable:%x\n", __func__, on);
    return pqt_wifi_test_mu_set_enable(pAd, on);
}

int PQT_MUSetMUTable(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 type_size = 4;
    if (qa.length < type_size || qa.length > PQT_DATA_MAX)
        return PQT_STATUS_BAD_PARAM;
    const u32 type = u16(qa.read_word()), length = qa.length - type_size;
    const MU_METRIC_TABLE table{.type = type, .length = length, .data = qa.unread_parameters().data()};
    LOG(LOG_BF, LOG_TRACE, "%s, len:%u, su_mu:%u\n", __func__, length, type);
    return pqt_wifi_test_mu_table_set(pAd, &table);
}

void show_address(u32 user, const u8 *a) { LOG(LOG_BF, LOG_TRACE, "%d: %pM\n", user, a); }

// Reads a word of the tool's request into each element.
void read_request_words(QaCall &qa, std::span<le32> fields)
{
    for (le32 &field : fields)
        field = qa.read_word();
}

int PQT_MUSetGroup(VSMP_ADAPTER *pAd, QaCall &qa)
{
    MU_STRUCT_MU_GROUP group;
    LOG(LOG_BF, LOG_TRACE, "%s, len:%x\n", __func__, qa.length);
    group.groupIndex = qa.read_word();
    group.numOfUser = qa.read_word();
    read_request_words(qa, group.fgUserLdpc);
    group.shortGI = qa.read_word();
    group.bw = qa.read_word();
    read_request_words(qa, group.userNss);
    group.groupId = qa.read_word();
    read_request_words(qa, group.userUP);
    read_request_words(qa, group.userMuPfId);
    read_request_words(qa, group.userInitMCS);
    for (u8 *address : group.aucUserMacAddr) {
        qa.read_mac_address(address);
        show_address(u32(address - group.aucUserMacAddr[0]) / ADDR_LEN, address);
    }
    return pqt_wifi_test_mu_group_set(pAd, &group);
}

void show_words(u32 level, const void *report, u32 size)
{
    const auto *words = static_cast<const le32 *>(report);
    for (u32 i = 0; i < size / sizeof(le32); i++)
        LOG(LOG_BF, level, "DWORD%d:%08x\n", i, u32(words[i]));
}

int PQT_MUSetStaGidUp(VSMP_ADAPTER *pAd, QaCall &qa)
{
    MU_STRUCT_MU_STA_PARAM param;
    read_request_words(qa, param.gid);
    read_request_words(qa, param.up);
    show_words(LOG_OFF, &param, sizeof param);
    return pqt_wifi_test_mu_set_sta_gid_and_up(pAd, &param);
}

int PQT_MUTriggerTx(VSMP_ADAPTER *pAd, QaCall &qa)
{
    LOG(LOG_BF, LOG_TRACE, "%s, len:%x\n", __func__, qa.length);
    qa.read_word(); // the first value is not used
    MU_STRUCT_TRIGGER_MU_TX trigger{.is_random_pattern = qa.read_word_as_u8()};
    read_request_words(qa, trigger.payload_length);
    trigger.rounds = qa.read_word();
    trigger.last_station = qa.read_word();
    // The frames go to the stations with WCID 1 to last_station + 1, at most 4. Addresses in the request are ignored.
    return pqt_wifi_test_mu_trigger_mu_tx(pAd, &trigger);
}

// --- link quality and initial rates --------------------------------------------------------------------------------
MU_STRUCT_MU_LQ read_mu_users(QaCall &qa)
{
    MU_STRUCT_MU_LQ users;
    auto *bytes = reinterpret_cast<u8 *>(&users);
    for (u32 i = 0; i < offsetof(MU_STRUCT_MU_LQ, group_index); i++)
        bytes[i] = qa.read_word_as_u8();
    users.group_index = qa.read_word();
    return users;
}

int PQT_MUCalInitMCS(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const MU_STRUCT_MU_LQ users = read_mu_users(qa);
    LOG(LOG_BF, LOG_TRACE, "%s, spe_idx:%d\n", __func__, users.spe_index);
    return pqt_wifi_test_mu_cal_init_mcs(pAd, &users);
}

int PQT_MUCalLQ(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const bool many = qa.read_word() != 0;
    const MU_STRUCT_MU_LQ users = read_mu_users(qa);
    LOG(LOG_BF, LOG_TRACE, "%s, gid:%u, txer:%u spe_idx:%d\n", __func__, 0, 0, users.spe_index);
    if (many)
        return pqt_wifi_test_mu_cal_lq(pAd, &users);
    const MU_STRUCT_SU_LQ user{.num_of_user = users.num_of_user,
                               .bandwidth = users.bandwidth,
                               .nss_of_user0 = users.nss_of_user[0],
                               .pf_mu_id_of_user0 = users.pf_mu_id_of_user[0],
                               .num_of_txer = users.num_of_txer,
                               .spe_index = users.spe_index,
                               .group_index = users.group_index};
    return pqt_wifi_test_su_cal_lq(pAd, &user);
}

// The replies of PQT_MUGetInitMCS(), PQT_MUGetLQ() and PQT_MUGetQD() contain the firmware's reports unchanged, so their
// words are little-endian.
int PQT_MUGetInitMCS(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u16 group = qa.read_halfword();
    LOG(LOG_BF, LOG_TRACE, "%s, gid:%u\n", __func__, group);
    MU_STRUCT_INIT_MCS result{};
    const Status status = pqt_wifi_test_mu_get_init_mcs(pAd, group, &result);
    qa.put_bytes(&result, sizeof result);
    return status;
}

template <class Report>
Status put_lq_report(VSMP_ADAPTER *pAd, QaCall &qa, Status (*ask)(VSMP_ADAPTER *, Report *))
{
    Report report{};
    const Status status = ask(pAd, &report);
    show_words(LOG_OFF, &report, sizeof report);
    qa.put_bytes(&report, sizeof report);
    return status;
}

int PQT_MUGetLQ(VSMP_ADAPTER *pAd, QaCall &qa)
{
    return qa.read_word() ? put_lq_report(pAd, qa, pqt_wifi_test_mu_get_lq)
                          : put_lq_report(pAd, qa, pqt_wifi_test_su_get_lq);
}

int PQT_MUGetQD(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u8 subcarrier = qa.read_word_as_u8();
    MU_STRUCT_MU_QD report{};
    const Status status = [&] {
        const QuietLog quiet;
        return pqt_wifi_test_mu_get_qd(pAd, subcarrier, &report);
    }();
    show_words(LOG_INFO, &report, sizeof report);
    qa.put_bytes(&report, sizeof report);
    return status;
}

constexpr QA_COMMAND kMuMimo[] = {
    {0x1560, PQT_MUGetInitMCS},   {0x1561, PQT_MUCalInitMCS}, {0x1562, PQT_MUCalLQ},        {0x1563, PQT_MUGetLQ},
    {0x1564, PQT_MUSetSNROffset}, {0x1565, PQT_MUSetZeroNss}, {0x1566, PQT_MUSetSpeedUpLQ}, {0x1567, PQT_MUSetMUTable},
    {0x1568, PQT_MUSetGroup},     {0x1569, PQT_MUGetQD},      {0x156A, PQT_MUSetEnable},    {0x156B, PQT_MUSetStaGidUp},
    {0x156C, PQT_MUTriggerTx},
};

// --- 0x1580: captures of the spectrum ------------------------------------------------------------------------------
Status put_capture_status(VSMP_ADAPTER *pAd, QaCall &qa)
{
    ICAP_STATUS result{};
    const Status status = QL_ATEGetCapWiFiSpectrum(pAd, &result);
    LOG(LOG_BF, LOG_TRACE, "%s, StartAddr1:%02x StartAddr2:%02x StartAddr3:%02x EndAddr:%02x StopAddr:%02x Wrap:%02x\n",
        "PQT_CapWiFiSpectrum", u32(result.StartAddr1), u32(result.StartAddr2), u32(result.StartAddr3),
        u32(result.EndAddr), u32(result.StopAddr), u32(result.Wrap));
    for (const le32 word :
         {result.StartAddr1, result.StartAddr2, result.StartAddr3, result.EndAddr, result.StopAddr, result.Wrap})
        qa.put_word(word);
    return status;
}

// Reads the parameters of a capture. *source is set to the address whose frames trigger the capture. Zeros: frames of
// any sender trigger the capture.
ICAP_PARAM read_capture_request(QaCall &qa, u8 *source)
{
    constexpr u32 has_address = 1u << 16;
    ICAP_PARAM icap{.Trigger = qa.read_word_as_u8(),
                    .RingCapEn = qa.read_word_as_u8(),
                    .TriggerEvent = qa.read_word(),
                    .CaptureNode = qa.read_word(),
                    .CaptureLen = qa.read_word(),
                    .CapStopCycle = qa.read_word(),
                    .BW = qa.read_word_as_u8(),
                    .MACTriggerEvent = qa.read_word()};
    qa.read_mac_address(source);
    icap.SourceAddrLSB = source[0] | source[1] << 8 | source[2] << 16 | u32(source[3]) << 24;
    icap.SourceAddrMSB = source[4] | source[5] << 8;
    if (icap.SourceAddrLSB || icap.SourceAddrMSB)
        icap.SourceAddrMSB |= has_address;
    icap.Band = qa.read_word();
    return icap;
}

void log_capture_request(u32 control, const ICAP_PARAM &icap, const u8 *source)
{
    const struct {
        const char *text;
        u32 value;
    } shown[] = {{"Control:%d ", control},
                 {"Trigger:%d ", icap.Trigger},
                 {"RingCapEn:%d ", icap.RingCapEn},
                 {"Event:%d ", icap.TriggerEvent},
                 {"Node:%d ", icap.CaptureNode},
                 {"Len:%d ", icap.CaptureLen},
                 {"StopCycle:%d ", icap.CapStopCycle},
                 {"BW:%d ", icap.BW},
                 {"MACTriggerEvent:%d ", icap.MACTriggerEvent}};
    for (const auto &piece : shown)
        LOG_PIECE(LOG_BF, LOG_TRACE, piece.text, piece.value);
    LOG_PIECE(LOG_BF, LOG_TRACE, "SourceAddress:%pM\n ", source);
    LOG(LOG_BF, LOG_TRACE, "Band:%d ", icap.Band);
}

int PQT_CapWiFiSpectrum(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 start = 1, result = 2;
    const u32 control = qa.read_word();
    u8 source[ADDR_LEN];
    const ICAP_PARAM icap = read_capture_request(qa, source);
    log_capture_request(control, icap, source);
    switch (control) {
    case start:
        return QL_ATESetCapWiFiSpectrum(pAd, icap);
    case result:
        return put_capture_status(pAd, qa);
    default:
        return PQT_NO_REPLY;
    }
}

constexpr QA_COMMAND kIcap[] = {{0x1580, PQT_CapWiFiSpectrum}};

} // namespace

constinit const QA_COMMANDS qa_mu_mimo = kMuMimo, qa_icap = kIcap;
