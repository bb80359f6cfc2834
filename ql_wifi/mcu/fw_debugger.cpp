#include "ql_wifi/mcu/fw_debugger.h"

#include "ql_wifi/chip/ql5290_images.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/os/linux/time.h"

#include <cstring>

#define PRINT(...) LOG(LOG_ANY, LOG_OFF, __VA_ARGS__)

u32 HostAccessFwCr(VSMP_ADAPTER *pAd, u32 address, u32 operation, u32 value)
{
    const RemapWindow window(pAd, RemapWindow::Window1, address);
    if (!window.covers(address)) {
        LOG(LOG_CFG, LOG_OFF, "%s:Exceed remap range(offset: 0x%x > mask: 0x%x)!!", __func__,
            address - reg_read(pAd, REG_REMAP_1), 0x3FFFF);
        return 0;
    }
    if (operation == FW_CR_READ)
        return window.read(address);
    if (operation == FW_CR_WRITE)
        window.write(address, value);
    return 0;
}

static void print_register(VSMP_ADAPTER *pAd, u32 address) { PRINT("0x%x = 0x%x", address, read_cr(pAd, address)); }

// --- commands of the N9's debug probe ---------------------------------------------------------------------------

static constexpr u32 PROBE_STATUS = 0x8206C064, PROBE_COMMAND = 0x8206C068, PROBE_TRIGGER = 0x81040118;
// Registers for the arguments of a debug probe command. Afterwards, PROBE_ARG_0 contains the command's first result.
static constexpr u32 PROBE_ARG_0 = 0x8206C06C, PROBE_ARG_1 = 0x8206C070;
static constexpr u32 STATUS_DONE_COUNT = 0xF, STATUS_EXCEPTION = 1 << 8, STATUS_ASSERT = 1 << 10;
static constexpr u32 LONGEST_COMMAND_MS = 1000;

enum : u32 { // some commands of the debug probe in the chip's processor N9; di_cmds lists all of them
    DI_READ_BYTE = 0x1001,
    DI_READ_WORD = 0x1003,
    DI_ENABLE = 0x1101,
    DI_HW_BREAKPOINT = 0x1103,
    DI_CONTINUE = 0x1107,
    DI_SINGLE_STEP = 0x1108,
    DI_STOP = 0x1109,
    DI_GET_CR = 0x110A,
    DI_SET_CR = 0x110B,
};

struct DI_CMD {
    u32 code;
    const char *keyword; // null: only the code of the command is known
    u8 args, results;
    // True: a write to PROBE_TRIGGER starts the command. False: the write of its code to PROBE_COMMAND starts it.
    bool trigger;
    const char *help;
};

static constexpr DI_CMD di_cmds[] = {
    {0x1001, "rb", 1, 1, false, "\t\t\t-- read address(half-byte)"},
    {0x1002, "rh", 1, 1, false, "\t\t\t-- read address(half-word)"},
    {0x1003, "rw", 1, 1, false, "\t\t\t-- read address(word)"},
    {0x1004, "wb", 2, 0, false, "\t\t\t-- write address(half-byte)"},
    {0x1005, "wh", 2, 0, false, "\t\t\t-- write address(half-word)"},
    {0x1006, "ww", 2, 0, false, "\t\t\t-- write address(word)"},
    {0x1007},
    {0x1101, "enable", 0, 0, true, "\t\t\t-- enable fdb"},
    {0x1102},
    {0x1103, "hb", 2, 0, true, "<index> <addr>\t\t-- set hardware breakpoint"},
    {0x1104, "d", 1, 0, false, "<index>\t\t\t-- delect breakpoint"},
    {0x1105, "en", 1, 0, false, "<index>\t\t-- enable breakpoint"},
    {0x1106, "dis", 1, 0, false, "<index>\t\t-- disable breakpoint"},
    {0x1107, "c", 0, 0, false, "\t\t\t-- continue"},
    {0x1108, "si", 0, 0, false, "\t\t\t-- single step"},
    {0x1109, "stop", 0, 0, true, "\t\t\t-- stop request"},
    {0x110A, "get", 1, 1, false, "<CR name>\t\t-- read MCU register"},
    {0x110B, "set", 2, 0, false, "<CR name> <value>\t-- set MCU register"},
    {0x110C, "dump", 0, 0, false, "\t\t\t-- dump call trace"},
    {0x110D},
    {0x110E},
    {0x110F},
    {0x1110},
    {0x1111},
    {0x1112},
    {0x1113},
    {0x1114},
    {0x1115},
    {0x1116},
    {0x1117},
    {0x1118},
    {0x1119, "call", 2, 1, false, "<addr> <arg0>\t-- function call with a argument"},
    {0x1201},
    {0x1202},
    {0x1F01, "test", 0, 0, true, "\t\t\t-- enter infinite loop"},
    {0x1F02, "info", 0, 0, false, "\t\t\t-- breakpoint info"},
};

struct CR_NAME {
    const char *name;
    u32 number;
};
static constexpr CR_NAME cr_mapping[] = {
    {"PC", 0},  {"PSW", 1}, {"R28", 2}, {"R29", 3},  {"R30", 4},    {"R15", 5}, {"R3", 6},
    {"R4", 7},  {"R5", 8},  {"R6", 9},  {"R7", 10},  {"R8", 11},    {"R9", 12}, {"R10", 13},
    {"R0", 14}, {"R1", 15}, {"R2", 16}, {"R31", 17}, {"ITYPE", 31},
};

static u32 n9_register_number(const char *name)
{
    for (const CR_NAME &cr : cr_mapping)
        if (name && std::strcmp(cr.name, name) == 0)
            return cr.number;
    return 0;
}

static struct {
    u32 cmd_done_cnt; // number of commands that the probe has completed, modulo 16
    u32 di_cmd_num;   // size of di_cmds; 0 until n9_dump() has read cmd_done_cnt, so that no command is sent before
    // True: the probe did not answer. debug_probe_cmd() sends no more commands until the next n9_dump() or
    // intern_debug_probe_cmd_call(). fdb_enable() sends its commands in any case.
    bool silent;
} fdb;

static bool wait_until_probe_is_done(VSMP_ADAPTER *pAd)
{
    const u32 next = (fdb.cmd_done_cnt + 1) & STATUS_DONE_COUNT;
    if (!poll_until(LONGEST_COMMAND_MS, [=] { return (read_cr(pAd, PROBE_STATUS) & STATUS_DONE_COUNT) == next; }))
        return false;
    fdb.cmd_done_cnt = next;
    return true;
}

// Runs a command of the debug probe. Returns the command's first result, or 0 if it has none or the probe does not
// answer.
static u32 debug_probe_cmd(VSMP_ADAPTER *pAd, u32 code, u32 arg0 = 0, u32 arg1 = 0)
{
    const DI_CMD *cmd = di_cmds, *end = di_cmds + fdb.di_cmd_num;
    while (cmd != end && cmd->code != code)
        cmd++;
    if (cmd == end || fdb.silent)
        return 0;

    if (cmd->args > 0)
        write_cr(pAd, PROBE_ARG_0, arg0);
    if (cmd->args > 1)
        write_cr(pAd, PROBE_ARG_1, arg1);
    write_cr(pAd, PROBE_COMMAND, code);
    if (cmd->trigger)
        write_cr(pAd, PROBE_TRIGGER, 1);
    fdb.silent = !wait_until_probe_is_done(pAd);
    return cmd->results && !fdb.silent ? read_cr(pAd, PROBE_ARG_0) : 0;
}

static u32 read_n9_register(VSMP_ADAPTER *pAd, const char *name)
{
    return debug_probe_cmd(pAd, DI_GET_CR, n9_register_number(name));
}

u32 intern_debug_probe_cmd_call(VSMP_ADAPTER *pAd, u32 code, const char *arg0, const char *arg1)
{
    const auto number = [](const char *text) { return text ? u32(os_str_tol(text, nullptr, 16)) : 0; };
    const bool by_name = code == DI_GET_CR || code == DI_SET_CR;
    fdb.silent = false;
    const u32 result = debug_probe_cmd(pAd, code, by_name ? n9_register_number(arg0) : number(arg0), number(arg1));
    return code == DI_SINGLE_STEP ? read_n9_register(pAd, "PC") : result;
}

void fdb_enable(VSMP_ADAPTER *pAd)
{
    constexpr u32 settle_ms = 100, idle_loop = 0x2860;
    const auto start = [pAd](u32 code) {
        write_cr(pAd, PROBE_COMMAND, code);
        write_cr(pAd, PROBE_TRIGGER, 1);
        msleep(settle_ms);
        read_cr(pAd, PROBE_STATUS);
    };
    PRINT("%s()", __func__);
    start(DI_ENABLE);
    start(DI_ENABLE);
    write_cr(pAd, PROBE_ARG_0, 0);
    write_cr(pAd, PROBE_ARG_1, idle_loop);
    start(DI_HW_BREAKPOINT);
}

// --- dump of the N9 ---------------------------------------------------------------------------------------------

// Prints the registers and the stack of the chip's processor N9, as a script for a debugger on another machine.
static void dump_call_trace(VSMP_ADAPTER *pAd)
{
    constexpr const char *names[] = {"R28", "R29", "R30", "R15", "R3", "R4", "R5",  "R6",  "R7",
                                     "R8",  "R9",  "R10", "R0",  "R1", "R2", "R31", "PSW", "PC"};
    constexpr u32 stack_words = 100;
    for (const char *name : names) {
        const u32 value = read_n9_register(pAd, name);
        if (fdb.silent)
            return;
        PRINT("[T32] R.S %s 0x%x", name, value);
    }
    const u32 stack = read_n9_register(pAd, "R31");
    for (u32 i = 0; i < stack_words; i++) {
        const u32 address = stack + 4 * i, word = debug_probe_cmd(pAd, DI_READ_WORD, address);
        if (fdb.silent)
            return;
        PRINT("[T32] D.S D:0x%x %%LE %%LONG 0x%x", address, word);
    }
}

static void stop_n9_and_dump_exception(VSMP_ADAPTER *pAd, u32 status)
{
    const auto print = [pAd](const char *text, u32 code, u32 address) {
        const u32 value = debug_probe_cmd(pAd, code, address);
        if (!fdb.silent)
            PRINT(text, value);
    };
    PRINT("ASSERT: %d", status & STATUS_ASSERT ? 1 : 0);
    PRINT("EXCEPTION: %d", status & STATUS_EXCEPTION ? 1 : 0);
    debug_probe_cmd(pAd, DI_STOP);
    if (status & STATUS_ASSERT)
        print("exp_assert_state = 0x%x", DI_READ_BYTE, 0x02090667);
    if (status & STATUS_EXCEPTION)
        print("exception_entry = 0x%x", DI_READ_WORD, 0x0209A460);
}

static void sample_n9_program_counter(VSMP_ADAPTER *pAd)
{
    constexpr u32 idle = 0xA1C;
    PRINT("get PC 10 times");
    for (u32 i = 0; i < 10 && !fdb.silent; i++) {
        const u32 pc = read_n9_register(pAd, "PC");
        if (fdb.silent)
            return;
        PRINT("PC = 0x%x", pc);
        if (pc == idle)
            return;
        debug_probe_cmd(pAd, DI_CONTINUE);
        msleep(50);
        debug_probe_cmd(pAd, DI_STOP);
        msleep(20);
    }
}

static void dump_error_recovery(VSMP_ADAPTER *pAd)
{
    PRINT("============== SER dump (symbol ver. CL#160476) =============");
    PRINT("SER_TRIGGER_REASON = 0x%x", read_cr(pAd, 0x80000204));
    PRINT("PSE_SPARE_DUMMY_CR1 = 0x%x", read_cr(pAd, 0x820681E4));
    PRINT("PSE_SPARE_DUMMY_CR2 = 0x%x", read_cr(pAd, 0x820681E8));
    PRINT("PSE_SPARE_DUMMY_CR3 = 0x%x", read_cr(pAd, 0x820682E8));
    for (const FwSymbol *symbol = symbol_map; symbol->name; symbol++) {
        const u32 value = debug_probe_cmd(pAd, DI_READ_WORD, u32(os_str_tol(symbol->address, nullptr, 16)));
        if (fdb.silent)
            break;
        PRINT("%s(%s) = 0x%x", symbol->name, symbol->address, value);
    }
    PRINT("============== SER dump end=============");
}

void n9_dump(VSMP_ADAPTER *pAd, const char *)
{
    const u32 status = read_cr(pAd, PROBE_STATUS);
    fdb = {.cmd_done_cnt = status & STATUS_DONE_COUNT, .di_cmd_num = std::size(di_cmds), .silent = false};
    PRINT("============== N9 dump =============");
    stop_n9_and_dump_exception(pAd, status);
    PRINT("call trace:");
    dump_call_trace(pAd);
    sample_n9_program_counter(pAd);
    PRINT("============== N9 dump end =============");
    dump_error_recovery(pAd);
}

bool show_fdb_n9_log(VSMP_ADAPTER *pAd, const char *text)
{
    n9_dump(pAd, text);
    return true;
}

// --- commands of the debugger itself ----------------------------------------------------------------------------

static void print_fdb_help(VSMP_ADAPTER *)
{
    for (const DI_CMD &cmd : di_cmds)
        if (cmd.keyword)
            PRINT("./fdb %s %s", cmd.keyword, cmd.help);
}

static constexpr struct {
    const char *keyword;
    void (*run)(VSMP_ADAPTER *);
} intern_cmds[] = {{"bt", dump_call_trace}, {"help", print_fdb_help}};

void intern_cmd(VSMP_ADAPTER *pAd, const char *keyword)
{
    for (const auto &cmd : intern_cmds)
        if (std::strcmp(cmd.keyword, keyword) == 0)
            cmd.run(pAd);
}

// --- dump of the CR4 --------------------------------------------------------------------------------------------

static u32 cr4_cmd(VSMP_ADAPTER *pAd, u32 index)
{
    constexpr u32 command = 0x82000208, doorbell = 0x820400C0, result = 0x8200020C;
    write_cr(pAd, command, index);
    write_cr(pAd, doorbell, 16);
    msleep(50);
    const u32 answer = read_cr(pAd, result);
    write_cr(pAd, result, 0);
    return answer;
}

struct DUMP_STEP {
    enum : u8 { REGISTERS, QUESTIONS } kind;
    u32 first, count; // address of the first register, or number of the first query
    const char *heading = nullptr;
};
static constexpr auto REGISTERS = DUMP_STEP::REGISTERS, QUESTIONS = DUMP_STEP::QUESTIONS;

static constexpr DUMP_STEP kCr4Dump[] = {
    {REGISTERS, 0x82000200, 1, "CR4 HeartBeat and system info Status CR"},
    {QUESTIONS, 0xFFFFFFFF, 1},
    {QUESTIONS, 0xFFFFFFFF, 1},
    {REGISTERS, 0x82000200, 1},
    {QUESTIONS, 512, 2, "Task and PC related: read three time to comfirm"},
    {QUESTIONS, 256, 5},
    {QUESTIONS, 550, 1},
    {QUESTIONS, 512, 2},
    {QUESTIONS, 256, 5},
    {QUESTIONS, 550, 1},
    {QUESTIONS, 512, 2},
    {QUESTIONS, 256, 5},
    {QUESTIONS, 550, 1},
    {QUESTIONS, 1, 1, "Packet monitor related"},
    {QUESTIONS, 4, 2},
    {QUESTIONS, 552, 2, "Exception related"},
    {QUESTIONS, 560, 1},
    {QUESTIONS, 528, 4, "SER related"},
    {QUESTIONS, 533, 1},
    {REGISTERS, 0x82040070, 1, "CR4 Intr Status CR"},
    {REGISTERS, 0x820400E0, 1},
    {REGISTERS, 0x50000208, 1, "PDMA0 related"},
    {REGISTERS, 0x50000300, 16},
    {REGISTERS, 0x50000400, 8},
    {REGISTERS, 0x820B0000, 16, "PDMA1 related"},
    {REGISTERS, 0x820B0100, 8},
    {REGISTERS, 0x820B0204, 1},
    {REGISTERS, 0x820B0000, 16, "PDMA1 related"},
    {REGISTERS, 0x820B0100, 8},
    {REGISTERS, 0x820B0204, 1},
    {REGISTERS, 0x820C0000, 16, "PDMA2 related"},
    {REGISTERS, 0x820C0100, 8},
    {REGISTERS, 0x820C0204, 1},
    {REGISTERS, 0, 0, "PDMA1/2 RX pause Threshold"},
};

static void run_dump_step(VSMP_ADAPTER *pAd, const DUMP_STEP &step)
{
    if (step.heading)
        PRINT(step.heading);
    for (u32 i = 0; i < step.count; i++) {
        if (step.kind == REGISTERS)
            print_register(pAd, step.first + 4 * i);
        else
            PRINT("cmd = 0x%x, return = 0x%x", step.first + i, cr4_cmd(pAd, step.first + i));
    }
}

void cr4_dump(VSMP_ADAPTER *pAd)
{
    PRINT("============== cr4 dump start=============");
    for (const DUMP_STEP &step : kCr4Dump)
        run_dump_step(pAd, step);
    PRINT("============== cr4 dump end=============");
}

bool show_fdb_cr4_log(VSMP_ADAPTER *pAd, const char *)
{
    cr4_dump(pAd);
    PdmaCRDump(pAd);
    return true;
}

// --- dump of the DMA engines ------------------------------------------------------------------------------------

struct PDMA {
    const char *info_title, *cr_title;
    u32 global_cfg, tx_rings, rx_rings;
};
static constexpr PDMA kPdma[] = {
    {"Dump PDMA0 ", "Dump PDMA0", 0x50000208, 0x50000300, 0x50000400},
    {"Dump PDMA1 ", "Dump PDMA1", 0x820B0204, 0x820B0000, 0x820B0100},
    {"Dump PDMA2 ", "Dump PDMA2", 0x820C0204, 0x820C0000, 0x820C0100},
};
static constexpr u32 PDMA_TX_RINGS = 4, PDMA_RX_RINGS = 2;

struct RING_STATE {
    s32 max, cpu, dma;
};
static RING_STATE read_dma_ring_state(VSMP_ADAPTER *pAd, u32 rings, u32 number)
{
    const auto word = [=](u32 at) { return s32(read_cr(pAd, rings + 16 * number + at)); };
    return {word(4), word(8), word(12)};
}

static void print_dma_rings(VSMP_ADAPTER *pAd, const PDMA &pdma)
{
    PRINT(pdma.info_title);
    PRINT("[PDMA Global Cfg]0x%x=0x%x", pdma.global_cfg, read_cr(pAd, pdma.global_cfg));
    for (u32 i = 0; i < PDMA_TX_RINGS; i++) {
        const auto [max, cpu, dma] = read_dma_ring_state(pAd, pdma.tx_rings, i);
        PRINT("[Tx Ring%d][M:%4d,C:%4d,D:%4d] Num = %d,Is full=%d", i, max, cpu, dma, PdmaGetTxRingNum(max, cpu, dma),
              PdmaIsTxRingFull(max, cpu, dma));
    }
    for (u32 i = 0; i < PDMA_RX_RINGS; i++) {
        const auto [max, cpu, dma] = read_dma_ring_state(pAd, pdma.rx_rings, i);
        PRINT("[Rx Ring%d][M:%4d,C:%4d,D:%4d] Num = %d,Is full=%d", i, max, cpu, dma, PdmaGetRxRingNum(max, cpu, dma),
              PdmaIsRxRingFull(max, cpu, dma));
    }
}

void PdmaInfoDump(VSMP_ADAPTER *pAd)
{
    constexpr u32 irq_mask = 0x82040070, irq_status = 0x820400E0;
    for (const PDMA &pdma : kPdma)
        print_dma_rings(pAd, pdma);
    PRINT("[IRQ Mask]0x%x=0x%x", irq_mask, read_cr(pAd, irq_mask));
    PRINT("[IRQ_ASTA]0x%x=0x%x", irq_status, read_cr(pAd, irq_status));
}

static void print_dma_debug_values(VSMP_ADAPTER *pAd)
{
    constexpr u32 select = 0x50000244, shown = 0x50000248;
    for (u32 what = 0x00800000; what <= 0x1F800000; what += 0x01000000) {
        write_cr(pAd, select, what);
        PRINT("0x%x[0x%08x]=0x%x", shown, what, read_cr(pAd, shown));
    }
}

static void print_dma_ring_use(VSMP_ADAPTER *pAd, const PDMA &pdma)
{
    for (u32 i = 0; i < PDMA_TX_RINGS; i++) {
        const auto [max, cpu, dma] = read_dma_ring_state(pAd, pdma.tx_rings, i);
        PRINT("Tx Ring[%d] Num = %d,Is full=%d", i, PdmaGetTxRingNum(max, cpu, dma), PdmaIsTxRingFull(max, cpu, dma));
    }
    for (u32 i = 0; i < PDMA_RX_RINGS; i++) {
        const auto [max, cpu, dma] = read_dma_ring_state(pAd, pdma.rx_rings, i);
        PRINT("Rx Ring[%d] Num = %d, Is full=%d", i, PdmaGetRxRingNum(max, cpu, dma), PdmaIsRxRingFull(max, cpu, dma));
    }
}

void PdmaCRDump(VSMP_ADAPTER *pAd)
{
    for (const PDMA &pdma : kPdma) {
        PRINT(pdma.cr_title);
        if (&pdma == kPdma) {
            PRINT("0x%x=0x%x", pdma.global_cfg, read_cr(pAd, pdma.global_cfg));
            print_dma_debug_values(pAd);
        }
        print_dma_ring_use(pAd, pdma);
    }
    PdmaInfoDump(pAd);
}
