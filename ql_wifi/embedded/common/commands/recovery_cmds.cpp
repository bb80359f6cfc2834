// Private commands for developers: calibration, low power mode, and recovery of the lower MAC.
#include "ql_wifi/embedded/ap/ap_restart.h"
#include "ql_wifi/embedded/common/commands/value_cmds.h"
#include "ql_wifi/embedded/common/tasks/mlme_periodic.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_mac.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/cmd_calibration.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/private_commands.h"

#define PRINT(...) LOG(LOG_CFG, LOG_OFF, __VA_ARGS__)

namespace {

// --- calibration ----------------------------------------------------------------------------------------------------
bool set_tssi_enable(VSMP_ADAPTER *pAd, char *value)
{
    const u8 on = u8(parse_number(value));
    if (on > 1) {
        PRINT("illegal param(%u)\n", on);
        return false;
    }
    pAd->TssiEnable = on;
    PRINT(on ? "turn on TSSI mechanism\n" : "turn off TSS mechanism\n");
    return true;
}

bool set_thermal_recal_mode(VSMP_ADAPTER *pAd, char *value)
{
    enum : u8 { OFF = 0, NOW = 2 };
    const u8 mode = u8(parse_number(value));
    PRINT(":%s: arg = %s\n", __func__, value);
    if (mode > NOW) {
        PRINT(":%s: Unknown Mode = %d (0: thermal recal OFF; 1: thermal recal ON; 2: trigger thermal recal)\n",
              __func__, mode);
        return false;
    }
    if (mode == NOW && pAd->ThermalReCalMode == OFF) {
        PRINT(":%s: Can't trigger recal in Thermal recal off mode\n", __func__);
        return false;
    }
    if (QlCmdThermalReCalMode(pAd, mode) != STATUS_OK)
        return false;
    pAd->ThermalReCalMode = mode;
    return true;
}

bool SetTmrCalProc(VSMP_ADAPTER *pAd, char *value)
{
    const u8 type = u8(parse_number(value));
    LOG(LOG_ANY, LOG_OFF, "%s(): TMR Calibration, TmrType: %d\n", __func__, type);
    QlSetTmrCal(pAd, type);
    return true;
}

// --- power ----------------------------------------------------------------------------------------------------------
// Enters or leaves low power mode. Does nothing if the card is already in the requested mode. A second request for low
// power would send commands in vain, because the firmware then owns the chip and does not answer.
bool Set_Lp_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const MBSS_ENTRY *bss = bss_with_index_of_request(pAd);
    const bool enters = u8(parse_number(value)) != 0;
    if (!bss || enters == bool(pAd->LowPower))
        return bss != nullptr;
    if (!enters) {
        LOG(LOG_CFG, LOG_TRACE, "==>Set_Lp_Proc (Exit)\n");
        return MlmeLpExit(pAd);
    }
    finish_announced_channel_switch(pAd, &bss->wdev);
    MlmeLpEnter(pAd);
    LOG(LOG_CFG, LOG_TRACE, "==>Set_Lp_Proc (Enetr)\n");
    if (!pAd->bDrvOwn)
        return true;
    MlmeLpExit(pAd); // leaves low power again, because the firmware did not take over the chip
    return false;
}

bool set_manual_rdg(VSMP_ADAPTER *pAd, char *value)
{
    s32 arg[5];
    if (parse_number_list(value, arg) != std::size(arg)) {
        PRINT("Format Error!! should be: iwpriv vn0 set manual_rdg=[init]-[resp]-[txop]-[wcid]-[band]\n");
        return false;
    }
    const auto [initiator, responder, txop, wcid, band] = arg;
    PRINT("\n>> Initiator=%x, Responder=%x, Txop=0x%x, LongNav=%x, Wcid=%u, BandIdx=%x\n", initiator, responder, txop,
          initiator && responder, wcid, band);
    if (!pAd->archOps.archSetRDG) {
        PRINT("[Error], not support arch_op->archSetRdg\n");
        return false;
    }
    return pAd->archOps.archSetRDG(pAd, u8(wcid), u8(band), u8(initiator), u8(responder));
}

// --- the lower MAC --------------------------------------------------------------------------------------------------
constexpr u32 QUEUES = 0x20D00, FLUSH_QUEUES = 0x20D20, QUEUE_NUM = 8, GATES = 0x20C00, FLUSH_GATES = 0x20C04,
              RECEIVER = 0x20C70, RECEIVER_RESET = 1 << 2;

bool are_tx_queues_flushed(VSMP_ADAPTER *pAd)
{
    u32 left = reg_read(pAd, FLUSH_GATES);
    for (u32 i = 0; i < QUEUE_NUM; i++)
        left |= reg_read(pAd, FLUSH_QUEUES + 4 * i);
    if (left)
        LOG(LOG_CFG, LOG_ERROR, "tx_flush not done!\n");
    return left == 0;
}

bool is_rx_reset_done(VSMP_ADAPTER *pAd)
{
    const u32 result = reg_read(pAd, RECEIVER) & RECEIVER_RESET;
    LOG(LOG_CFG, LOG_ERROR, "rx_reset_result = 0x%x\n", result);
    if (result)
        LOG(LOG_CFG, LOG_ERROR, "rx_reset not done!\n");
    return result == 0;
}

bool wait_for_flush_and_reset(VSMP_ADAPTER *pAd)
{
    constexpr u32 rounds = 5, pause_us = 200;
    u32 round = 0;
    for (; round < rounds; round++) {
        VsmpusecDelay(pause_us);
        const bool flushed = are_tx_queues_flushed(pAd);
        if (is_rx_reset_done(pAd) && flushed)
            break;
    }
    LOG(LOG_CFG, LOG_ERROR, "loop_counter = 0x%x\n", round);
    LOG(LOG_CFG, LOG_ERROR, round == rounds ? "exit loop cause counter!\n" : "exit loop cause reset done!\n");
    return round < rounds;
}

bool set_recover_lmac(VSMP_ADAPTER *pAd, char *)
{
    constexpr u32 ARBITER = 0x20C80, DROP = 0x20200, HOLD = 0x8118, KEPT_MODES = 0x01910191;
    const auto set = [pAd](u32 offset, u32 bits) { reg_update(pAd, offset, bits, bits); };
    u32 queues[QUEUE_NUM];
    for (u32 i = 0; i < QUEUE_NUM; i++)
        queues[i] = reg_read(pAd, QUEUES + 4 * i);
    const u32 gates = reg_read(pAd, GATES), receiver = reg_read(pAd, RECEIVER), arbiter = reg_read(pAd, ARBITER),
              drop = reg_read(pAd, DROP);

    set(DROP, 0xC3000000);
    for (u32 i = 0; i < QUEUE_NUM; i++)
        reg_write(pAd, FLUSH_QUEUES + 4 * i, queues[i]);
    reg_write(pAd, FLUSH_GATES, gates);
    set(RECEIVER, RECEIVER_RESET);
    const bool done = wait_for_flush_and_reset(pAd);

    set(HOLD, 0x300);
    os_msec_delay(1);
    set(ARBITER, 0xF00);
    set(0x20600, 1 << 2);
    set(0x20204, 1 << 2);
    VsmpusecDelay(10);
    reg_update(pAd, HOLD, 0x300, 0);

    reg_update(pAd, ARBITER, 0xF00, arbiter);
    for (u32 i = 0; i < QUEUE_NUM; i++)
        reg_write(pAd, QUEUES + 4 * i, queues[i]);
    reg_write(pAd, GATES, gates);
    reg_update(pAd, RECEIVER, KEPT_MODES, receiver);
    reg_write(pAd, DROP, drop);
    for (const u32 status : {0x24234, 0x24238, 0x24308, 0x2430C}) // writing a 1 clears a status bit
        reg_write(pAd, status, reg_read(pAd, status));
    return done;
}

// --- one register through a chosen remap window ---------------------------------------------------------------------
bool dump_remap_cr_content(VSMP_ADAPTER *pAd, char *value)
{
    static constexpr struct {
        const char *name;
        u32 reg, base, last;
    } windows[] = {{"CR1", REG_REMAP_1, 0x40000, 0x3FFFF}, {"CR2", REG_REMAP_2, 0x80000, 0x7FFFF}};
    LOG(LOG_CFG, LOG_TRACE, "%s: arg = %s\n", __func__, value);
    const char *second = os_str_chr(value, ':');
    if (!second || !second[1]) {
        PRINT(*value ? "%s:miss input parameters!\n" : "%s: Invalid parameters!\n", __func__);
        return false;
    }
    if (!is_ql5290(pAd)) {
        LOG(LOG_HW, LOG_OFF, "%s:Non 5290 don't support this cmd !\n", __func__);
        return false;
    }
    const u32 selection = u32(os_str_tol(value, nullptr, 16));
    const u32 address = u32(os_str_tol(second + 1, nullptr, 16)) & ~3u; // rounded down to a multiple of 4
    if (selection < 1 || selection > std::size(windows)) {
        PRINT("%s: Error! Unknow remap CR selected\n", __func__);
        reg_write(pAd, REG_REMAP_2, 0);
        return false;
    }
    const auto &window = windows[selection - 1];
    const u32 before = reg_read(pAd, window.reg);
    reg_write(pAd, window.reg, address);
    const u32 accepted = reg_read(pAd, window.reg), offset = address - accepted;
    const bool covers = offset <= window.last;
    if (covers) {
        PRINT("%s:%s origonal value = 0x%x, remap address = 0x%x,\nnew remap cr value = 0x%x, offset = 0x%x\n",
              __func__, window.name, before, address, accepted, offset);
        LOG(LOG_HW, LOG_OFF, "%s:0x%x = 0x%x\n", __func__, window.base + offset, reg_read(pAd, window.base + offset));
    } else {
        PRINT("%s:Exceed %s remap range(offset: 0x%x > mask: 0x%x)!!\n", __func__, window.name, offset, window.last);
    }
    reg_write(pAd, window.reg, before);
    return covers;
}

constexpr PRIV_CMD_ENTRY kSet[] = {
    {"tssi_enable", set_tssi_enable},
    {"ThermalReCalMode", set_thermal_recal_mode},
    {"TmrCal", SetTmrCalProc},
    {"Lp", Set_Lp_Proc},
    {"rdg", set_manual_rdg},
    {"recover_lmac", set_recover_lmac},
    {"dump_remap_cr", dump_remap_cr_content},
};

} // namespace

const COMMAND_FILE recovery_cmds{.set = kSet};
