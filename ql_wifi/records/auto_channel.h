// The choice of a channel: what was measured on each, and which BSSs were heard there.
#pragma once

#include "ql_wifi/records/channel.h"
#include "ql_wifi/records/frame.h"
#include "ql_wifi/records/state_machine.h"
#include "ql_wifi/records/task.h"

enum : u32 { // AutoChannelAlg; higher values: by busy time, too
    CHOOSE_ANY = 0,
    CHOOSE_BY_AP_COUNT = 1,
    CHOOSE_BY_FALSE_CCA = 2,
    CHOOSE_BY_BUSY_TIME = 3,
};
enum : u32 { // of AUTO_CH_SEL_STATE_MACHINE
    AUTO_CH_SEL_MSG_SCAN_REQ = 0,
    AUTO_CH_SEL_MSG_SCAN_TIMEOUT = 1,
    AUTO_CH_SEL_MSG_SCAN_CNCL = 2,
    AUTO_CH_SEL_MSG_NUM = 3,
};
enum : u32 { AUTO_CH_SEL_ST_IDLE = 0, AUTO_CH_SEL_ST_SCANNING = 1, AUTO_CH_SEL_ST_NUM = 2 };

struct CHANNELINFO { // a channel of the band, in the order of the channel list
    u8 PrimChannel, CenChannel;
    u8 BW;          // BW_*: of the block around CenChannel
    u8 BwCap;       // all of that block may be used
    u8 SkipList;    // 1: not to be chosen, by configuration or because radar was heard
    u8 SkipChannel; // the same for any channel of its block
    u8 Measured;
    u32 Dirty, ApCnt, FalseCCA, chanbusytime;
};

constexpr u32 AUTO_CH_BSS_NUM = 256;

struct BSSINFO {
    u8 Bssid[6], SsidLen;
    char Ssid[32];
    u8 Channel, ExtChOffset; // 1: its secondary channel is above, 3: below, 255: it has none
    s8 Rssi;
};

struct AUTO_CH_CTRL {
    CHANNELINFO ChannelInfo[MAX_CHANNEL_ENTRIES];
    u8 ChannelListNum;
    u8 IsABand;
    u16 BssNr;
    BSSINFO BssInfoTab[AUTO_CH_BSS_NUM];
    u8 MeasuredCh;   // 0: none
    u32 BusyAtStart; // the band's busy total when its measurement began
    u32 FalseCcaTotal;

    // The machine that goes from channel to channel.
    u8 ScanChIdx;
    s8 ScanWdevIdx;     // the interface for which the scan was asked
    u8 NextChannel;     // chosen, and not moved to yet; 0: none
    u8 ScanInterrupted; // 1: a restart of the BSSs has interrupted the scan, which begins again
    VSMP_TIMER AutoChSelScanTimer;
    STATE_MACHINE_FUNC Func[u32(AUTO_CH_SEL_ST_NUM) * u32(AUTO_CH_SEL_MSG_NUM)];
};

struct ChannelChoice {
    AUTO_CH_CTRL AutoChCtrl;
};
