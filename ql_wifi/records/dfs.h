// Radar on 5 GHz: what is configured, and how the detectors stand.
#pragma once

#include "ql_wifi/records/state_machine.h"

constexpr u32 DFS_CHANNEL_NUM = 59;

enum : u8 { RD_REGION_CE = 0, RD_REGION_FCC = 1, RD_REGION_JAP = 2, RD_REGION_JAP_W53 = 3, RD_REGION_JAP_W56 = 4 };

enum : u32 { DFS_ST_BEFORE_CAC_END = 0, DFS_ST_IN_SERVICE = 1, DFS_ST_NUM = 3 }; // of DFS_STATE_MACHINE
enum : u32 {
    DFS_MSG_CAC_END_UPDATE = 0, // the channel was listened to long enough
    DFS_MSG_CH_SWITCH_TIMEOUT = 1,
    DFS_MSG_RADAR_DETECT_STOP = 2,
    DFS_MSG_TXTP_HIGH_TO_LOW = 3,
    DFS_MSG_START_AGAIN = 4, // repeats what the firmware refused
    DFS_MSG_NUM = 5,
};

// ZeroWaitState: a channel is checked with the second receive path, while the BSSs serve on another one.
enum : u8 {
    DFS_ZW_IDLE = 0,
    INIT_CAC = 1, // the check is to come
    CAC = 2,
    DFS_OFF_CHNL_CAC_TIMEOUT = 3, // it ran long enough: the BSSs move there
    DFS_ZW_RDD_RESTART = 4,       // the BSSs have moved, and the detector starts again
    DFS_ZW_NEW_CHANNEL = 5,       // radar: another channel was chosen
    DFS_ZW_MBSS_STOP = 6,         // a further BSS starts
};

enum : u8 { // what a detector is told
    RDD_CTRL_STOP = 0,
    RDD_CTRL_START = 1,
    RDD_CTRL_TEST_MODE_A = 2,
    RDD_CTRL_TEST_MODE_B = 3,
    RDD_CTRL_CAC_START = 4, // its band sends nothing until CAC_END or NORMAL_START
    RDD_CTRL_CAC_END = 5,
    RDD_CTRL_NORMAL_START = 6,
    RDD_CTRL_DISABLE_CAL = 7,
    RDD_CTRL_PULSE_MODE = 8,
    RDD_CTRL_PULSE_READ = 9,
    RDD_CTRL_BF_SOUNDING_RECOVERY = 10,
    RDD_CTRL_FALSE_ALARM_PREVENT = 11,
};

struct DFS_CHANNEL {
    u8 Channel;
    u16 NonOccupancy; // seconds left
    u8 Flags;
};

struct DFS_PARAMETERS {
    // Taken from the band before each decision.
    u8 Band0Ch, Band1Ch; // the lower and the upper 80 MHz segment; Band1Ch only for 80+80
    u8 PrimCh, PrimBand;
    u8 Bw; // BW_*
    u8 RDRegion;
    DFS_CHANNEL DfsChannelList[DFS_CHANNEL_NUM];
    u8 ChannelListNum;
    u8 IEEE80211H;
    u8 DfsChBand[2], RadarDetected[2];
    u8 RDMode; // RD_*

    u8 RddTpState;  // 1 suspended for throughput, 2 resumed
    u8 DetRateMode; // detector test: bit 0 and 1
    u8 RddStarted;
    u8 PulseDbgMode;
    u8 dbdc_mode;
    u8 DfsStopWifi; // no usable channel is left
    u8 DfsScanRunning;
    u8 Class2DeauthDisable;
    u8 ZeroWaitState;
    u8 ZeroWaitCacSecond;
    u8 MbssOpening;

    // "DfsEnable" and the keys beside it.
    u8 DfsEnable, DfsCalibration, DfsFalseAlarmPrevent;
    u8 DfsZeroWaitSupport;
    u8 DfsZeroWaitCacTime; // minutes, 255: by channel

    // Work that is repeated each second until it succeeds.
    u8 CacRefused;     // 1: the firmware refused the start or the end of a radar check
    u8 TxStartRefused; // 1 + the band whose data the firmware still holds back after radar; 0: none
    u8 RestartWanted;  // 1: the 5 GHz BSSs have to restart
};

struct RadarDetection {
    DFS_PARAMETERS DfsParameter;
    u16 NonOccupancyByChannel[256]; // by channel: seconds for which radar keeps it closed, for when the region changes
    STATE_MACHINE_FUNC DfsFunc[u32(DFS_ST_NUM) * u32(DFS_MSG_NUM)];
};
