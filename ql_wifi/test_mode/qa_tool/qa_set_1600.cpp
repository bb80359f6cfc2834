// Command 0x1600 of newer factory tools. Its subcommands set up a whole transmission or reception of a band at once.
// The first parameter is the number of the subcommand, and the reply begins with this number.
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/ate_radio.h"
#include "ql_wifi/test_mode/ate_rx.h"
#include "ql_wifi/test_mode/ate_tx.h"
#include "ql_wifi/test_mode/qa_tool/qa_ibf.h"
#include "ql_wifi/test_mode/qa_tool/qa_settings.h"

namespace {

// --- channel -------------------------------------------------------------------------------------------------------
int pqt_set_channel_ext(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 count = qa.read_word(), band_idx = qa.read_word(), channel = qa.read_word(), channel2 = qa.read_word();
    const u32 bw = qa.read_word(), pkt_bw = qa.read_word(), pri_sel = qa.read_word();
    qa.read_word(); // reason of the channel switch, which the firmware doesn't need
    const u32 channel_band = qa.read_word(), out_of_band = qa.read_word();
    if (!has_band(pAd, band_idx))
        return PQT_STATUS_BAD_PARAM;

    ATE_BAND_INFO &band = pAd->ATECtrl.Band[band_idx];
    ate_set_bandwidths(&band, __func__, bw, pkt_bw);
    band.Channel = u8(channel);
    band.Channel2 = u8(channel2);
    band.PriSel = u8(pri_sel);
    band.ChannelBand = u8(channel_band);
    band.OutbandFreq = out_of_band;
    const Status status = QL_ATESetChannel(pAd, u8(band_idx), pri_sel, u8(channel_band));
    LOG_PIECE(LOG_BF, LOG_OFF, "%s:len:%x, num_param:%x, band_idx:%x, ch0:%u, ch1:%u, sys_bw:%x, bw_conver:%x, ",
              __func__, qa.length, count, band_idx, channel, channel2, bw, band.BW);
    LOG_PIECE(LOG_BF, LOG_OFF, "perpkt_bw:%x, pri_sel:%x, pri_ch:%u\n", pkt_bw, pri_sel, band.ControlChannel);
    return status;
}

// --- content of a test frame ---------------------------------------------------------------------------------------
void write_frame_header(u8 *header, u16 control, u16 duration, u16 sequence)
{
    constexpr u32 duration_at = 2, sequence_at = 22;
    constexpr u8 fragment = 0x0F;
    const le16 first = control, second = duration, number = u16(sequence << 4 | (header[sequence_at] & fragment));
    os_move_mem(header, &first, sizeof first);
    os_move_mem(header + duration_at, &second, sizeof second);
    os_move_mem(header + sequence_at, &number, sizeof number);
}

int pqt_set_txcontent_ext(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 count = qa.read_word(), band_idx = qa.read_word();
    const u16 control = u16(qa.read_word()), duration = u16(qa.read_word()), sequence = u16(qa.read_word());
    if (!has_band(pAd, band_idx))
        return PQT_STATUS_BAD_PARAM;

    ATE_BAND_INFO &band = pAd->ATECtrl.Band[band_idx];
    write_frame_header(band.Header, control, duration, sequence);
    band.FixedPayload = qa.read_word();
    band.TxLength = qa.read_word();
    band.PayloadLen = std::min(qa.read_word(), ATE_PATTERN_MAX);
    LOG(LOG_BF, LOG_OFF, "ret:%u, len:%u, param_len:%u\n", PQT_STATUS_OK, qa.length, count);
    LOG(LOG_BF, LOG_OFF, "%s, FC:%04x, dur:%u, seq:%u, plen:%u, txlen:%u, GENPKT:%u\n", __func__, control, duration,
        sequence, band.PayloadLen, band.TxLength, band.FixedPayload);
    constexpr const char *lines[] = {"%s, addr1:%pM\n", "%s, addr2:%pM\n", "%s, addr3:%pM\n"};
    u8 *const addresses[] = {band.Addr1, band.Addr2, band.Addr3};
    for (u32 i = 0; i < std::size(addresses); i++) {
        u8 *a = addresses[i];
        qa.read_mac_address(a);
        LOG(LOG_BF, LOG_OFF, lines[i], __func__, a);
    }
    os_move_mem(band.Payload, qa.unread_parameters().data(), band.PayloadLen);
    return PQT_STATUS_OK;
}

// --- start and stop ------------------------------------------------------------------------------------------------
int pqt_start_tx_ext(VSMP_ADAPTER *pAd, QaCall &qa)
{
    qa.read_word(); // number of parameters, which is not needed
    const u32 band_idx = qa.read_word(), frames = qa.read_word();
    const u8 phy_mode = qa.read_word_as_u8(), mcs = qa.read_word_as_u8();
    const u32 power = qa.read_word();
    if (!has_band(pAd, band_idx))
        return PQT_STATUS_BAD_PARAM;
    ATE_BAND_INFO &band = pAd->ATECtrl.Band[band_idx];
    if (ate_mcs32_lacks_40mhz(band, mcs)) {
        LOG(LOG_BF, LOG_OFF, "%s:Bandwidth must to be 40 at MCS 32\n", __func__);
        return PQT_STATUS_REFUSED;
    }
    if (const Status refused = ate_check_start_allowed(pAd, s32(band_idx), ATE_START_FRAMES); refused != STATUS_OK)
        return refused;

    band.TxCount = frames ? frames : ATE_TX_ENDLESS;
    band.TxMode = phy_mode;
    band.Mcs = mcs;
    band.Stbc = qa.read_word_as_u8();
    band.Ldpc = qa.read_word_as_u8();
    band.ITxBf = qa.read_word_as_u8();
    band.ETxBf = qa.read_word_as_u8();
    pAd->ATECtrl.Wcid = qa.read_word_as_u8();
    band.IPG = qa.read_word();
    band.Sgi = qa.read_word_as_u8();
    band.TxAntennaSel = s32(qa.read_word());
    band.Nss = qa.read_word_as_u8();
    LOG(LOG_BF, LOG_OFF, "%s, band_idx:%u, pkt_cnt:%u, phy:%u, mcs:%u, stbc:%u, ldpc:%u\n", __func__, band_idx,
        band.TxCount, band.TxMode, band.Mcs, band.Stbc, band.Ldpc);
    LOG(LOG_BF, LOG_OFF, "%s, ibf:%u, ebf:%u, wlan_id:%u, aifs:%u, gi:%u, tx_path:%x, nss:%x\n", __func__, band.ITxBf,
        band.ETxBf, pAd->ATECtrl.Wcid, band.IPG, band.Sgi, band.TxAntennaSel, band.Nss);

    Status status = QL_ATESetTxPower0(
        pAd, {.Power = power, .Channel = band.Channel, .Band = u8(band_idx), .ChannelBand = band.ChannelBand});
    if (status == STATUS_OK)
        status = QL_ATESetSlotTime(pAd, band.IPG, band.IPG, u8(band_idx));
    return status != STATUS_OK ? status : QL_ATEStartTx(pAd, u8(band_idx));
}

int pqt_start_rx_ext(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 count = qa.read_word(), band = qa.read_word();
    u8 a[ADDR_LEN];
    qa.read_mac_address(a);
    const u32 path = qa.read_word();
    LOG(LOG_BF, LOG_OFF, "%s, param num:%u, band_sel:%u, rx_path:%x, mac:%pM\n", __func__, count, band, path, a);
    if (!has_band(pAd, band))
        return PQT_STATUS_BAD_PARAM;
    Status status = QL_ATESetRxAntenna(pAd, path, u8(band));
    if (status == STATUS_OK)
        status = QL_ATESetAutoResp(pAd, u8(band), a, TRUE);
    return status != STATUS_OK ? status : QL_ATEStartRx(pAd, u8(band));
}

int stop_tx_or_rx(VSMP_ADAPTER *pAd, QaCall &qa, const char *name, Status (*stop_band)(VSMP_ADAPTER *, u8))
{
    qa.read_word();
    const u32 band = qa.read_word();
    LOG(LOG_BF, LOG_TRACE, "%s, band_idx:%u\n", name, band);
    return has_band(pAd, band) ? stop_band(pAd, u8(band)) : PQT_STATUS_BAD_PARAM;
}
int pqt_stop_tx_ext(VSMP_ADAPTER *pAd, QaCall &qa) { return stop_tx_or_rx(pAd, qa, __func__, QL_ATEStopTx); }
int pqt_stop_rx_ext(VSMP_ADAPTER *pAd, QaCall &qa) { return stop_tx_or_rx(pAd, qa, __func__, QL_ATEStopRx); }

// --- subcommands ---------------------------------------------------------------------------------------------------
constexpr u32 LAST = 12;
constexpr QA_COMMAND kCommands[] = {
    {1, pqt_set_channel_ext, QA_IN_TEST | QA_KEEPS_VALUES},
    {2, pqt_set_txcontent_ext, QA_KEEPS_VALUES},
    {3, pqt_start_tx_ext, QA_IN_TEST | QA_KEEPS_VALUES},
    {4, pqt_start_rx_ext, QA_IN_TEST | QA_KEEPS_VALUES},
    {5, pqt_stop_tx_ext, QA_KEEPS_VALUES},
    {6, pqt_stop_rx_ext, QA_KEEPS_VALUES},
    {8, pqt_iBFAction_ext},
    {9, pqt_iBFResult_ext},
    {10, pqt_iBFChanProfSet_ext},
    {11, pqt_iBFProfileRead_ext, QA_IN_TEST},
    {LAST, pqt_iBFChanProfUpdateAll_ext},
};

int pqt_ext_cmds(VSMP_ADAPTER *pAd, QaCall &qa)
{
    // A reply begins with the number of its subcommand, in little-endian byte order. The only exception is subcommand
    // 9: pqt_iBFResult_ext() writes the number itself, in network byte order.
    constexpr u32 in_network_order = 9;
    const u32 index = qa.read_word();
    LOG(LOG_BF, LOG_TRACE, "%s: 0x%x\n", __func__, index);
    const QA_COMMAND *command = find_qa_command(kCommands, index);
    if (!command) {
        LOG(LOG_BF, LOG_WARN,
            index > LAST ? "%s: cmd idx 0x%x is over bounded\n" : "%s: cmd idx 0x%x is not supported\n", __func__,
            index);
        return PQT_NO_REPLY;
    }
    if (index != in_network_order)
        qa.put_word(__builtin_bswap32(index));
    return run_qa_command(pAd, *command, qa);
}

constexpr QA_COMMAND kExtended[] = {{0x1600, pqt_ext_cmds, QA_KEEPS_VALUES}};

} // namespace

constinit const QA_COMMANDS qa_set_1600 = kExtended;
