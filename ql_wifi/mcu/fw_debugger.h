// A look at the chip's two processors without their firmware's help: for a firmware that hangs or asserted. It
// waits again and again, so only threads may ask, and one at a time.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int show_fdb_n9_log(VSMP_ADAPTER *, const char *text); // TRUE
int show_fdb_cr4_log(VSMP_ADAPTER *, const char *text);
void n9_dump(VSMP_ADAPTER *, const char *text);
void cr4_dump(VSMP_ADAPTER *);

void fdb_enable(VSMP_ADAPTER *); // arms the N9's probe
// One command of the probe by its code, with hexadecimal arguments or a register name; null where it has none.
u32 intern_debug_probe_cmd_call(VSMP_ADAPTER *, u32 code, const char *arg0, const char *arg1); // its result
void intern_cmd(VSMP_ADAPTER *, const char *keyword);                                          // "bt" or "help"

// A word of the processors' address space, through the window that reaches all of it.
enum : u32 { FW_CR_READ = 0, FW_CR_WRITE = 1 };
u32 HostAccessFwCr(VSMP_ADAPTER *, u32 address, u32 operation, u32 value);
inline u32 read_cr(VSMP_ADAPTER *pAd, u32 address) { return HostAccessFwCr(pAd, address, FW_CR_READ, 0); }
inline void write_cr(VSMP_ADAPTER *pAd, u32 address, u32 value) { HostAccessFwCr(pAd, address, FW_CR_WRITE, value); }

// The DMA engines of the chip, with how much waits in their rings.
void PdmaInfoDump(VSMP_ADAPTER *);
void PdmaCRDump(VSMP_ADAPTER *);
constexpr s32 PdmaGetTxRingNum(s32 max, s32 cpu, s32 dma) { return cpu >= dma ? cpu - dma : max + cpu - dma; }
constexpr s32 PdmaGetRxRingNum(s32 max, s32 cpu, s32 dma) { return cpu < dma ? dma - cpu - 1 : dma + max - cpu - 1; }
constexpr bool PdmaIsTxRingFull(s32 max, s32 cpu, s32 dma) { return PdmaGetTxRingNum(max, cpu, dma) >= max - 1; }
constexpr bool PdmaIsRxRingFull(s32 max, s32 cpu, s32 dma) { return PdmaGetRxRingNum(max, cpu, dma) >= max - 1; }
