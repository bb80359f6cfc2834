// The chip's table of stations: 256 bytes for each, 64 words in the register window.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

constexpr u32 WTBL_WORD_NUM = 46; // those that the host reads

struct WTBL_ENTRY { // the host's copy
    u8 wtbl_idx;
    u32 words[WTBL_WORD_NUM];
    u32 wtbl_addr; // of word 0 in the register window
};

int ql_hw_tb_init(VSMP_ADAPTER *, u8 init); // 1

// Where an entry lies; its words are not read. 1, or 0 while the table is not initialised. A WLAN index beyond the
// table takes its last entry.
int ql_wtbl_get_entry234(VSMP_ADAPTER *, u8 wlan_idx, WTBL_ENTRY *);

void dump_wtbl_info(VSMP_ADAPTER *, u8 wlan_idx); // WCID_NONE: every entry
void dump_wtbl_entry(VSMP_ADAPTER *, const WTBL_ENTRY *);
void dump_wtbl_basic_info(VSMP_ADAPTER *, const u32 *words);
void dump_wtbl_base_info(VSMP_ADAPTER *);
