// Commands 0x1500 to 0x1537 of the factory tool: carriers, the firmware's RF test, sequences of frames, EEPROM stores,
// band modes, and the loopback test.
#include "ql_wifi/embedded/common/eeprom/eeprom_cmds.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/hdev_band_ctrl.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/ate_log.h"
#include "ql_wifi/test_mode/ate_radio.h"
#include "ql_wifi/test_mode/ate_tx.h"
#include "ql_wifi/test_mode/commands/ate_cmds.h"
#include "ql_wifi/test_mode/loopback.h"
#include "ql_wifi/test_mode/qa_tool/qa_rx_report.h"
#include "ql_wifi/test_mode/qa_tool/qa_settings.h"

namespace {

int PQT_GetFWInfo(VSMP_ADAPTER *pAd, QaCall &qa)
{
    u8 info[36] = {};
    const Status status = QL_ATEGetFWInfo(pAd, info);
    qa.put_bytes(info, sizeof info);
    return status;
}

constexpr auto PQT_SetSTBC = set_band0_field<&ATE_BAND_INFO::Stbc>,
               PQT_SetShortGI = set_band0_field<&ATE_BAND_INFO::Sgi>;
constexpr auto PQT_SetDPD = set_feature_enabled_on_paths<QL_ATESetDPD>;

// --- carriers and tones --------------------------------------------------------------------------------------------
int PQT_StartContinousTx(VSMP_ADAPTER *pAd, QaCall &qa)
{
    if (const Status refused = ate_check_start_allowed(pAd, 0, ATE_START_CARRIER); refused != STATUS_OK)
        return refused;
    ATE_BAND_INFO &band = pAd->ATECtrl.Band[0];
    band.TxMode = qa.read_word_as_u8();
    band.BW = qa.read_word_as_u8();
    band.ControlChannel = qa.read_word_as_u8();
    band.Mcs = qa.read_word_as_u8(); // the request also contains an antenna, which is ignored: another command sets it
    return QL_ATEStartContinousTx(pAd, 1, 0);
}

int PQT_StartContiTxTone(VSMP_ADAPTER *pAd, QaCall &qa)
{
    QL_ATEStartTxTone(pAd, qa.read_word());
    return PQT_STATUS_OK;
}

int PQT_StopContiTxTone(VSMP_ADAPTER *pAd, QaCall &)
{
    QL_ATEStopTxTone(pAd);
    return PQT_STATUS_OK;
}

int PQT_SetTxTonePower(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const s32 power1 = s32(qa.read_word()), power2 = s32(qa.read_word());
    LOG(LOG_BF, LOG_TRACE, "%s, pwr1:%d, pwr2:%d \n", __func__, power1, power2);
    QL_ATESetTxTonePower(pAd, power1, power2);
    return PQT_STATUS_OK;
}

int PQT_FFT(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 value = qa.read_word();
    LOG(LOG_BF, LOG_TRACE, "%s: %d\n", __func__, value);
    QL_ATEFFT(pAd, value);
    return PQT_NO_REPLY;
}

// --- the firmware's RF test ----------------------------------------------------------------------------------------
int PQT_CalibrationTestMode(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 capture = 3,
                  modes[] = {0, ATE_MODE_BIT_RFTEST, ATE_MODE_BIT_RFTEST, ATE_MODE_BIT_RFTEST | ATE_MODE_BIT_RFTEST3};
    const u32 mode = qa.read_word(), length = qa.read_word();
    LOG(LOG_BF, LOG_TRACE, "%s mode = %X ICapLen= %X\n", __func__, mode, length);
    const bool known = mode <= capture;
    if (!known)
        LOG(LOG_BF, LOG_WARN, "%s Mode = %d error!!!\n", __func__, mode);

    u32 &band_mode = pAd->ATECtrl.Band[0].Mode;
    const u32 kept = band_mode & ~(mode ? ATE_MODE_BIT_RFTEST3 : ATE_MODE_RFTEST);
    if (known && mode)
        // The mode is stored first: even if the firmware's answer is lost, QL_ATEStop() then ends the RF test.
        band_mode = kept | modes[mode];
    const Status status = QlCmdRfTestSwitchMode(pAd, known ? mode : 0, u8(length), 8);
    if (known && !mode && status == STATUS_OK)
        band_mode = kept;
    msleep(100);
    RcUpdateBandCtrl(pAd->pHdevCfg);
    return status;
}

int PQT_DoCalibrationTestItem(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 run = 1;
    const u32 item = qa.read_word(), band = qa.read_word();
    LOG(LOG_BF, LOG_TRACE, "%s, item:%x, band_idx:%x\n", __func__, item, band);
    return has_band(pAd, band) ? QlCmdDoCalibration(pAd, run, item, u8(band)) : PQT_STATUS_BAD_PARAM;
}

// Starts or stops a radar detector. Only allowed during a test: without its detector, the access point would not detect
// radar.
template <u32 START>
int start_or_stop_radar_detector(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 detector = qa.read_word(), selection = qa.read_word();
    LOG(LOG_BF, LOG_TRACE, "%s, %x\n", START ? "PQT_RDDStartExt" : "PQT_RDDStopExt", detector);
    return QL_OnOffRDD(pAd, detector, selection, START);
}

int PQT_GetRxSNR(VSMP_ADAPTER *pAd, QaCall &qa)
{
    qa.put_word(u32(pAd->ATECtrl.RxStat.SNR0));
    qa.put_word(u32(pAd->ATECtrl.RxStat.SNR1));
    return PQT_STATUS_OK;
}

int PQT_SetAIFS(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 slot = qa.read_word(), sifs = qa.read_word();
    LOG(LOG_BF, LOG_TRACE, "%s, SlotTime:%d, SifsTime:%d \n", __func__, slot, sifs);
    return QL_ATESetSlotTime(pAd, slot, sifs, 0);
}

// --- sequences of frames -------------------------------------------------------------------------------------------
struct SEQUENCE_SETTER {
    u16 id;
    u32 type; // ATE_MPS_PARAM_*
    const char *name;
};
constexpr SEQUENCE_SETTER kSetters[] = {
    {0x1515, ATE_MPS_PARAM_ITEM, "PQT_MPSSetSeqData"},
    {0x1516, ATE_MPS_PARAM_PAYLOAD_LEN, "PQT_MPSSetPayloadLength"},
    {0x1517, ATE_MPS_PARAM_PKT_CNT, "PQT_MPSSetPacketCount"},
    {0x1518, ATE_MPS_PARAM_PWR, "PQT_MPSSetPowerGain"},
    {0x1536, ATE_MPS_PARAM_NSS, "PQT_MPSSetNss"},
    {0x1537, ATE_MPS_PARAM_PKT_BW, "PQT_MPSSetPerpacketBW"},
};

u32 decode_mps_bandwidth(u32 code)
{
    u8 bw;
    return ate_decode_bandwidth(code, &bw) ? ate_channel_to_frame_bw(bw) : u8(BW_20);
}

int set_mps_items(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const auto setter = std::find_if(std::begin(kSetters), std::end(kSetters), [&](auto &s) { return s.id == qa.id; });
    LOG(LOG_BF, LOG_TRACE, "%s::len:%u\n", setter->name, qa.length);
    if (qa.length > PQT_DATA_MAX)
        return PQT_STATUS_BAD_PARAM;
    const u32 words = qa.length / 4, band = qa.read_word(); // the band, followed by the values
    if (words < 2)
        return PQT_STATUS_OK;
    if (!has_band(pAd, band))
        return PQT_STATUS_BAD_PARAM;

    const u32 count = words - 1;
    u32 *values;
    if (os_alloc_mem_suspend(pAd, &values, count * sizeof *values) != STATUS_OK)
        return PQT_STATUS_FAIL;
    for (u32 i = 0; i < count; i++)
        values[i] = setter->type == ATE_MPS_PARAM_PKT_BW ? decode_mps_bandwidth(qa.read_word()) : qa.read_word();
    const Status status = QL_MPSSetParm(pAd, setter->type, u8(band), {values, count});
    os_free_mem(values);
    LOG(LOG_BF, LOG_TRACE, "%s, len:%u, MPS_CNT:%u\n", setter->name, count, pAd->ATECtrl.Band[0].Mps.mps_cnt);
    return status;
}

int PQT_MPSStart(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 band = qa.read_word();
    LOG(LOG_BF, LOG_TRACE, "%s::\n", __func__);
    return has_band(pAd, band) ? QL_MPSTxStart(pAd, u8(band)) : PQT_STATUS_BAD_PARAM;
}

int PQT_MPSStop(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 band = qa.read_word();
    return has_band(pAd, band) ? QL_MPSTxStop(pAd, u8(band)) : PQT_STATUS_BAD_PARAM;
}

// --- EEPROM stores and band modes ----------------------------------------------------------------------------------
int PQT_WriteBufferDone(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 mode = qa.read_word(); // E2P_*_MODE, as in the private command "bufferWriteBack"
    if (mode < E2P_EFUSE_MODE || mode > E2P_BIN_MODE) {
        LOG(LOG_BF, LOG_TRACE, "%s: Unknow write back mode(%d)\n", __func__, mode);
        return PQT_STATUS_BAD_PARAM;
    }
    char text[] = {char('0' + mode), 0};
    return Set_EepromBufferWriteBack_Proc(pAd, text) ? PQT_STATUS_OK : PQT_STATUS_FAIL;
}

template <u8 EepromState::*MODE>
int put_eeprom_mode(VSMP_ADAPTER *pAd, QaCall &qa)
{
    qa.put_word(pAd->*MODE);
    return PQT_STATUS_OK;
}

// PQT_CheckEfuseModeType() reports the EEPROM store in use, and PQT_CheckEfuseNativeModeType() the configured store.
constexpr auto PQT_CheckEfuseModeType = put_eeprom_mode<&EepromState::e2p_cur_mode>,
               PQT_CheckEfuseNativeModeType = put_eeprom_mode<&EepromState::E2pAccessMode>;

int PQT_GetChipID(VSMP_ADAPTER *pAd, QaCall &qa)
{
    qa.put_word(reg_read(pAd, REG_CHIP_ID));
    return PQT_STATUS_OK;
}

int PQT_TMRSetting(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 versions[] = {100, 150, 200};
    const u32 setting = qa.read_word(), version = qa.read_word();
    LOG(LOG_BF, LOG_TRACE, "%s, TMR setting: %u, TMR version: %u\n", __func__, setting, version);
    const auto known = std::find(std::begin(versions), std::end(versions), version);
    if (known == std::end(versions)) {
        LOG(LOG_BF, LOG_ERROR, "%s: wrong version %d!!\n", __func__, version);
        return PQT_NO_REPLY;
    }
    const u32 index = u32(known - versions);
    return ate_run_commands(pAd, "TmrVer=%u,TmrEnable=%u", index, setting) ? PQT_STATUS_OK : PQT_STATUS_FAIL;
}

int PQT_SetBandMode(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 single = 1, on_2g = 1, on_5g = 2;
    const u32 mode = qa.read_word(), type = qa.read_word();
    LOG(LOG_BF, LOG_TRACE, "%s, band_mode:%x, band_type:%x\n", __func__, mode, type);
    if (mode != single)
        return PQT_STATUS_OK;
    if (type != on_2g && type != on_5g)
        return PQT_STATUS_REFUSED;
    return ate_run_commands(pAd, "WirelessMode=%d", type == on_5g ? 14 : 9) ? PQT_STATUS_OK : PQT_STATUS_FAIL;
}

int PQT_GetBandMode(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 none = 0, on_2g = 1, on_5g = 2, on_either = 3;
    const u32 band = qa.read_word();
    const s32 wdev_idx = has_band(pAd, band) ? QL_ATEGetWDevIdxByBand(pAd, s8(band)) : -1;
    const WDEV *wdev = wdev_at(pAd, u32(wdev_idx));
    const u32 mode = !wdev ? none : !pAd->CommonCfg.dbdc_mode ? on_either : wdev->PhyMode & WMODE_5G ? on_5g : on_2g;
    LOG(LOG_BF, LOG_TRACE, "%s, %x,band_mode:%x, band_idx:%x\n", __func__, wdev ? wdev->PhyMode : 0, mode, band);
    qa.put_word(mode);
    return PQT_STATUS_OK;
}

// --- BSSs and MAC addresses in the firmware, and logs --------------------------------------------------------------
int PQT_BssInfoUpdate(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u8 own_mac = qa.read_word_as_u8(), bss = qa.read_word_as_u8();
    u8 a[ADDR_LEN];
    qa.read_mac_address(a);
    LOG(LOG_BF, LOG_TRACE, "%s, BssIdx:%d Bssid:%pM\n", __func__, bss, a);
    return QL_ATEBssInfoUpdate(pAd, own_mac, bss, a);
}

int PQT_DevInfoUpdate(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 band = qa.read_word();
    const u8 own_mac = qa.read_word_as_u8();
    u8 a[ADDR_LEN];
    qa.read_mac_address(a);
    LOG(LOG_BF, LOG_TRACE, "%s, Band:%d OwnMacIdx:%d Bssid:%pM\n", __func__, band, own_mac, a);
    return has_band(pAd, band) ? QL_ATEDevInfoUpdate(pAd, u8(band), own_mac, a) : PQT_STATUS_BAD_PARAM;
}

int PQT_LogOnOff(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 band = qa.read_word(), type = qa.read_word(), control = qa.read_word(),
              size = qa.read_word(); // "band" has no effect, because both bands share the logs
    const bool done = QL_ATELogOnOff(pAd, type, control, size);
    LOG(LOG_BF, LOG_TRACE, "%s, band_idx:%x, log_type:%x, log_ctrl:%x, en_log:%x, log_size:%u\n", __func__, band, type,
        control, pAd->ATECtrl.en_log, size);
    return done ? PQT_STATUS_OK : PQT_STATUS_REFUSED;
}

// --- loopback test of the host interface ---------------------------------------------------------------------------
int PQT_HIFTestSetStartLoopback(VSMP_ADAPTER *pAd, QaCall &qa)
{
    LOOPBACK_SETTING setting;
    if (qa.length > sizeof setting)
        return PQT_STATUS_BAD_PARAM;
    setting = {qa.read_word(), qa.read_word(), qa.read_word(), qa.read_word()};
    for (u32 &other : setting.reserved)
        other = qa.read_word();

    ATE_CTRL &ate = pAd->ATECtrl;
    Status status = STATUS_OK;
    if (ate.Loopback.IsRunning) {
        LOG(LOG_BF, LOG_WARN, "%s, LB is running\n", __func__);
    } else {
        status = LoopBack_Start(pAd, setting);
        if (status == STATUS_OK)
            ate.TxDoneMode = ATE_TX_DONE_LOOPBACK;
    }
    const u32 *other = setting.reserved;
    LOG(LOG_BF, LOG_OFF,
        "%s: start_len:%u, stop_len:%u, repeat:%u, is_default:%u, bulkout_num:%u, bulkin_num:%u, txagg_num:%u, "
        "rxagg_limit:%u, rxagg_lm:%u, rxagg_to:%u, enable_rxagg:%u\n",
        __func__, setting.StartLen, setting.StopLen, setting.RepeatTimes, setting.IsDefaultPattern, other[0], other[1],
        other[2], other[3], other[4], other[5], other[6]);
    return status;
}

int PQT_HIFTestSetStopLoopback(VSMP_ADAPTER *pAd, QaCall &)
{
    ATE_CTRL &ate = pAd->ATECtrl;
    const Status status = ate.Loopback.IsRunning ? LoopBack_Stop(pAd) : STATUS_OK;
    ate.Loopback.DebugMode = 0;
    ate.TxDoneMode = ATE_TX_DONE_NORMAL; // with ATE_TX_DONE_LOOPBACK, QL_ATETxControl() would send no test frames
    return status;
}

int PQT_HIFTestGetStatus(VSMP_ADAPTER *pAd, QaCall &qa)
{
    LOOPBACK_RESULT result;
    LoopBack_Status(pAd, &result);
    for (const u32 word : {result.Status, result.FailReason, result.TxPktCount, result.RxPktCount, result.TxByteCount,
                           result.RxByteCount, result.reserved})
        qa.put_word(word);
    return PQT_STATUS_OK;
}

template <bool SENT>
int set_loopback_data(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 count = qa.read_word();
    const std::span<const u8> bytes = qa.unread_parameters();
    if (count > bytes.size())
        return PQT_STATUS_BAD_PARAM;
    const Status status = (SENT ? LoopBack_ExpectTx : LoopBack_ExpectRx)(pAd, count, bytes.data());
    if (pAd->ATECtrl.Loopback.DebugMode)
        for (const u8 byte : bytes.first(count))
            LOG_PIECE(LOG_BF, LOG_TRACE, "%02x", byte);
    LOG(LOG_BF, LOG_TRACE, SENT ? "%s::len:%u, tx_len:%u\n" : "%s::len:%u, rx_len:%u\n",
        SENT ? "PQT_HIFTestSetTxData" : "PQT_HIFTestSetRxData", qa.length, count);
    return status;
}

// Appends data of the last loopback test to the reply: its length, then the sent or the received data. behind: number
// of bytes that stay free at the end of the reply. Returns the length of the data.
u32 append_loopback_data_to_reply(VSMP_ADAPTER *pAd, QaCall &qa, bool sent, u32 behind)
{
    constexpr u32 head = 4;
    const std::span<u8> reply_space = qa.reply_space().subspan(head);
    const u32 length = LoopBack_RawData(pAd, u32(reply_space.size()) - behind, sent, reply_space.data());
    qa.put_word(length);
    qa.extend_reply(length);
    return length;
}

int PQT_HIFTestGetTxRxData(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 length_of_second = 4;
    const u32 sent = append_loopback_data_to_reply(pAd, qa, true, length_of_second);
    LOG(LOG_BF, LOG_TRACE, "%s::tx_out_len:%u\n", __func__, sent);
    const u32 received = append_loopback_data_to_reply(pAd, qa, false, 0);
    LOG(LOG_BF, LOG_TRACE, "%s::rx_out_len:%u, total_len:%u\n", __func__, received, qa.reply_length());
    return PQT_STATUS_OK;
}

constexpr QA_COMMAND kExtension[] = {
    {0x1500, PQT_GetFWInfo},
    {0x1501, PQT_StartContinousTx, QA_IN_TEST},
    {0x1502, PQT_SetSTBC},
    {0x1503, PQT_SetShortGI},
    {0x1504, PQT_SetDPD},
    {0x1505, PQT_SetTssiOnOff},
    {0x1506, PQT_GetRxStatReport},
    {0x1507, PQT_StartContiTxTone},
    {0x1508, PQT_StopContiTxTone},
    {0x1509, PQT_CalibrationTestMode, QA_IN_TEST},
    {0x150A, PQT_DoCalibrationTestItem},
    ignored_command(0x150B, "PQT_eFusePhysicalWrite"),
    ignored_command(0x150C, "PQT_eFusePhysicalRead"),
    ignored_command(0x150D, "PQT_eFuseLogicalRead"),
    ignored_command(0x150E, "PQT_eFuseLogicalWrite"),
    {0x150F, PQT_TMRSetting},
    {0x1510, PQT_GetRxSNR},
    {0x1511, PQT_WriteBufferDone},
    {0x1512, PQT_FFT},
    {0x1513, PQT_SetTxTonePower},
    {0x1514, PQT_GetChipID},
    {.id = 0x1515, .handle = set_mps_items, .last = 0x1518},
    {0x1519, PQT_MPSStart, QA_IN_TEST},
    {0x151A, PQT_MPSStop},
    {.id = 0x151B, .last = 0x1520}, // reserved command ids
    {0x1521, PQT_SetAIFS, QA_IN_TEST},
    {0x1522, PQT_CheckEfuseModeType},
    {0x1523, PQT_CheckEfuseNativeModeType},
    {0x1524, PQT_HIFTestSetStartLoopback, QA_IN_TEST},
    {0x1525, PQT_HIFTestSetStopLoopback},
    {0x1526, PQT_HIFTestGetStatus},
    {0x1527, set_loopback_data<true>},
    {0x1528, set_loopback_data<false>},
    {0x1529, PQT_HIFTestGetTxRxData},
    ignored_command(0x152A, "PQT_UDMAAction", LOG_OFF),
    ignored_command(0x152B, "PQT_WIFIPowerOff", LOG_OFF),
    {0x152C, PQT_SetBandMode},
    {0x152D, PQT_GetBandMode},
    {0x152E, start_or_stop_radar_detector<1>, QA_IN_TEST},
    {0x152F, start_or_stop_radar_detector<0>, QA_IN_TEST},
    {.id = 0x1530}, // reserved command id
    {0x1531, PQT_BssInfoUpdate, QA_IN_TEST},
    {0x1532, PQT_DevInfoUpdate, QA_IN_TEST},
    {0x1533, PQT_LogOnOff},
    {.id = 0x1534, .last = 0x1535}, // reserved command ids
    {.id = 0x1536, .handle = set_mps_items, .last = 0x1537},
};

} // namespace

constinit const QA_COMMANDS qa_set_1500 = kExtension;
