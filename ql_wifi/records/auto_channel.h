// Data of the automatic channel selection: its state, the measurements of each channel, and the BSSs that were received
// there.
#pragma once

#include "ql_wifi/records/channel.h"
#include "ql_wifi/records/frame.h"
#include "ql_wifi/records/state_machine.h"
#include "ql_wifi/records/task.h"

enum : u32 { // AutoChannelAlg: algorithm of the automatic channel selection
    CHOOSE_ANY = 0,
    CHOOSE_BY_AP_COUNT = 1,
    CHOOSE_BY_FALSE_CCA = 2,
    CHOOSE_BY_BUSY_TIME = 3,
};
enum : u32 { // messages to AUTO_CH_SEL_STATE_MACHINE
    AUTO_CH_SEL_MSG_SCAN_REQ = 0,
    AUTO_CH_SEL_MSG_SCAN_TIMEOUT = 1,
    AUTO_CH_SEL_MSG_SCAN_CNCL = 2,
    AUTO_CH_SEL_MSG_NUM = 3,
};
enum : u32 { AUTO_CH_SEL_ST_IDLE = 0, AUTO_CH_SEL_ST_SCANNING = 1, AUTO_CH_SEL_ST_NUM = 2 };

struct CHANNELINFO { // one channel of the band
    u8 PrimChannel, CenChannel;
    u8 BW;    // BW_*: width of the channel block around CenChannel
    u8 BwCap; // 1: the BSS can use its configured width on this channel
    // 1: the channel must not be selected. Either it is on the configured skip list, or it needs a CAC while the BSSs
    // need a channel at once (BGND_SCAN_CTRL::SelectsForZeroWait).
    u8 SkipList;
    u8 SkipChannel; // 1: SkipList is set for this channel, or for another channel of its block
    u8 Measured;
    u32 Dirty, ApCnt, FalseCCA, chanbusytime;
};

constexpr u32 AUTO_CH_BSS_NUM = 256;

struct BSSINFO {
    u8 Bssid[6], SsidLen;
    char Ssid[32];
    // ExtChOffset: side of the secondary channel. 1: above, 3: below, 255: none.
    u8 Channel, ExtChOffset;
    s8 Rssi;
};

struct AUTO_CH_CTRL {
    CHANNELINFO ChannelInfo[MAX_CHANNEL_ENTRIES];
    u8 ChannelListNum;
    u8 IsABand;
    u16 BssNr;
    BSSINFO BssInfoTab[AUTO_CH_BSS_NUM];
    u8 MeasuredCh;   // channel that is being measured; 0: none
    u32 BusyAtStart; // busy-time counter of the band when the measurement began
    u32 FalseCcaTotal;

    // Data of AUTO_CH_SEL_STATE_MACHINE, which measures one channel after the other.
    u8 ScanChIdx;
    s8 ScanWdevIdx; // index of the interface that requested the scan
    u8 NextChannel; // selected channel to which a channel switch must still be queued; 0: none
    VSMP_TIMER AutoChSelScanTimer;
    STATE_MACHINE_FUNC Func[u32(AUTO_CH_SEL_ST_NUM) * u32(AUTO_CH_SEL_MSG_NUM)];
};

struct ChannelChoice {
    AUTO_CH_CTRL AutoChCtrl;
};
