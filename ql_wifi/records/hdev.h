// The bands of a card, and the resources of the chip that their interfaces use: own MAC addresses (OMAC), WMM sets and
// entries of the station table (WCIDs).
#pragma once

#include "ql_wifi/records/lists.h"
#include "ql_wifi/records/qload.h"

struct VSMP_ADAPTER;
struct HDEV_CFG;

constexpr u32 HDEV_BAND_NUM = 2;
constexpr u32 HDEV_OBJ_NUM = 18;
constexpr u32 HDEV_DEFAULT_MAX_STA_NUM = 75;
constexpr u32 WTC_ENTRY_NUM = 128; // number of entries in the chip's station table
constexpr u32 WMM_SET_NUM = 4;
constexpr u32 WMM_QUE_NUM = 4;

enum : u8 { RF_CAP_2G = 1, RF_CAP_5G = 2 };
enum : u8 { RADIO_STAT_ON = 1, RADIO_STAT_OFF = 2 };
enum : u8 { EXT_CHA_NONE = 0, EXT_CHA_ABOVE = 1, EXT_CHA_BELOW = 3, EXT_CHA_UNASSIGNED = 15 };

// EDCA parameters of an interface, or one of the chip's WMM sets. The arrays have the order BE, BK, VI, VO.
struct EDCA_SET {
    u8 bValid;
    // 1: the access point that sent these parameters in its beacon supports U-APSD. Nothing reads this field.
    u8 bAPSDCapable;
    u8 reserved[4];
    u8 ParamSetCount;
    u8 Aifsn[4], Cwmin[4], Cwmax[4];
    u16 Txop[4]; // units of 32 us
    u8 Acm[4];
    u8 BandIdx;
    u8 WmmSet; // index of the chip's WMM set
    u8 RfCnt;  // number of interfaces that use this WMM set
};

struct HDEV_RADIO_CTRL {
    u8 BandIdx;
    u8 CurStat; // RADIO_STAT_*
    u8 PhyMode;
    u8 Channel, Channel2, CentralCh;
    // 0: Channel is only a default. The next BSS that comes up with a channel of its own replaces this default.
    u8 IsChannelSet;
    u8 Bw;
    u8 ExtCha;
    u8 IsBfCap; // 1: this band has the chip's beamforming and MU-MIMO engines, which serve one band at a time
    u8 GreenAPActive;
};

struct HDEV_PHY_CTRL {
    u8 RfCap;
    QLOAD_CTRL QloadCtrl;
    HDEV_RADIO_CTRL RadioCtrl;
};

struct HDEV {
    u32 HdevIdx;
    HDEV_RADIO_CTRL *pRadioCtrl;
    ListLink DevObjList;
    u8 ObjNum;
    HDEV_CFG *pHdevCfg;
};

struct HD_REPT_ENRTY { // a repeater client, listed in the HDEV_OBJ of its client link
    u8 CliIdx, ReptOmacIdx;
    ListLink list;
};

struct HDEV_OBJ {
    u8 ObjIdx; // the interface's index in wdev_list
    u8 Type;   // low byte of the interface's WDEV_TYPE_*
    u8 OmacIdx;
    u8 WmmIdx;
    u8 bWmmAcquired; // 1: the interface uses the chip's WMM set with the index WmmIdx
    HDEV *pHdev;
    ListLink ReptList;
    ListLink list; // links the interfaces of a band (HDEV::DevObjList)
    u8 RefCnt;     // number of repeater clients in ReptList
    SpinLock RefCntLock;
};

enum : u8 { WTC_STATE_FREE = 0, WTC_STATE_SW = 1, WTC_STATE_HW = 2, WTC_STATE_RELEASE_PENDING = 3 };

struct WTC_ENTRY {
    u8 State; // WTC_STATE_*
    u8 LinkToOmacIdx;
    u8 LinkToWdevType; // low byte of the interface's WDEV_TYPE_*
    u8 Wcid;
};

struct WTC_CTRL {
    // Both fields contain the same WCID, which divides the station table. Stations and root access points get the
    // lowest free WCID below this limit. Group keys get the highest free WCID, down to this limit.
    u8 MaxUcastEntryNum, MinMcastWcid;
    u8 McastWaiting; // number of callers that wait until the chip releases the WCID of a group key
    WTC_ENTRY Entry[WTC_ENTRY_NUM];
    Completion McastWaitDone;
    SpinLock lock; // taken with BhLock
};

struct HDEV_CFG {
    HDEV Hdev[HDEV_BAND_NUM];
    HDEV_PHY_CTRL PhyCtrl[HDEV_BAND_NUM];
    EDCA_SET *pWmmSet;
    // Bit n: own MAC address n is in use. Bit 0 belongs to the main BSS. The addresses of the other BSSs and of
    // repeater clients have no bit here.
    u32 OmacBitmap;
    u32 ReptOmacBitmap; // bit n: the own MAC address of repeater client n is in use
    WTC_CTRL WcidCtrl;
    u8 BandNum;                   // number of bands that run at the same time
    HDEV_OBJ *pObj[HDEV_OBJ_NUM]; // index: the interface's index in wdev_list. Null: the interface has no band
    HDEV_OBJ Obj[HDEV_OBJ_NUM];
    VSMP_ADAPTER *pAd;
};

enum : u8 {
    BAND_CTRL_TYPE_WMM = 0,
    BAND_CTRL_TYPE_MGMT = 1,
    BAND_CTRL_TYPE_BSS = 2,
    BAND_CTRL_TYPE_MBSS = 3,
    BAND_CTRL_TYPE_REPEATER = 4,
    BAND_CTRL_TYPE_MU = 5,
    BAND_CTRL_TYPE_BF = 6,
    BAND_CTRL_TYPE_PTA = 7,
};
struct BAND_CTRL_ENTRY {
    u8 Type, Index, BandIdx;
};
constexpr u32 BAND_CTRL_ENTRY_NUM = 64;
struct DBDC_BAND_CTRL { // assignment of the chip's units (BAND_CTRL_TYPE_*) to the bands
    u8 DbdcEnable;
    u32 TotalNum; // number of used elements of Entry
    BAND_CTRL_ENTRY Entry[BAND_CTRL_ENTRY_NUM];
};

struct HardwareResources {
    HDEV_CFG *pHdevCfg;
};
