// Shows the state of the chip's two processors (N9 and CR4) without the firmware command channel. This works even if
// the firmware hangs or has stopped at an assertion. The functions that dump a processor or use the debug probe sleep:
// only threads may call them, and only one thread at a time.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

bool show_fdb_n9_log(VSMP_ADAPTER *, const char *text); // always returns true, like show_fdb_cr4_log()
bool show_fdb_cr4_log(VSMP_ADAPTER *, const char *text);
void n9_dump(VSMP_ADAPTER *, const char *text);
void cr4_dump(VSMP_ADAPTER *);

void fdb_enable(VSMP_ADAPTER *); // enables the N9's debug probe, and sets a breakpoint in the idle loop
// Runs one command of the N9's debug probe, and returns the command's result. Before the first n9_dump(), does nothing
// and returns 0. code: DI_CMD::code. arg0 and arg1 are hexadecimal numbers, but for a register command, arg0 is the
// name of the register. Pass null for an argument that the command does not have.
u32 intern_debug_probe_cmd_call(VSMP_ADAPTER *, u32 code, const char *arg0, const char *arg1);
// Prints the call trace of the processor N9 (keyword "bt"), or a list of the debug probe's commands ("help").
void intern_cmd(VSMP_ADAPTER *, const char *keyword);

// Reads or writes one word at any address of the processors, through a remap window. operation: FW_CR_*. Returns the
// word that was read. Returns 0 after a write, or if the window can't reach the address.
enum : u32 { FW_CR_READ = 0, FW_CR_WRITE = 1 };
u32 HostAccessFwCr(VSMP_ADAPTER *, u32 address, u32 operation, u32 value);
inline u32 read_cr(VSMP_ADAPTER *pAd, u32 address) { return HostAccessFwCr(pAd, address, FW_CR_READ, 0); }
inline void write_cr(VSMP_ADAPTER *pAd, u32 address, u32 value) { HostAccessFwCr(pAd, address, FW_CR_WRITE, value); }

// PdmaInfoDump() and PdmaCRDump() print registers of the chip's DMA engines, and how many descriptors of each ring are
// in use.
//
// The constexpr functions calculate this number, or whether a ring is full. max: the size of the ring. cpu and dma: the
// ring's CPU index and DMA index.
void PdmaInfoDump(VSMP_ADAPTER *);
void PdmaCRDump(VSMP_ADAPTER *);
constexpr s32 PdmaGetTxRingNum(s32 max, s32 cpu, s32 dma) { return cpu >= dma ? cpu - dma : max + cpu - dma; }
constexpr s32 PdmaGetRxRingNum(s32 max, s32 cpu, s32 dma) { return cpu < dma ? dma - cpu - 1 : dma + max - cpu - 1; }
constexpr bool PdmaIsTxRingFull(s32 max, s32 cpu, s32 dma) { return PdmaGetTxRingNum(max, cpu, dma) >= max - 1; }
constexpr bool PdmaIsRxRingFull(s32 max, s32 cpu, s32 dma) { return PdmaGetRxRingNum(max, cpu, dma) >= max - 1; }
