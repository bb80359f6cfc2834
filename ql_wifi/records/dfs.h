// DFS (radar detection on 5 GHz): its settings, the state of the radar detectors, and the channels that radar has
// closed.
#pragma once

#include "ql_wifi/records/state_machine.h"

constexpr u32 DFS_CHANNEL_NUM = 59;

enum : u8 { RD_REGION_CE = 0, RD_REGION_FCC = 1, RD_REGION_JAP = 2, RD_REGION_JAP_W53 = 3, RD_REGION_JAP_W56 = 4 };

enum : u32 { DFS_ST_BEFORE_CAC_END = 0, DFS_ST_IN_SERVICE = 1, DFS_ST_NUM = 3 }; // states of DFS_STATE_MACHINE
enum : u32 {
    DFS_MSG_CAC_END_UPDATE = 0, // the channel availability check (CAC) has ended
    DFS_MSG_CH_SWITCH_TIMEOUT = 1,
    DFS_MSG_RADAR_DETECT_STOP = 2,
    DFS_MSG_TXTP_HIGH_TO_LOW = 3,
    DFS_MSG_START_AGAIN = 4, // sends commands again that the firmware refused
    DFS_MSG_NUM = 5,
};

// ZeroWaitState: the state of a zero-wait CAC. The second receive path checks a channel for radar while the BSSs use
// another channel.
enum : u8 {
    DFS_ZW_IDLE = 0,
    INIT_CAC = 1, // the CAC has not started yet
    CAC = 2,
    DFS_OFF_CHNL_CAC_TIMEOUT = 3, // the CAC has passed, and the BSSs switch to the channel
    DFS_ZW_RDD_RESTART = 4,       // the BSSs use the channel, and its radar detector has started again
    DFS_ZW_NEW_CHANNEL = 5,       // radar was detected, and another channel is chosen
    DFS_ZW_MBSS_STOP = 6,         // the CAC pauses while another BSS starts
};

enum : u8 { // commands to a radar detector
    RDD_CTRL_STOP = 0,
    RDD_CTRL_START = 1,
    RDD_CTRL_TEST_MODE_A = 2,
    RDD_CTRL_TEST_MODE_B = 3,
    RDD_CTRL_CAC_START = 4, // the detector's band sends nothing until CAC_END or NORMAL_START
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
    u16 NonOccupancy; // seconds until the channel may be used again
    u8 Flags;
};

struct DFS_PARAMETERS {
    // DfsGetSysParameters() sets these fields from the band's current settings before each decision. It leaves
    // DfsChBand and RadarDetected as they are.
    // Band0Ch, Band1Ch: with 80+80 MHz, a channel of the lower and of the upper segment. With any other width, Band0Ch
    // is the channel, and Band1Ch is 0.
    // DfsChBand[n]: 1 if segment n needs radar detection. RadarDetected[n]: 1 if detector n has reported radar.
    u8 Band0Ch, Band1Ch;
    u8 PrimCh, PrimBand;
    u8 Bw; // BW_*
    u8 RDRegion;
    DFS_CHANNEL DfsChannelList[DFS_CHANNEL_NUM];
    u8 ChannelListNum;
    u8 IEEE80211H;
    u8 DfsChBand[2], RadarDetected[2];
    u8 RDMode; // RD_*_MODE

    // 1: the detectors are suspended or failed to start, and start again at low throughput. 2: they have started again.
    u8 RddTpState;
    u8 DetRateMode; // detector test: bit 0 for detector 0, bit 1 for detector 1
    u8 RddStarted;
    u8 PulseDbgMode;
    u8 dbdc_mode;
    u8 DfsStopWifi; // 1: radar has closed all channels, and the 5 GHz BSSs are down
    u8 DfsScanRunning;
    u8 Class2DeauthDisable;
    u8 ZeroWaitState;
    u8 ZeroWaitCacSecond;
    u8 MbssOpening;

    // Settings from the profile, such as "DfsEnable" and "DfsZeroWait".
    u8 DfsEnable, DfsCalibration, DfsFalseAlarmPrevent;
    u8 DfsZeroWaitSupport;
    u8 DfsZeroWaitCacTime; // minutes; 255: the time depends on the channel

    // Work that is repeated each second until it succeeds.
    u8 CacRefused;     // 1: the firmware refused the start or the end of a CAC
    u8 TxStartRefused; // 1 + index of the band whose data the firmware still holds back after radar; 0: none
    u8 RestartWanted;  // 1: the 5 GHz BSSs have to restart
};

struct RadarDetection {
    DFS_PARAMETERS DfsParameter;
    // Seconds until a channel may be used again, by channel number. Keeps the values while the channel list changes,
    // and for channels that the current region lacks.
    u16 NonOccupancyByChannel[256];
    STATE_MACHINE_FUNC DfsFunc[u32(DFS_ST_NUM) * u32(DFS_MSG_NUM)];
};
