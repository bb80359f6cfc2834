// The chip's station table (WTBL). Each station has an entry of 256 bytes, which are 64 words in the register window.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

constexpr u32 WTBL_WORD_NUM = 46; // number of words that the host reads of an entry

struct WTBL_ENTRY { // the host's copy of an entry
    u8 wtbl_idx;
    u32 words[WTBL_WORD_NUM];
    u32 wtbl_addr; // address of word 0 in the register window
};

void ql_hw_tb_init(VSMP_ADAPTER *, u8 init);

// Finds the address of an entry, without reading its words. Returns true, or false while the table is not initialized.
// For a WLAN index behind the end of the table, finds the last entry.
bool ql_wtbl_get_entry234(VSMP_ADAPTER *, u8 wlan_idx, WTBL_ENTRY *);

void dump_wtbl_info(VSMP_ADAPTER *, u8 wlan_idx); // WCID_NONE: prints every entry
void dump_wtbl_entry(VSMP_ADAPTER *, const WTBL_ENTRY *);
void dump_wtbl_basic_info(VSMP_ADAPTER *, const u32 *words);
void dump_wtbl_base_info(VSMP_ADAPTER *);
