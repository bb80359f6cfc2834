// Private commands that print MAC registers and the settings that belong to them.
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/mac/mib.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

#define PRINT(...) LOG_PIECE(LOG_CFG, LOG_OFF, __VA_ARGS__)

namespace {

constexpr u32 REG_AC_TXOP_01 = 0x21014;
constexpr u32 AGG_PCR = 0x20A58, AGG_PCR1 = 0x20A5C, AGG_SCR = 0x20AFC;

struct RegisterRow {
    u32 offset;
    u8 lowest_bit, bits;
    const char *text;
    u8 plus = 0;
};

constexpr RegisterRow kTmac[] = {
    {0x21000, 16, 2, "TX Stream = %d\n", 1},
    {0x21000, 22, 1, "TX RIFS Enable = %d\n"},
    {0x21000, 23, 1, "RX RIFS Mode = %d\n"},
    {0x21000, 24, 1, "TXOP TBTT Control = %d\n"},
    {0x21000, 25, 1, "TXOP TBTT Stop Control = %d\n"},
    {0x21000, 26, 1, "TXOP Burst Stop = %d\n"},
    {0x21000, 27, 1, "RDG Mode = %d\n"},
    {0x21000, 29, 1, "RDG Responser Enable = %d\n"},
    {0x21000, 31, 1, "Smoothing = %d\n"},
    {0x21004, 1, 8, "AP Power Save RXPE Off Time(unit 2us) = %d\n"},
    {0x21004, 10, 6, "AP Power Save RXPE On Time(unit 2us) = %d\n"},
    {0x21004, 16, 10, "AP Power Save Halt Time (unit 32us) = %d\n"},
    {0x21004, 28, 1, "AP Power Enable = %d\n"},
    {REG_AC_TXOP_01, 0, 16, "AC0 TXOP = 0x%x (unit: 32us)\n"},
    {REG_AC_TXOP_01, 16, 16, "AC1 TXOP = 0x%x (unit: 32us)\n"},
    {0x21010, 0, 16, "AC2 TXOP = 0x%x (unit: 32us)\n"},
    {0x21010, 16, 16, "AC3 TXOP = 0x%x (unit: 32us)\n"},
    {0x2101C, 0, 16, "AC10 TXOP = 0x%x (unit: 32us)\n"},
    {0x2101C, 16, 16, "AC11 TXOP = 0x%x (unit: 32us)\n"},
    {0x21018, 0, 16, "AC12 TXOP = 0x%x (unit: 32us)\n"},
    {0x21018, 16, 16, "AC13 TXOP = 0x%x (unit: 32us)\n"},
    {0x210A4, 0, 9, "EIFS Time, Band0 (unit: 1us) = %d\n"},
    {0x210A4, 10, 5, "RIFS Time, Band0 (unit: 1us) = %d\n"},
    {0x210A4, 16, 7, "SIFS Time, Band0 (unit: 1us) = %d\n"},
    {0x210A4, 24, 7, "SLOT Time, Band0 (unit: 1us) = %d\n"},
    {0x21074, 0, 9, "EIFS Time, Band1 (unit: 1us) = %d\n"},
    {0x21074, 10, 5, "RIFS Time, Band1 (unit: 1us) = %d\n"},
    {0x21074, 16, 7, "SIFS Time, Band1 (unit: 1us) = %d\n"},
    {0x21074, 24, 7, "SLOT Time, Band1 (unit: 1us) = %d\n"},
    {0x21098, 16, 8, "Aggregation Timeout (unit: 50ns) = 0x%x\n"},
};

constexpr RegisterRow kAgg[] = {
    {AGG_PCR, 16, 1, "MM Protection = %d\n"},
    {AGG_PCR, 17, 1, "GF Protection = %d\n"},
    {AGG_PCR, 19, 1, "Protection Mode = %d\n"},
    {AGG_PCR, 20, 1, "BW40 Protection = %d\n"},
    {AGG_PCR, 21, 1, "RIFS Protection = %d\n"},
    {AGG_PCR, 22, 1, "BW80 Protection = %d\n"},
    {AGG_PCR, 23, 1, "BW160 Protection = %d\n"},
    {AGG_PCR, 24, 5, "ERP Protection = 0x%x\n"},
    {AGG_PCR1, 0, 20, "RTS Threshold(packet length) = 0x%x\n"},
    {AGG_PCR1, 25, 7, "RTS PKT Nums Threshold = %d\n"},
    {0x20A7C, 7, 5, "RTS Retry Count Limit = %d\n"},
    {0x20A7C, 12, 4, "BAR Frame Tx Count Limit = %d\n"},
    {0x20A70, 0, 1, "AMPDU No BA Rule = %d\n"},
    {0x20A70, 1, 1, "AMPDU No BA AR Rule = %d\n"},
    {0x20A70, 20, 6, "BAR Tx Rate = 0x%x\n"},
    {0x20A70, 26, 3, "BAR Tx Mode = 0x%x\n"},
    {0x20A70, 29, 2, "BAR Nsts = %d\n"},
    {0x20A70, 31, 1, "BAR STBC = %d\n"},
};

struct LimitRow { // a register with four limits of one byte each
    u32 offset;
    const char *text;
    u8 first;
};
constexpr LimitRow kLimits[] = {
    {0x20A40, "AC%d Agg limit = %d\n", 0},
    {0x20A44, "AC%d Agg limit = %d\n", 10},
    {0x20A50, "Winsize%d limit = %d\n", 0},
    {0x20A54, "Winsize%d limit = %d\n", 4},
};

void print_registers(const VSMP_ADAPTER *pAd, std::span<const RegisterRow> rows)
{
    for (const RegisterRow &row : rows)
        PRINT(row.text, (reg_read(pAd, row.offset) >> row.lowest_bit & ((1u << row.bits) - 1)) + row.plus);
}

bool ShowPseInfo(VSMP_ADAPTER *pAd, char *)
{
    if (is_ql5290(pAd))
        dump_dmac_pse_info(pAd);
    return true;
}

// The following four commands return false even after they have printed everything, because scripts rely on it.
bool ShowTmacInfo(VSMP_ADAPTER *pAd, char *)
{
    print_registers(pAd, kTmac);
    return false;
}

bool ShowAggInfo(VSMP_ADAPTER *pAd, char *)
{
    print_registers(pAd, kAgg);
    for (const LimitRow &row : kLimits)
        for (u32 i = 0; i < 4; i++)
            PRINT(row.text, row.first + i, reg_read(pAd, row.offset) >> 8 * i & 0x3F);
    return false;
}

bool ShowPseData(VSMP_ADAPTER *pAd, char *arg)
{
    s32 value[2];
    if (!arg || parse_number_list(arg, value, ":") < std::size(value)) {
        PRINT("%s: param = %s not correct\n", __func__, arg ? arg : "");
        PRINT("%s: iwpriv vn0 show psedata=startfid:framenums\n", __func__);
    } else if (is_ql5290(pAd)) {
        dump_dmac_pse_data(pAd, u8(value[0]), u8(value[1]));
    }
    return false;
}

bool show_cca_info(VSMP_ADAPTER *pAd, char *)
{
    constexpr u32 band_view = 0x214E4, result = 0x20224;
    constexpr struct {
        u32 offset, value;
    } probe[] = {{0x2062C, 15}, {0x20214, 31}, {0x20218, 0x06060606}, {0x2024C, 0x1C1C1D1D}};
    for (u32 band = 0; band < 2; band++) {
        reg_update(pAd, band_view, 1u << 31, band == 0 ? 1u << 31 : 0);
        for (u32 i = 0; band == 0 && i < std::size(probe); i++)
            reg_write(pAd, probe[i].offset, probe[i].value);
        const u32 cca = reg_read(pAd, result);
        PRINT("CCA for BAND%d info:\n", band);
        PRINT("-- CCA Prim: %d, SE20: %d, SEC40: %d\n", cca >> 14 & 1, cca >> 6 & 1, cca >> 5 & 1);
    }
    return false;
}

// --- bursts and protection ------------------------------------------------------------------------------------------
bool ShowManualTxOP(VSMP_ADAPTER *pAd, char *)
{
    constexpr u32 manual = 0; // there is no way to set the TXOP manually
    const u32 txop = reg_read(pAd, REG_AC_TXOP_01);
    PRINT("CURRENT: ManualTxOP = %d\n", manual);
    PRINT("       : bEnableTxBurst = %d\n", pAd->CommonCfg.bEnableTxBurst);
    PRINT("       : MacTab.Size = %d\n", pAd->MacTab.Size);
    PRINT("       : RDG_ACTIVE = %d\n", flags_any(&pAd->Flags, fVSMP_ADAPTER_RDG_ACTIVE));
    PRINT("       : AC0 TxOP = 0x%x\n", txop & 0xFFFF);
    PRINT("       : AC1 TxOP = 0x%x\n", txop >> 16);
    return true;
}

bool show_protect_info(VSMP_ADAPTER *pAd, char *)
{
    PRINT("[%s]\n", __func__);
    for (u32 slot = 0; slot < WDEV_NUM_MAX && pAd->wdev_list[slot]; slot++) {
        const WDEV *wdev = pAd->wdev_list[slot];
        PRINT("wdev[%x]: %u NON ERP STA(s) joined, Use_Protection = %x\n", slot, wdev->non_erp_sta,
              nonerp_protection(wdev));
    }
    PRINT(" -Proetction\n  > AGG_PCR 0x%08x\n", reg_read(pAd, AGG_PCR));
    PRINT(" -Proetction ERP PPDU over BW20\n  > AGG_SCR 0x%08x\n", reg_read(pAd, AGG_SCR));
    PRINT(" -RTS Threshold\n  > AGG_PCR1 0x%08x\n", reg_read(pAd, AGG_PCR1));
    return true;
}

constexpr PRIV_CMD_ENTRY kShow[] = {
    {"tmacinfo", ShowTmacInfo},
    {"agginfo", ShowAggInfo},
    {"manual_txop", ShowManualTxOP},
    {"pseinfo", ShowPseInfo},
    {"psedata", ShowPseData, CMD_FOR_ANY, CMD_NEEDS_ADMIN},
    {"protectinfo", show_protect_info},
    {"ccainfo", show_cca_info, CMD_FOR_ANY, CMD_NEEDS_ADMIN}, // changes registers, and doesn't restore them
};

} // namespace

const COMMAND_FILE reg_print_cmds{.show = kShow};
