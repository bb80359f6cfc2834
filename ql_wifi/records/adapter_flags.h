// Flags and limits of an adapter.
#pragma once

#include "ql_wifi/os/linux/types.h"

enum : u32 { // bits of VSMP_ADAPTER::Flags; set, cleared and tested atomically
    fVSMP_ADAPTER_INITIALIZED = 0x2,
    fVSMP_ADAPTER_MLME_INITIALIZED = 0x4,
    fVSMP_ADAPTER_TEST_MODE = 0x10, // the factory test mode is on; ate_running() tests this bit
    fVSMP_ADAPTER_HALT_IN_PROGRESS = 0x40,
    fVSMP_ADAPTER_NIC_NOT_EXIST = 0x100,
    fVSMP_ADAPTER_INTERRUPT_ACTIVE = 0x2000,
    fVSMP_ADAPTER_SCAN_IN_PROGRESS = 0x4000,
    fVSMP_ADAPTER_RDG_ACTIVE = 0x100000,
    fVSMP_ADAPTER_DYNAMIC_BE_TXOP = 0x200000, // best-effort frames may be sent in TXOP bursts
    fVSMP_ADAPTER_BURST_MODE = 0x400000,
    fVSMP_ADAPTER_DISABLE_DEQUEUE = 0x800000,
    fVSMP_ADAPTER_MCU_SEND_IN_BAND_CMD = 0x1000000,
    fVSMP_ADAPTER_START_UP = 0x10000000,
    fVSMP_ADAPTER_SUSPEND = 0x20000000,
    fVSMP_ADAPTER_RADIO_OFF = 0x40000000,
    fVSMP_ADAPTER_POLL_IDLE = 0x80000000,

    fVSMP_ADAPTER_GONE = fVSMP_ADAPTER_HALT_IN_PROGRESS | fVSMP_ADAPTER_NIC_NOT_EXIST,
};

enum : u32 {                     // bits of VSMP_ADAPTER::OpStatusFlags
    OP_STATUS_EDCA_SILENT = 0x2, // EDCA parameters are not logged; the driver never sets this flag
    OP_STATUS_BG_PROTECTION = 0x4,
    OP_STATUS_SHORT_SLOT = 0x8, // band 0 uses the short slot time
    OP_STATUS_SHORT_PREAMBLE = 0x10,
    OP_STATUS_DEFAULTS = 0x20, // the configuration defaults were set; never read
    OP_STATUS_WMM = 0x100,
    OP_STATUS_SHORT_SLOT_BAND1 = 0x200,
    OP_STATUS_PCIE_INIT = 0x20000, // never set; cleared when the PCI device is initialized
    OP_STATUS_MEDIA_CONNECTED = 0x200000,
};

enum : u32 { HIF_VSMP = 0, HIF_KWT = 1, HIF_QL = 2 };
enum : u32 { INF_TYPE_PCI = 1, INF_TYPE_PCIE = 5 };
enum : u8 { OPMODE_STA = 0, OPMODE_AP = 1 };

constexpr u32 CHIP_ID_QL5290 = 0x5290;
constexpr u8 CHIP_REV_E3 = 0x10; // low byte of MACVersion; later revisions have higher numbers

constexpr u32 MAX_LEN_OF_MAC_TABLE = 128;
constexpr u32 MAX_LEN_OF_TR_TABLE = 128;
constexpr u32 WDEV_NUM_MAX = 18; // 16 BSSs and 2 client links
constexpr u32 MAX_MBSSID_NUM = 16;
constexpr u32 MAX_APCLI_NUM = 2;
constexpr u32 MAX_LEN_OF_BSS_TABLE = 256;
constexpr u32 SSID_LEN_MAX = 32;
constexpr u8 WCID_NONE = 255; // stands for "no station"; some functions take this value for "all stations"
