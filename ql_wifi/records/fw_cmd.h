// The firmware command channel: messages, their attributes and the control that moves them.
#pragma once

#include "ql_wifi/records/lists.h"

#include <span>

struct VSMP_ADAPTER;
struct CMD_MSG;

// Gets the payload of the reply while the sender sleeps. False: it was too short to be used.
using RspHandler = bool (*)(CMD_MSG *, std::span<const u8> reply);

enum : u8 { // ctrl flags
    CMD_FLAG_NEED_RSP = 0x01,
    CMD_FLAG_RESERVED_02 = 0x02,
    CMD_FLAG_NEED_WAIT = 0x04,
    CMD_FLAG_SET = 0x08,
    CMD_FLAG_NA = 0x10,
    CMD_FLAG_RSP_LEN_GE = 0x20,
};

enum : u32 {              // states
    CMD_MSG_TX_START = 1, // on txq
    CMD_MSG_TX_FAIL = 2,
    CMD_MSG_TX_TIMEOUT = 3, // on tx_doneq
    CMD_MSG_TX_RETRANSMIT = 4,
    CMD_MSG_TX_DONE = 5, // on tx_doneq
    CMD_MSG_WAIT_ACK = 7,
    CMD_MSG_WAIT_ACK_KICKED = 8, // on ackq: its sender sleeps
    CMD_MSG_RX_DROP = 10,
    CMD_MSG_RX_PROCESS = 11,
};

enum : u16 { MCU_DEST_N9 = 0, MCU_DEST_CR4 = 2 };
constexpr u16 FW_ANY_LENGTH = 0xFFFF;

struct CMD_MSG_ATTR {
    u16 mcu_dest;
    u8 cmd_type, ext_cmd_type;
    u8 ctrl_flags;
    u16 expect_size; // or FW_ANY_LENGTH
    u16 wait_time;   // ms; 0: 3000
    void *rsp_buf;
    u16 rsp_buf_len; // what fits there
    RspHandler rsp_handler;
    u8 wants_generic_result; // 1: rsp_buf gets the generic result. 0: a generic result in place of data means a refused
                             // read
    u8 returns_firmware_status; // a status other than 0 in the generic result is the sender's failure
    u8 *unanswered;             // or null: set to 1 when the message was sent and no usable reply came
};

// A message with a waiting sender is freed by that sender alone. All other code unlinks it, marks it and completes it.
// The message owns its packet until a ring takes the packet.
struct CMD_MSG {
    CMD_MSG_ATTR attr;
    u16 pq_id;
    u8 seq;      // 1 to 15 while waited for, else 0
    u32 state;   // CMD_MSG_*
    u8 closed;   // the channel went down while the sender waited
    u8 answered; // a handler took the reply
    VSMP_ADAPTER *pAd;
    NDIS_PACKET *net_pkt;        // null once a ring has it
    u32 send_time, receive_time; // ticks
    ListLink list;
    Completion ack_done;
    u32 result; // the firmware's status
};

enum : u16 { // firmware state
    FW_STATE_IDLE = 0,
    FW_STATE_DL_CMD = 1,
    FW_STATE_RUNNING = 2, // both processors
    FW_STATE_PATCH_DL_CMD = 3,
    FW_STATE_DL_SCATTER = 4,
    FW_STATE_PATCH_DL_SCATTER = 5,
};

enum : u8 { // patch_sem_status
    PATCH_SEM_GET_FAIL = 0,
    PATCH_IS_READY = 1,
    PATCH_NOT_READY_SEM_GET = 2,
    PATCH_SEM_RELEASED = 3,
};

struct DUVOZ_CTRL {
    u8 seq;    // the last one handed out
    u32 state; // bit 0: up
    Tasklet msg_tasklet;
    ListLink txq, rxq, ackq, kickq, tx_doneq, rx_doneq;
    SpinLock lock; // bottom halves: guards all six
    s64 tx_kickout_fail_count, tx_timeout_fail_count, rx_receive_fail_count, alloc_cmd_msg, free_cmd_msg;
    u16 fw_state; // FW_STATE_*
    u8 patch_sem_status;
    VSMP_ADAPTER *pAd;
};

struct THERMAL_STATE {
    s8 CurrentTemp;
    u8 RadioOff; // 1: the radio is off because the chip is too hot
};

// Commands that the firmware refused or never got during an open. One that succeeds later leaves the list. If any are
// left at the end, the open fails.
constexpr u32 FW_FAILED_CMD_NUM = 32;
struct FW_FAILED_CMD {
    u8 ext_cmd;
    u16 subject; // what the command was about
};
struct FW_OPEN {
    u8 Depth;     // opens in progress: one may run within another. 0: none
    u8 IsProbing; // 1: a command that only tests whether the firmware answers is running
    u8 IsSilent;  // 1: the firmware did not answer. It gets no more commands until the open has ended
    u8 NoTimer;   // 1: there was no memory for a timer, and the open fails
    u8 FailedCmdNum;
    FW_FAILED_CMD FailedCmds[FW_FAILED_CMD_NUM];
};

struct FirmwareChannel {
    DUVOZ_CTRL ctl;
    FW_OPEN FwOpen;            // outlives the channel, which goes up and down within an open
    u8 *FwFile, *RomPatchFile; // images that came from files, as long as a download needs them
    // What the firmware reports by itself.
    // 1: the firmware's log lines are printed without the processor's name, and stored calibration is read back
    u8 KtoFlashDebug;
    u8 ThroughputBurst;
    u8 BurstWithoutRts; // slot + 1 of the interface that sends without RTS during the burst; 0: none
    THERMAL_STATE Thermal;
    u32 WmmTrafficCount; // packets that waited on BK, VI and VO since the last decision over BE's bursts
};
