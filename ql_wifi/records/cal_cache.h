// Calibration results of the radio. They come from the firmware, or from the stored pre-calibration data. After the
// firmware has started again, rlmCalCacheApply() can send the results to it.
#pragma once

#include "ql_wifi/os/linux/types.h"

constexpr u32 CAL_GROUP_NUM = 9; // number of channel groups; each group has its own results

struct TXLPF_CAL_INFO_T {
    le16 reserved0, group_map; // group_map: bit n is set if group[n] contains results
    le32 reserved4;
    u8 group[CAL_GROUP_NUM][24];
};
WIRE_SIZE(TXLPF_CAL_INFO_T, 224);

struct TXIQ_CAL_INFO_T {
    le16 reserved0, group_map;
    u8 group[CAL_GROUP_NUM][144];
};
WIRE_SIZE(TXIQ_CAL_INFO_T, 1300);

struct TXDC_CAL_INFO_T {
    le16 reserved0, group_map;
    u8 group[CAL_GROUP_NUM][144];
};
WIRE_SIZE(TXDC_CAL_INFO_T, 1300);

struct RXFI_CAL_INFO_T {
    le16 reserved0, group_map;
    u8 group[CAL_GROUP_NUM][96];
};
WIRE_SIZE(RXFI_CAL_INFO_T, 868);

struct RXFD_CAL_INFO_T { // calibration results of one channel group
    le16 reserved0, group_map;
    le32 channel_group;
    u8 data[1344];
};
WIRE_SIZE(RXFD_CAL_INFO_T, 1352);

struct RLM_POR_CAL_INFO_T {
    u8 cold_boot, reserved1[3];
};
WIRE_SIZE(RLM_POR_CAL_INFO_T, 4);

enum : u32 { // bits of RLM_CAL_CACHE::done
    CAL_DONE_TXLPF = 0x001,
    CAL_DONE_TXIQ = 0x002,
    CAL_DONE_TXDC = 0x004,
    CAL_DONE_RXFI = 0x008,
    CAL_DONE_RXFD = 0x010, // rxfd[0] contains results; rxfd[1] to rxfd[8] use the next bits
    CAL_DONE_RXFD_ALL = 0x1FF0,
};

struct RLM_CAL_CACHE {
    u32 done; // CAL_DONE_*
    TXLPF_CAL_INFO_T txlpf;
    TXIQ_CAL_INFO_T txiq;
    TXDC_CAL_INFO_T txdc;
    RXFI_CAL_INFO_T rxfi;
    RXFD_CAL_INFO_T rxfd[CAL_GROUP_NUM];
};
static_assert(sizeof(RLM_CAL_CACHE) == 15864);
