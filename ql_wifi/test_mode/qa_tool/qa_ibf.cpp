#include "ql_wifi/test_mode/qa_tool/qa_ibf.h"

#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/test_mode/commands/ate_cmds.h"
#include "ql_wifi/test_mode/qa_tool/qa_txbf.h"
#include "ql_wifi/txbf/bf_cmds.h"
#include "ql_wifi/txbf/pfmu.h"

namespace {

constexpr u32 TEXT_SIZE = 64;

// --- steps of a calibration ----------------------------------------------------------------------------------------
enum : u8 {
    // STEP::values selects the text for STEP::run(). A number that is not listed here is a count: 5 selects the first
    // five values of the tool's request, as hexadecimal bytes.
    NUMBER = 0,       // the first value of the tool's request, as a decimal number from 0 to 255
    CHANNEL = 0xFE,   // the channel's number, followed by ":1" for 5 GHz
    RECEPTION = 0xFF, // the text "RXFRAME"
};
struct STEP {
    bool (*run)(VSMP_ADAPTER *, char *text);
    u8 values;
    bool allowed_without_test = false;
    const char *refusal = nullptr; // error line if the step fails
};

bool update_and_apply_implicit_profile(VSMP_ADAPTER *pAd, char *text)
{
    char apply[] = "01:00:01:00:01";
    if (!SetATEIBfProfileUpdate(pAd, text))
        return false;
    if (Set_TxBfTxApply(pAd, apply))
        return true;
    LOG(LOG_BF, LOG_ERROR, " IBF flag setting in WTBL is failed!!\n");
    return false;
}

// Starts a phase calibration for implicit beamforming. The firmware reports the result later, and the tool requests it
// with pqt_iBFResult_ext().
bool start_phase_calibration(VSMP_ADAPTER *pAd, char *text)
{
    u32 &mode = pAd->ATECtrl.Band[0].Mode;
    mode |= ATE_MODE_BIT_IBF_PENDING;
    if (SetATEIBfInstCal(pAd, text))
        return true;
    mode &= ~ATE_MODE_BIT_IBF_PENDING;
    return false;
}

bool force_eeprom_phase_update(VSMP_ADAPTER *pAd, char *text)
{
    pAd->IBfPhases.AnyFailed = FALSE; // the phases are then stored even if a group has failed its verification
    return SetATETxBfPhaseE2pUpdate(pAd, text);
}

constexpr u32 SEND = 10, VERIFY = 14;
constexpr STEP kSteps[] = {
    // The tool's actions are numbered from 1, in the order of these rows.
    {SetATETxBfDutInitProc, NUMBER, true}, // starts test mode
    {SetATEChannel, CHANNEL},
    {SetATETxMcs, NUMBER},
    {SetATETxPower0, NUMBER},
    {SetATETxAntenna, NUMBER},
    {SetATE, RECEPTION},
    {SetATERxAntenna, NUMBER},
    {SetATETxBfLnaGain, NUMBER},
    {SetATEIBfPhaseComp, 5, false, " ATE_IBF_PHASE_COMP is failed!!\n"},
    {SetATETxPacketWithBf, 3, false, " ATE_IBF_TX is failed!!\n"},
    {update_and_apply_implicit_profile, 3, false, " ATE_IBF_PROF_UPDATE is failed!!\n"},
    {SetATEEBfProfileConfig, 3, false, " ATE_EBF_PROF_UPDATE is failed!!\n"},
    {start_phase_calibration, 5, false, " ATE_IBF_GD_CAL is failed!!\n"},
    {start_phase_calibration, 5, false, " ATE_IBF_INST_VERIFY is failed!!\n"},
    {},
    {force_eeprom_phase_update, 3, true, " ATE_IBF_PHASE_E2P_UPDATE is failed!!\n"},
};

void format_step_text(std::span<char> text, const STEP &step, std::span<const u32> values)
{
    const u8 number = u8(values[0]);
    if (step.values == RECEPTION) {
        os_format(text, "RXFRAME");
    } else if (step.values == CHANNEL) {
        os_format(text, values[1] == 1 ? "%d:1" : "%d", number);
    } else if (step.values == NUMBER) {
        os_format(text, "%d", number);
    } else {
        u32 used = 0;
        for (u32 i = 0; i < step.values; i++)
            used += os_format(text.subspan(used), i ? ":%02x" : "%02x", values[i]);
    }
}

} // namespace

int pqt_iBFAction_ext(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 checks = 4, by_instrument = 1;
    pAd->ATECtrl.BfReport.CalArrived = FALSE;
    const u32 action = qa.read_word();
    u32 value[8];
    for (u32 &word : value)
        word = qa.read_word();
    if (action == SEND)
        value[2] = 0;
    if (action == VERIFY)
        value[3] = checks, value[4] = by_instrument;

    if (!action || action > std::size(kSteps) || !kSteps[action - 1].run)
        return PQT_STATUS_OK;
    const STEP &step = kSteps[action - 1];
    if (!step.allowed_without_test && !ate_running(pAd))
        return PQT_STATUS_FAIL;
    char text[TEXT_SIZE];
    format_step_text(text, step, value);
    if (step.run(pAd, text))
        return PQT_STATUS_OK;
    if (step.refusal)
        LOG(LOG_BF, LOG_ERROR, step.refusal);
    return PQT_STATUS_FAIL;
}

int pqt_iBFResult_ext(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 index = 9, still_runs = 2;
    ATE_BF_REPORT &report = pAd->ATECtrl.BfReport;
    if (!report.CalArrived) {
        qa.extend_reply(8);
        return PQT_STATUS_OK;
    }
    if (report.CalStatus != still_runs)
        pAd->ATECtrl.Band[0].Mode &= ~ATE_MODE_BIT_IBF_PENDING;
    report.CalArrived = FALSE;
    qa.put_word(index);
    qa.put_word(report.CalStatus);
    return PQT_STATUS_OK;
}

// --- beamforming profiles ------------------------------------------------------------------------------------------
int pqt_iBFChanProfSet_ext(VSMP_ADAPTER *pAd, QaCall &qa)
{
    char text[128];
    read_request_as_hex_text(text, qa, "33333333333");
    if (SetATETxBfChanProfileUpdate(pAd, text))
        return PQT_STATUS_OK;
    LOG(LOG_BF, LOG_ERROR, " SetATETxBfChanProfileUpdate is failed!!\n");
    return PQT_STATUS_FAIL;
}

int pqt_iBFProfileRead_ext(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u8 profile = qa.read_word_as_u8(), subcarrier = qa.read_word_as_u8();
    char text[TEXT_SIZE];
    os_format(text, "%03x:%03x", profile, subcarrier);
    LOG(LOG_BF, LOG_TRACE, "%s, str:%s\n", __func__, text);
    const int status = request_bf_report(pAd, BF_REPORT_DATA, subcarrier, SetATETxBfProfileRead, text);
    if (status == PQT_STATUS_OK)
        qa.put_bytes(&pAd->rPfmuData, sizeof pAd->rPfmuData);
    return status;
}

int pqt_iBFChanProfUpdateAll_ext(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 unused = 4;
    const u8 profile = qa.read_word_as_u8();
    for (u32 i = 0; i < unused; i++)
        qa.read_word();
    const bool sent = TxBfProfileDataWrite20MAll(pAd, profile, qa.unread_parameters().data());
    if (!sent) {
        LOG(LOG_BF, LOG_ERROR, " SetATETxBfChanProfileUpdate is failed!!\n");
        return PQT_STATUS_FAIL;
    }
    LOG(LOG_BF, LOG_OFF, "%s, str:%d\n", __func__, sent);
    return PQT_STATUS_OK;
}
