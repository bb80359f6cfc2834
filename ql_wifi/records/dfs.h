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

// Values of DFS_PARAMETERS::ZeroWaitState, the state of a zero-wait CAC. The second receive path checks a channel for
// radar while the BSSs use another channel.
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
    u16 NonOccupancy; // seconds that are left of the non-occupancy period; 0: no such period
    u8 Flags;
};

struct DFS_PARAMETERS {
    // DfsGetSysParameters() and update_detector_parameters() copy current settings into most of these fields.
    // Band0Ch: the band's channel, or the zero-wait channel while radar detection concerns that channel. With 80+80
    // MHz, Band0Ch is a channel of the lower segment, and Band1Ch is a channel of the upper segment. Otherwise, Band1Ch
    // is 0.
    u8 Band0Ch, Band1Ch;
    u8 PrimCh, PrimBand;
    u8 Bw; // BW_*
    u8 RDRegion;
    DFS_CHANNEL DfsChannelList[DFS_CHANNEL_NUM];
    u8 ChannelListNum;
    u8 IEEE80211H;
    // DfsChBand: 1 for each segment of the channel that needs radar detection. RadarDetected: 1 for each detector that
    // has reported radar since it was started.
    u8 DfsChBand[2], RadarDetected[2];
    u8 RDMode; // RD_*_MODE

    // 1: the detectors are suspended or failed to start, and will start again when the throughput is low. 2: they have
    // started again.
    u8 RddTpState;
    u8 DetRateMode; // bit mask of the detectors in a detector test; 0: no test runs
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

    // Requests that have not succeeded yet. The driver repeats them each second.
    u8 CacRefused;     // 1: the firmware refused to start or end a CAC, or to start normal operation without a CAC
    u8 TxStartRefused; // 1 + index of the band in which the firmware still blocks transmission after radar; 0: none
    u8 RestartWanted;  // 1: the 5 GHz BSSs have to restart
};

struct RadarDetection {
    DFS_PARAMETERS DfsParameter;
    // Seconds until a channel may be used again. The index is the channel number. This array keeps the times while the
    // channel list is replaced, and for channels that the current region lacks.
    u16 NonOccupancyByChannel[256];
    STATE_MACHINE_FUNC DfsFunc[u32(DFS_ST_NUM) * u32(DFS_MSG_NUM)];
};
