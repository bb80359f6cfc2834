// Private commands that set up the two cards of a beamforming test: the tested card (DUT) sends frames, and the golden
// device answers its sounding. Each command sets up one of the cards. If a step fails after the start of test mode, the
// next steps still run, and the command returns false.
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/mcu/cmd_txbf.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/private_commands.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/ate_backup.h"
#include "ql_wifi/test_mode/ate_frame.h"
#include "ql_wifi/test_mode/ate_radio.h"
#include "ql_wifi/test_mode/commands/ate_args.h"
#include "ql_wifi/test_mode/commands/ate_cmds.h"

#include <cstring>

#define PRINT(...) LOG(LOG_BF, LOG_OFF, __VA_ARGS__)

namespace {

constexpr u8 GOLDEN[ADDR_LEN] = {0x00, 0x11, 0x11, 0x11, 0x11, 0x11};
constexpr u8 TESTED[ADDR_LEN] = {0x00, 0x22, 0x22, 0x22, 0x22, 0x22}; // address of the tested card, and the BSSID

class Stopwatch {
  public:
    void print_elapsed_time(const char *line, const char *name) const
    {
        constexpr u32 ms_per_tick = 1000 / OS_HZ;
        LOG(LOG_CFG, LOG_OFF, line, name, (VSMP_GetCurrentSystemTime(nullptr) - begin) * ms_per_tick);
    }

  private:
    const u32 begin = VSMP_GetCurrentSystemTime(nullptr);
};

void set_test_addresses(ATE_BAND_INFO *band, const u8 *peer, const u8 *own)
{
    os_move_mem(band->Addr1, peer, ADDR_LEN);
    os_move_mem(band->Addr2, own, ADDR_LEN);
    os_move_mem(band->Addr3, TESTED, ADDR_LEN);
}

struct BSS {
    u8 own_mac, idx;
};
bool open_bss(VSMP_ADAPTER *pAd, u8 band, BSS bss, const u8 *own)
{
    return QL_ATEDevInfoUpdate(pAd, band, bss.own_mac, own) == STATUS_OK &&
           QL_ATEBssInfoUpdate(pAd, bss.own_mac, bss.idx, TESTED) == STATUS_OK;
}

bool add_manual_peer(VSMP_ADAPTER *pAd, const char *role, const u8 *addr, u8 own_mac, u32 streams)
{
    return ate_run_commands(pAd, "ManualAssoc=mac:%s-type:%s-wtbl:%d-ownmac:%d-mode:aanac-bw:20-nss:%d-pfmuId:0",
                            format_address(addr).text, role, ATE_TEST_PEER, own_mac, streams);
}

bool set_antennas(VSMP_ADAPTER *pAd, u32 tx_and_rx)
{
    return ate_run_commands(pAd, "ATETXANT=%d,ATERXANT=%d", tx_and_rx, tx_and_rx);
}

// --- setup for tests that continue with single commands -------------------------------------------------------------

// Sets the addresses, the BSS and the rate of a card. If shares_bss is set, the second band uses the same BSS and MAC
// address index as the first band.
bool set_up_bf_device(VSMP_ADAPTER *pAd, u8 band, bool shares_bss, const u8 *peer, const u8 *own, BSS *bss)
{
    PRINT("BandIdx = %d\n", band);
    ATE_CTRL &test = pAd->ATECtrl;
    set_test_addresses(&test.Band[0], peer, own);
    set_test_addresses(&test.Band[band], peer, own);
    *bss = band && !shares_bss ? BSS{17, 1} : BSS{0, 0};
    bool done = ate_run_commands(pAd, "ATEDA=%s", format_address(peer).text);
    done &= open_bss(pAd, band, *bss, own);
    return done & ate_run_commands(pAd, "ATETXMODE=2,ATETXMCS=0,ATETXBW=0,ATETXGI=0");
}

u32 tx_antenna_mask(const VSMP_ADAPTER *pAd, u8 band)
{
    const u32 paths = tx_path_num_of_band(pAd, band);
    return paths == 2 ? 3 : paths == 3 ? 7 : 15;
}

bool SetATETxBfGdInitProc(VSMP_ADAPTER *pAd, char *text)
{
    const Stopwatch time;
    const s8 band = QL_ATEGetBandIdxByIf(pAd);
    BSS bss;
    if (band < 0 || !ate_run_commands(pAd, "ATE=ATESTART"))
        return false;
    bool done = set_up_bf_device(pAd, u8(band), parse_number(text) != 0, TESTED, GOLDEN, &bss);
    done &= set_antennas(pAd, 1);
    done &= add_manual_peer(pAd, "ap", TESTED, bss.own_mac, 1);
    time.print_elapsed_time("%s : Time consumption : %lu sec\n", __func__);
    return done;
}

} // namespace

bool SetATETxBfDutInitProc(VSMP_ADAPTER *pAd, char *text)
{
    const Stopwatch time;
    const s8 band = QL_ATEGetBandIdxByIf(pAd);
    const u8 mode = u8(parse_number(text));
    BSS bss;
    if (band < 0 || !ate_run_commands(pAd, "ATE=ATESTART"))
        return false;
    pAd->ATECtrl.TxBfInitMode = mode;
    bool done = set_up_bf_device(pAd, u8(band), mode, GOLDEN, TESTED, &bss);
    done &= ate_run_commands(pAd, "ATETXBF=3");
    done &= set_antennas(pAd, mode == 0 && band == 0 ? tx_antenna_mask(pAd, u8(band)) : 3);
    pAd->ATECtrl.BfEverEnabled = FALSE;
    time.print_elapsed_time("%s : Time consumption : %lu sec\n", __func__);
    return done;
}

// --- setup for continuous frames ------------------------------------------------------------------------------------
namespace {

// Reads decimal numbers from "text" into "items". Returns false if the text is not exactly "length" characters long, or
// has too few numbers. If it has too many, logs the line "surplus" and sets *done to false: the command is then carried
// out, but returns false.
bool parse_decimal_fields(const char *name, const char *text, u32 length, std::span<s32> items, const char *surplus,
                          bool *done)
{
    if (is_null_or_empty(text)) {
        LOG(LOG_BF, LOG_ERROR, "%s: No parameters!! \n", name);
        return false;
    }
    const u32 num = parse_and_count_numbers(text, items);
    if (std::strlen(text) != length || num < items.size()) {
        LOG(LOG_BF, LOG_ERROR, "%s: Wrong parameter format!! \n", name);
        return false;
    }
    *done = num == items.size();
    if (!*done)
        LOG(LOG_BF, LOG_ERROR, surplus, name);
    return true;
}

// Starts test mode, and stores in "bss" the indexes of the MAC address and the BSS that the test uses on this band.
// Returns false if the band has no interface or the test did not start.
bool start_test_and_find_bss(VSMP_ADAPTER *pAd, const char *name, s8 band, BSS *bss)
{
    PRINT("%s: BandIdx = %d \n", name, band);
    const s32 idx = band < 0 ? -1 : QL_ATEGetWDevIdxByBand(pAd, band);
    PRINT("%s: wdev_idx = %d \n", name, idx);
    if (idx < 0 || !ate_run_commands(pAd, "ATE=ATESTART"))
        return false;
    pAd->ATECtrl.Band[band].wdev_idx = u8(idx);
    // The number of the band serves as BSS index, because the interface has no BSS index while it is down.
    *bss = {pAd->wdev_list[idx]->OmacIdx, u8(band)};
    PRINT("%s: OwnMacIdx: %d, BssIdx: %d \n", name, bss->own_mac, bss->idx);
    return true;
}

bool set_up_bss_and_peer(VSMP_ADAPTER *pAd, u8 band, BSS bss, const u8 *peer, const u8 *own)
{
    set_test_addresses(&pAd->ATECtrl.Band[band], peer, own);
    const bool done = ate_run_commands(pAd, "ATEDA=%s", format_address(peer).text);
    return done & open_bss(pAd, band, bss, own);
}

bool switch_test_channel(VSMP_ADAPTER *pAd, s32 channel, s32 channel_2, s32 channel_band)
{
    constexpr u32 settle_ms = 1000;
    const bool done = ate_run_commands(pAd, "ATECHANNEL=%d:%d:0:%d", u8(channel), u8(channel_band), u8(channel_2));
    msleep(settle_ms);
    return done;
}

u8 matrix_rows_minus_one(u8 tx_mode, u8 bw, u8 streams)
{
    if (tx_mode != MODE_VHT || !ate_has_two_segments(bw))
        return u8(streams - 1);
    if (streams == 4) // two streams for each 80 MHz segment of the channel
        return 1;
    LOG(LOG_BF, LOG_ERROR, "%s : Invalid Configuration for BW160!! For BW160, TxStream number must be 4!! \n",
        "SetATEConTxETxBfInitProc");
    return 0;
}

// Writes the beamforming profile, enters the golden device in the station tables, and starts the sounding.
bool set_up_beamforming(VSMP_ADAPTER *pAd, u8 band, BSS bss, u8 tx_mode, u8 bw, u8 streams)
{
    enum : u8 { LM_HT = 1, LM_VHT = 2 };
    const bool vht = tx_mode == MODE_VHT;
    const u8 rows = matrix_rows_minus_one(tx_mode, bw, streams), width = ate_has_two_segments(bw) ? u8(BW_160) : bw;
    const ATE_BAND_INFO &info = pAd->ATECtrl.Band[band];
    bool done =
        ate_run_commands(pAd,
                         "TxBfProfileTagPfmuIdx=0,TxBfProfileTagBfType=1,TxBfProfileTagBw=%d,TxBfProfileTagSuMu=0,"
                         "TxBfProfileTagMemAlloc=00:00:00:01:00:02:00:03,TxBfProfileTagMatrix=%.2x:00:00:%.2x:00:00,"
                         "TxBfProfileTagSnr=00:00:00:00,TxBfProfileTagSmtAnt=0,TxBfProfileTagSeIdx=0",
                         width, rows, vht ? LM_VHT : LM_HT);
    done &= ate_run_commands(pAd, "TxBfProfileTagRmsdThrd=0,TxBfProfileTagMcsThrd=00:00:00:00:00:00,"
                                  "TxBfProfileTagInValid=1,TxBfProfileTagWrite=00");

    const ADDRESS_TEXT peer = format_address(info.Addr1);
    ate_mark_station_for_cleanup(pAd, ATE_TEST_PEER);
    done &= ate_run_commands(pAd, "StaRecCmmUpdate=01:%.2x:00:%s", bss.idx, peer.text);
    // Rates of the NDP announcement, the NDP and the report poll, then the PHY mode of the data frames.
    char rates[16];
    os_format(rates, vht ? "09:00:09:04" : "00:%.2x:00:02", 8 * (streams - 1));
    done &= ate_run_commands(pAd,
                             "StaRecBfUpdate=01:%.2x:00:00:01:%s:00:%.2x:%.2x:00:00:00:00:00:01:00:02:00:03:00,"
                             "StaRecBfRead=1",
                             bss.idx, rates, rows, width);
    done &= add_manual_peer(pAd, "sta", info.Addr1, bss.own_mac, 2);
    done &= ate_run_commands(pAd, "StaRecBfRead=1,TxBfProfileTagRead=00:01");

    ATE_PEER &entry = *ate_peer_or_first(pAd, ATE_TEST_PEER);
    entry.Wcid = ATE_TEST_PEER;
    entry.BssIdx = bss.idx;
    os_move_mem(entry.Addr, info.Addr1, ADDR_LEN);
    return done & ate_run_commands(pAd, "TxBfTxApply=01:01:00:00:00,StaRecBfRead=1,"
                                        "TriggerSounding=00:01:00:01:00:00:00,ATETXEBF=1");
}

void set_bf_test_header(ATE_BAND_INFO *band)
{
    os_move_mem(band->Header, TemplateFrame, ATE_HEADER_LEN);
    u8 *addr = band->Header + 4;
    for (const u8 *from : {GOLDEN, TESTED, TESTED}) {
        os_move_mem(addr, from, ADDR_LEN);
        addr += ADDR_LEN;
    }
}

bool SetATEConTxETxBfInitProc(VSMP_ADAPTER *pAd, char *text)
{
    enum { TX_MODE, MCS, BW, VHT_NSS, STREAMS, POWER, CHANNEL, CHANNEL_2, CHANNEL_BAND, LENGTH, NUM };
    const Stopwatch time;
    const s8 band = QL_ATEGetBandIdxByIf(pAd);
    s32 item[NUM];
    bool done;
    if (!parse_decimal_fields(__func__, text, 33, item, "%s: set too much parameters\n", &done))
        return false;
    PRINT("%s: TxMode(%d), MCS(%d), BW(%d), VhtNss(%d), TRxStream(%d)\n", __func__, item[TX_MODE], item[MCS], item[BW],
          item[VHT_NSS], item[STREAMS]);
    PRINT("%s: TxPower(%d), Channel(%d), Channel2(%d), Channl_band(%d), TxPktLength(%d)\n", __func__, item[POWER],
          item[CHANNEL], item[CHANNEL_2], item[CHANNEL_BAND], item[LENGTH]);
    const u8 tx_mode = u8(item[TX_MODE]), bw = u8(item[BW]), streams = band == 1 ? u8(2) : u8(item[STREAMS]);
    if ((tx_mode != MODE_HTMIX && tx_mode != MODE_VHT) || streams < 2 || streams > 4) {
        LOG(LOG_BF, LOG_ERROR, "%s: Wrong parameter format!! \n", __func__);
        return false;
    }
    BSS bss{};
    if (!start_test_and_find_bss(pAd, __func__, band, &bss))
        return false;

    ATE_BAND_INFO &info = pAd->ATECtrl.Band[band];
    done &= CmdTxBfHwEnableStatusUpdate(pAd, TRUE, FALSE) == STATUS_OK;
    done &= set_up_bss_and_peer(pAd, u8(band), bss, GOLDEN, TESTED);
    set_bf_test_header(&info);
    done &= ate_run_commands(pAd, "ATETXMODE=%d,ATETXMCS=%d,ATETXBW=%d,ATETXGI=0", tx_mode, u8(item[MCS]), bw);
    if (tx_mode == MODE_VHT)
        info.Nss = u8(item[VHT_NSS]);
    done &= set_antennas(pAd, (1u << streams) - 1);
    info.Channel = u8(item[CHANNEL]);
    info.Channel2 = u8(item[CHANNEL_2]);
    done &= ate_run_commands(pAd, "ATETXPOW0=%d", u8(item[POWER]));
    time.print_elapsed_time("%s : DUT Init Time consumption : %lu sec\n", __func__);

    done &= ate_run_commands(pAd, "StopSounding=1,ATE=RXFRAME");
    done &= set_up_beamforming(pAd, u8(band), bss, tx_mode, bw, streams);
    done &= switch_test_channel(pAd, item[CHANNEL], item[CHANNEL_2], item[CHANNEL_BAND]);
    return done & ate_run_commands(pAd,
                                   "ATETXLEN=%d,ATETXCNT=0,ATEIPG=4,ATEQID=1,"
                                   "TriggerSounding=02:01:FF:01:00:00:00",
                                   u16(item[LENGTH]));
}

bool SetATEConTxETxBfGdProc(VSMP_ADAPTER *pAd, char *text)
{
    enum { TX_MODE, MCS, BW, CHANNEL, CHANNEL_2, CHANNEL_BAND, NUM };
    const Stopwatch time;
    const s8 band = QL_ATEGetBandIdxByIf(pAd);
    s32 item[NUM];
    bool done;
    if (!parse_decimal_fields(__func__, text, 18, item, "%s: set wrong parameters\n", &done))
        return false;
    PRINT("%s: TxMode(%d), MCS(%d), BW(%d), Channel(%d), Channel2(%d), Channl_band(%d) \n", __func__, item[TX_MODE],
          item[MCS], item[BW], item[CHANNEL], item[CHANNEL_2], item[CHANNEL_BAND]);
    BSS bss{};
    if (u8(item[TX_MODE]) > MODE_VHT || !start_test_and_find_bss(pAd, __func__, band, &bss))
        return false;

    ATE_BAND_INFO &info = pAd->ATECtrl.Band[band];
    const u8 bw = u8(item[BW]);
    done &= set_up_bss_and_peer(pAd, u8(band), bss, TESTED, GOLDEN);
    done &=
        ate_run_commands(pAd, "ATETXMODE=%d,ATETXMCS=%d,ATETXBW=%d,ATETXGI=0", u8(item[TX_MODE]), u8(item[MCS]), bw);
    done &= set_antennas(pAd, band == 0 && ate_has_two_segments(bw) ? 5 : 1);
    done &= add_manual_peer(pAd, "ap", info.Addr1, bss.own_mac, 1);
    time.print_elapsed_time("%s : SetATETxBfGdInitProc Time consumption : %lu sec\n", __func__);

    constexpr u32 answers = 0x8001;
    done &= QlTestModeBkCr(pAd, ATE_REG_GOLDEN_DEVICE, ATE_BK_TYPE_MAC) == STATUS_OK;
    chip_write(pAd, ATE_REG_GOLDEN_DEVICE, answers);
    PRINT("%s : <0x82070280> = 0x%x\n", __func__, chip_read(pAd, ATE_REG_GOLDEN_DEVICE));
    info.Channel = u8(item[CHANNEL]);
    info.Channel2 = u8(item[CHANNEL_2]);
    done &= switch_test_channel(pAd, item[CHANNEL], item[CHANNEL_2], item[CHANNEL_BAND]);
    done &= ate_run_commands(pAd, "ATE=RXFRAME");
    return done & (QlATESetMacTxRx(pAd, ATE_MAC_RXV, TRUE, u8(band)) == STATUS_OK);
}

constexpr PRIV_CMD_ENTRY kSet[] = {
    {"ATETxBfInit", SetATETxBfDutInitProc},
    {"ATETxBfGdInit", SetATETxBfGdInitProc},
    {"ATEConTxETxBfInitProc", SetATEConTxETxBfInitProc},
    {"ATEConTxETxBfGdProc", SetATEConTxETxBfGdProc},
};

} // namespace

const COMMAND_FILE ate_pair_cmds{.set = kSet};
