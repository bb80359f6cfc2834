// Background scan: the second receive path measures other channels, while the BSSs stay on their channel.
#pragma once

#include "ql_wifi/records/chip.h"
#include "ql_wifi/records/state_machine.h"
#include "ql_wifi/records/task.h"

constexpr u32 BGND_SCAN_CHANNEL_NUM = 59, BGND_SCAN_SKIP_NUM = 25;

enum : u32 { // states of BGND_SCAN_STATE_MACHINE
    BGND_SCAN_STATE_IDLE = 0,
    BGND_SCAN_STATE_RUNNING = 1,
    BGND_SCAN_STATE_ZERO_WAIT = 2,
    BGND_SCAN_STATE_SWITCH_CHANNEL = 3,
    BGND_SCAN_STATE_PARTIAL = 4, // a partial scan waits for its next step
    BGND_SCAN_STATE_NUM = 5,
};
enum : u32 {
    BGND_SCAN_MSG_START = 0,
    BGND_SCAN_MSG_TIMEOUT = 1,
    BGND_SCAN_MSG_CANCEL = 2,
    BGND_SCAN_MSG_SWITCH_CHANNEL = 3,
    BGND_SCAN_MSG_ZERO_WAIT_START = 4,
    BGND_SCAN_MSG_ZERO_WAIT_STOP = 6,
    BGND_SCAN_MSG_WAIT = 8,
    BGND_SCAN_MSG_WAIT_RUNNING = 9,
    BGND_SCAN_MSG_NUM = 10,
};
enum : u8 { // type of a background scan, which BGND_SCAN_MSG_START contains
    BGND_SCAN_NONE = 0,
    BGND_SCAN_PARTIAL = 1, // scans one channel at a time, with pauses, and only while there is little traffic
    BGND_SCAN_FULL = 2,
    BGND_SCAN_AND_SWITCH = 3, // scans all channels, then switches the BSSs to the best channel
};

struct BGND_SCAN_CHANNEL {
    u8 PrimCh, CentCh;
    u8 DFS, Skip;
    // Results of the last scan of this channel. The times are in us. Mdrdy is a number of frames.
    u32 PCCA_TIME, SCCA_TIME, EDCCA_TIME, Band0TxTime, Mdrdy;
};

struct BGND_SCAN_GROUP { // channels with the same centre, which form one wide block
    u8 BestCtrlChannel, CenChannel;
    u32 Max_PCCA_TIME, Min_PCCA_TIME, Band0_Tx_Time;
    u8 SkipGroup;
};

struct BGND_SCAN_CTRL {
    u8 BgndScanSupport;
    u8 IsABand, ScanBW; // ScanBW: BW_*
    u8 ChannelListNum;
    BGND_SCAN_CHANNEL ScanCh[BGND_SCAN_CHANNEL_NUM];
    u8 ScanChannel, ScanCentChannel; // channel that is scanned now or next; 0: no channel is left
    u8 FirstChannel, ChannelIdx;
    u8 GroupNum, BestChannel;
    BGND_SCAN_GROUP Group[BGND_SCAN_CHANNEL_NUM];
    u8 SkipChannelNum, SkipChannel[BGND_SCAN_SKIP_NUM];

    u8 IsRxPathAway;           // 1: the second receive path is on another channel
    Semaphore RxPathSemaphore; // held while a thread uses the second receive path
    VSMP_TIMER DwellTimer, ZeroWaitTimer;
    STATE_MACHINE_FUNC Func[u32(BGND_SCAN_STATE_NUM) * u32(BGND_SCAN_MSG_NUM)];

    u8 ScanType; // BGND_SCAN_*
    // 1: when this scan ends, the BSSs switch to the best channel, unless a client link needs the present channel
    u8 IsSwitchChannel;
    u16 ScanDuration; // time on each channel, ms
    // seconds between two steps of a partial scan, and seconds counted since the last step
    u32 PartialScanInterval, PartialCounter;
    u8 DriverTriggerSupport; // 1: strong noise on the operating channel starts a background scan
    // Noisy: percentage of the channel's idle time that has strong noise. Noise starts a scan only if this value is
    // above NoisyThreshold. Partial scans also start without noise.
    u8 Noisy, NoisyThreshold;
    u32 BusyTimeThreshold;
    // IPIIdleTime: idle time of the channel in the last second, in units of 8 us. Noise starts a scan only if this time
    // is above IPIIdleThreshold.
    u32 IPIIdleTime, IPIIdleThreshold;

    // Channel to which the BSSs switch after its CAC on the second receive path. The field keeps this value after the
    // switch. 0: none.
    u8 ZeroWaitCh;
    // 1: the running channel selection excludes channels that need a CAC, since the BSSs use the result at once.
    u8 SelectsForZeroWait;
    u8 RadarDetected;
    u32 BgnCacTime; // duration of a CAC on the second receive path, ms

    // Beamforming mode of each station, by WCID. BfSwitch() restores the mode when the second receive path returns from
    // another channel. 0: none, 1: implicit, 2: explicit.
    u8 BfState[MAX_LEN_OF_MAC_TABLE];
};

struct BackgroundScan {
    BGND_SCAN_CTRL BgndScanCtrl;
};
