// Private commands for the single steps of a beamforming test: profiles, phase calibration, and frames with or without
// beamforming.
#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/mcu/cmd_txbf.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/ate_frame.h"
#include "ql_wifi/test_mode/ate_radio.h"
#include "ql_wifi/test_mode/commands/ate_args.h"
#include "ql_wifi/test_mode/commands/ate_cmds.h"
#include "ql_wifi/txbf/bf_cmds.h"
#include "ql_wifi/txbf/pfmu.h"
#include "ql_wifi/txbf/phase_cal.h"

#define PRINT(...) LOG(LOG_BF, LOG_OFF, __VA_ARGS__)

// --- beamforming of test frames -------------------------------------------------------------------------------------
static bool SetATETXBFProc(VSMP_ADAPTER *pAd, char *text)
{
    const u32 ways = u32(parse_number(text)); // bit 0: explicit, bit 1: implicit beamforming
    if (ways > 3) {
        LOG(LOG_BF, LOG_ERROR, "Set_ATE_TXBF_Proc: Invalid parameter %d\n", ways);
        return false;
    }
    pAd->ATECtrl.Band[0].ETxBf = ways & 1;
    pAd->ATECtrl.Band[0].ITxBf = u8(ways >> 1);
    return true;
}

static bool SetATETxSoundingProc(VSMP_ADAPTER *pAd, char *text)
{
    PRINT("%s: SoundingMode = %s\n", __func__, text_or_empty(text));
    return QL_SetATESoundingProc(pAd, u8(parse_number(text)));
}

// --- phases of implicit beamforming ---------------------------------------------------------------------------------
bool SetATETxBfLnaGain(VSMP_ADAPTER *pAd, char *text)
{
    if (is_null_or_empty(text))
        return false;
    PRINT("%s\n", __func__);
    return CmdTxBfLnaGain(pAd, u8(parse_number(text))) == STATUS_OK;
}

static bool SetATEIBfGdCal(VSMP_ADAPTER *pAd, char *text)
{
    u8 b[4];
    PRINT("%s\n", __func__);
    return parse_exact_colon_bytes(text, b) && CmdITxBfPhaseCal(pAd, b[0], b[1], b[2], b[3], 0) == STATUS_OK;
}

bool SetATEIBfInstCal(VSMP_ADAPTER *pAd, char *text)
{
    u8 b[5];
    PRINT("%s\n", __func__);
    return parse_exact_colon_bytes(text, b) && CmdITxBfPhaseCal(pAd, b[0], b[1], b[2], b[3], b[4]) == STATUS_OK;
}

bool SetATEIBfPhaseComp(VSMP_ADAPTER *pAd, char *text)
{
    u8 b[5]; // bandwidth, band, channel group, 1 to take the phases from the EEPROM, a value for the firmware
    return parse_exact_colon_bytes(text, b) &&
           CmdITxBfPhaseComp(pAd, b[0], b[2] == 1, b[1], b[2], b[3], b[4]) == STATUS_OK;
}

static bool SetATEIBfPhaseVerify(VSMP_ADAPTER *pAd, char *text)
{
    // b[0]: channel group. b[1]: 0, 1 or 2 for its low, middle or high part. b[2]: 1 for the second synthesiser. b[3]
    // and b[4]: values for the firmware. b[5]: 1 to take the phases from the EEPROM.
    u8 b[6];
    PRINT("%s\n", __func__);
    return parse_exact_colon_bytes(text, b) && CmdITxBfPhaseComp(pAd, 0, b[0] == 1, b[2], b[0], b[5], 0) == STATUS_OK &&
           CmdITxBfPhaseCal(pAd, b[0], b[1], b[2], b[3], b[4]) == STATUS_OK;
}

bool SetATETxBfPhaseE2pUpdate(VSMP_ADAPTER *pAd, char *text)
{
    u8 b[3];
    return parse_exact_colon_bytes(text, b) && iBFPhaseCalE2PUpdate(pAd, b[0], b[1], b[2]);
}

// --- tags and angles of a profile -----------------------------------------------------------------------------------

// Requests the tags of a profile from the firmware, and waits up to 30 ms for the report, which is stored in rPfmuTag1.
// Returns false if no report arrives, and rPfmuTag1 is then unchanged.
static bool read_bf_profile_tags(VSMP_ADAPTER *pAd, u8 pfmu)
{
    constexpr u32 patience_ms = 30;
    // The last byte of the tag is reserved. It is 0xFF until a report arrives.
    constexpr u8 as_beamformer = 1, unknown = 0xFF;
    const PFMU_PROFILE_TAG1 before = pAd->rPfmuTag1;
    const u8 &mark = reinterpret_cast<const u8 *>(&pAd->rPfmuTag1)[sizeof before - 1];
    os_fill_mem(&pAd->rPfmuTag1, sizeof before, unknown);
    if (TxBfProfileTagRead(pAd, pfmu, as_beamformer))
        poll_until(patience_ms, [&mark] { return mark != unknown; });
    if (mark != unknown)
        return true;
    pAd->rPfmuTag1 = before;
    return false;
}

static bool set_bf_profile_invalid(VSMP_ADAPTER *pAd, u8 pfmu, u8 invalid)
{
    if (!read_bf_profile_tags(pAd, pfmu))
        return false;
    TxBfProfileTag_InValid(&pAd->rPfmuTag1, invalid);
    return TxBfProfileTagWrite(pAd, &pAd->rPfmuTag1, &pAd->rPfmuTag2, pfmu);
}

// Writes the phase angles of a subcarrier: each antenna's angle relative to the last antenna.
bool SetATETxBfChanProfileUpdate(VSMP_ADAPTER *pAd, char *text)
{
    enum { PFMU, SUBCARRIER, NEW_TAG, H11 = 4, H21 = 6, H31 = 8, H41 = 10, NUM };
    u16 value[NUM];
    const s8 band = QL_ATEGetBandIdxByIf(pAd);
    if (band < 0 || !parse_3_digit_hex_values(text, value))
        return false;
    PRINT("%s : i2AngleH11 = 0x%x, i2AngleH21 = 0x%x, i2AngleH31 = 0x%x, i2AngleH41 = 0x%x\n", __func__, value[H11],
          value[H21], value[H31], value[H41]);
    if (u8(value[NEW_TAG]) && !set_bf_profile_invalid(pAd, u8(value[PFMU]), TRUE))
        return false;

    const bool three = tx_path_num_of_band(pAd, u8(band)) == 3;
    const u32 last = three ? value[H31] : value[H41];
    const u32 turn[] = {(last - value[H11]) & 0xFFF, (last - value[H21]) & 0xFFF,
                        three ? 0 : u32(value[H41] - value[H31]) & 0xFFF};
    char angles[64];
    os_format(angles, "%02x:%03x:%03x:00:%03x:00:%03x:00:000:00:000:00:000:00:00:00:00:00", value[PFMU],
              value[SUBCARRIER], turn[0], turn[1], turn[2]);
    PRINT("%s\n", angles);
    return Set_TxBfProfileDataWrite(pAd, angles);
}

bool SetATETxBfProfileRead(VSMP_ADAPTER *pAd, char *text)
{
    constexpr u8 as_beamformer = 1;
    u16 value[2]; // profile, subcarrier
    return parse_3_digit_hex_values(text, value) && TxBfProfileDataRead(pAd, u8(value[0]), as_beamformer, value[1]);
}

// --- a profile and its station --------------------------------------------------------------------------------------
struct PROFILE_KIND {
    u8 is_explicit;
    // The four memory blocks in which the chip stores the profile, as text for "TxBfProfileTagMemAlloc": the column of
    // each block, then its row.
    const char *memory;
    // The same four memory blocks as text for "StaRecBfUpdate": the row of each block, then its column.
    const char *places;
};

static bool set_up_bf_profile_and_peer(VSMP_ADAPTER *pAd, const char *text, const PROFILE_KIND &kind)
{
    constexpr u8 extensions[] = {24, 8, 16, 24}; // MCS of the sounding NDP; the index is `rows`
    u8 b[3];                                     // beamforming profile, an unused byte, matrix columns minus 1
    const s8 band = QL_ATEGetBandIdxByIf(pAd);
    if (band < 0 || !parse_exact_colon_bytes(text, b) || ate_is_ap_station(pAd, ATE_TEST_PEER))
        return false;
    const ATE_CTRL &test = pAd->ATECtrl;
    const u8 pfmu = b[0], columns = b[2];
    const u8 rows = band || test.TxBfInitMode ? u8(1) : u8(tx_path_num_of_band(pAd, u8(band)) - 1);
    const bool second = band && !test.TxBfInitMode; // true: another BSS and MAC address than on the first band
    const u8 bss = second, own_mac = second ? 17 : 0;
    const ADDRESS_TEXT address = format_address(test.Band[0].Addr1);

    bool done =
        ate_run_commands(pAd,
                         "TxBfProfileTagPfmuIdx=%d,TxBfProfileTagBfType=%d,TxBfProfileTagBw=0,TxBfProfileTagSuMu=0,"
                         "TxBfProfileTagMemAlloc=%s,TxBfProfileTagMatrix=%.2x:%.2x:00:%.2x:00:00,"
                         "TxBfProfileTagSnr=00:00:00:00,TxBfProfileTagSmtAnt=0,TxBfProfileTagSeIdx=0,"
                         "TxBfProfileTagRmsdThrd=0,TxBfProfileTagMcsThrd=00:00:00:00:00:00",
                         pfmu, kind.is_explicit, kind.memory, rows, columns, kind.is_explicit);
    if (!kind.is_explicit)
        done &= ate_run_commands(pAd,
                                 "TxBfProfileTagTimeOut=255,TxBfProfileTagDesiredBw=0,TxBfProfileTagDesiredNr=%d,"
                                 "TxBfProfileTagDesiredNc=%d",
                                 rows, columns);
    done &= ate_run_commands(pAd, "TxBfProfileTagInValid=1,TxBfProfileTagWrite=%d", pfmu);

    ate_mark_station_for_cleanup(pAd, ATE_TEST_PEER);
    done &= ate_run_commands(pAd, "StaRecCmmUpdate=01:%.2x:00:%s", bss, address.text);
    done &= ate_run_commands(
        pAd, "StaRecBfUpdate=01:%.2x:%.2x:00:%.2x:00:%.2x:00:02:%.2x:%.2x:00:00:00:00:%s,StaRecBfRead=1", bss, pfmu,
        kind.is_explicit, rows < std::size(extensions) ? extensions[rows] : extensions[0], columns, rows, kind.places);
    done &= ate_run_commands(pAd, "ManualAssoc=mac:%s-type:sta-wtbl:1-ownmac:%d-mode:aanac-bw:20-nss:%d-pfmuId:%d",
                             address.text, own_mac, columns + 1, pfmu);

    ATE_PEER &peer = *ate_peer_or_first(pAd, ATE_TEST_PEER);
    peer.Wcid = ATE_TEST_PEER;
    peer.BssIdx = bss;
    os_move_mem(peer.Addr, test.Band[0].Addr1, ADDR_LEN);
    return done;
}

bool SetATEIBfProfileUpdate(VSMP_ADAPTER *pAd, char *text)
{
    return set_up_bf_profile_and_peer(
        pAd, text, {.is_explicit = 0, .memory = "00:04:00:05:00:06:00:07", .places = "04:00:05:00:06:00:07:00"});
}
bool SetATEEBfProfileConfig(VSMP_ADAPTER *pAd, char *text)
{
    return set_up_bf_profile_and_peer(
        pAd, text, {.is_explicit = 1, .memory = "00:00:00:01:00:02:00:03", .places = "00:00:01:00:02:00:03:00"});
}

// --- frames with and without beamforming ----------------------------------------------------------------------------
bool SetATETxPacketWithBf(VSMP_ADAPTER *pAd, char *text)
{
    constexpr u8 profile = 2;
    u8 b[3]; // 1 to send with beamforming, 0 to send without; WCID of the station; number of frames
    ATE_BAND_INFO *band = ate_band_of_request(pAd);
    if (!band || !parse_exact_colon_bytes(text, b))
        return false;
    ATE_CTRL &test = pAd->ATECtrl;
    test.Wcid = b[1];
    bool done = ate_run_commands(pAd, "ATE=RXSTOP");
    if (b[0]) {
        done &= set_bf_profile_invalid(pAd, profile, FALSE);
        test.BfEverEnabled = TRUE;
    } else if (test.BfEverEnabled) {
        // After frames with beamforming, the first command without beamforming only invalidates the profile. The next
        // command sends frames.
        test.BfEverEnabled = FALSE;
        return done & set_bf_profile_invalid(pAd, profile, TRUE);
    }
    band->ETxBf = band->ITxBf = b[0] != 0;
    return done & ate_run_commands(pAd, "ATE=TXSTOP,ATETXCNT=%d,ATE=TXFRAME", b[2]);
}

// --- certification --------------------------------------------------------------------------------------------------
static bool parse_digit(const char *name, const char *text, u8 *digit)
{
    if (is_null_or_empty(text)) {
        LOG(LOG_BF, LOG_ERROR, "%s: No parameters!! \n", name);
        return false;
    }
    if (text[1]) {
        LOG(LOG_BF, LOG_ERROR, "%s: Wrong parameter format!! \n", name);
        return false;
    }
    *digit = u8(parse_number(text));
    return true;
}

// During a certification, test frames use spatial extension 0 if "on" is set, else 24 (see spatial_extension()).
static void select_certification_spe_idx(VSMP_ADAPTER *pAd, u8 on)
{
    pAd->BfCertificationOn = on;
    PRINT("%s: BF certification On: %d !!!!!\n", "SetATESpeIdx", on);
}

static bool SetATESpeIdx(VSMP_ADAPTER *pAd, char *text)
{
    u8 on;
    if (!parse_digit(__func__, text, &on))
        return false;
    select_certification_spe_idx(pAd, on);
    return true;
}

static bool SetATEEBFCE(VSMP_ADAPTER *pAd, char *text)
{
    if (!parse_digit(__func__, text, &pAd->BfCertification))
        return false;
    PRINT("%s: eBF Certification: %d\n", __func__, pAd->BfCertification);
    return true;
}

static bool SetATEEBFCEInfo(VSMP_ADAPTER *pAd, char *)
{
    PRINT("%s: eBF Certification: %d\n", __func__, pAd->BfCertification);
    PRINT("%s: BF certification On: %d !!!!!\n", __func__, pAd->BfCertificationOn);
    return true;
}

static bool SetATEEBfTx(VSMP_ADAPTER *pAd, char *text)
{
    static constexpr u8 golden_device[ADDR_LEN] = {0x00, 0x11, 0x11, 0x11, 0x11, 0x11};
    u8 on;
    const s8 band = QL_ATEGetBandIdxByIf(pAd);
    if (band < 0 || !parse_digit(__func__, text, &on))
        return false;
    PRINT("%s: BandIdx = %d \n", __func__, band);
    pAd->ATECtrl.Band[band].ETxBf = on;
    PRINT(band ? "%s: Info->eTxBf = %d !!!!! \n" : "%s: ATECtrl->eTxBf = %d !!!!! \n", __func__, on);
    pAd->ATECtrl.Wcid = ATE_TEST_PEER;
    os_move_mem(ate_peer_or_first(pAd, ATE_TEST_PEER)->Addr, golden_device, ADDR_LEN);
    select_certification_spe_idx(pAd, on != 0);
    return QL_ATEGenPkt(pAd, u8(band)) == STATUS_OK;
}

static bool SetATEEBFCEHelp(VSMP_ADAPTER *, char *)
{
    static constexpr char rule[] = "=====================================================================\n";
    static constexpr struct {
        const char *mode, *device, *golden_device, *tested;
    } runs[] = {
        {"HT20", "vn0", "02:00:00:036:112:1", "02:00:00:01:04:18:036:112:1:04000"},
        {"HT40", "vn0", "02:00:01:036:112:1", "02:00:01:01:04:18:036:112:1:04000"},
        {"VHT80", "vn0", "04:00:02:036:112:1", "04:00:02:01:04:18:036:112:1:16000"},
        {"VHT160C", "vn0", "04:00:03:036:112:1", "04:00:03:01:04:18:036:112:1:16000"},
        {"VHT160NC", "vn0", "04:00:06:036:112:1", "04:00:06:01:04:18:036:112:1:16000"},
        {"DBDC second band, HT20", "vn1", "02:00:00:036:112:1", "02:00:00:01:02:18:036:112:1:04000"},
    };
    PRINT(rule);
    PRINT("\tATE ETxBF Certification Procedure Guide\n");
    PRINT(rule);
    for (const auto &run : runs) {
        const char *device = run.device;
        PRINT("%s\n", run.mode);
        if (&run == std::end(runs) - 1)
            PRINT(" 0. Configure DBDC mode in the profile, and reboot\n");
        PRINT(" 1. Switch the certification on: iwpriv %s set ATEEBFCE=1\n", device);
        PRINT(" 2. Set up the golden device: iwpriv %s set ATEConTxETxBfGdProc=%s\n", device, run.golden_device);
        PRINT(" 3. Set up the DUT: iwpriv %s set ATEConTxETxBfInitProc=%s\n", device, run.tested);
        PRINT(" 4. Switch beamformed frames on: iwpriv %s set ATETXEBF=1\n", device);
        PRINT(" 5. Start frames: iwpriv %s set ATE=TXFRAME (or TXFRAMESKB)\n", device);
        PRINT(" 6. Read the counter: iwpriv %s mac 820fa09c. Bits 0-15 are not 0 when beamforming is applied\n",
              device);
        PRINT(" 7. Check the waveform on the test instrument\n");
        PRINT(" 8. The same without: iwpriv %s set ATETXEBF=0. The counter stays 0\n", device);
    }
    PRINT(rule);
    PRINT("\tMethod for Dynamical Control Tx Power\n");
    PRINT(rule);
    PRINT(" 1. Run the certification procedure first\n");
    PRINT(" 2. Stop TX: iwpriv vn0 set ATE=TXSTOP\n");
    PRINT(" 3. Set the TX power DAC value for OFDM 54M: iwpriv vn0 set ATETXPOW0=...\n");
    PRINT(" 4. Restart continuous packet TX: iwpriv vn0 set ATE=TXFRAMESKB\n");
    PRINT(rule);
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"ATETXBF", SetATETXBFProc},
    {"ATETXSOUNDING", SetATETxSoundingProc},
    {"ATETxBfLnaGain", SetATETxBfLnaGain},
    {"ATEIBfGdCal", SetATEIBfGdCal},
    {"ATEIBfInstCal", SetATEIBfInstCal},
    {"ATEIBFPhaseComp", SetATEIBfPhaseComp},
    {"ATEIBFPhaseVerify", SetATEIBfPhaseVerify},
    {"ATEIBFPhaseE2pUpdate", SetATETxBfPhaseE2pUpdate},
    {"ATETxBfChanProfileUpdate", SetATETxBfChanProfileUpdate},
    {"ATETxBfProfileRead", SetATETxBfProfileRead},
    {"ATEIBfProfileConfig", SetATEIBfProfileUpdate},
    {"ATEEBfProfileConfig", SetATEEBfProfileConfig},
    {"ATETxPacketWithBf", SetATETxPacketWithBf},
    {"ATESPE", SetATESpeIdx},
    {"ATETXEBF", SetATEEBfTx},
    {"ATEEBFCE", SetATEEBFCE},
    {"ATEEBFCEInfo", SetATEEBFCEInfo},
    {"ATEEBFCEHELP", SetATEEBFCEHelp},
};
const COMMAND_FILE ate_txbf_cmds{.set = kSet};
