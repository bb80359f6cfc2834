// Data structures of the firmware command channel: command messages, the lists on which they wait, and FW_OPEN, the
// firmware's state while a network interface is being opened. mcu/fw_channel.cpp sends the messages.
#pragma once

#include "ql_wifi/records/lists.h"

#include <span>

struct VSMP_ADAPTER;
struct CMD_MSG;

// Reads the payload of a firmware reply. Runs in the bottom half, while the command's sender waits. Returns false if
// the reply can't be used, for example because it is too short.
using RspHandler = bool (*)(CMD_MSG *, std::span<const u8> reply);

enum : u8 { // bits of CMD_MSG_ATTR::ctrl_flags
    CMD_FLAG_NEED_RSP = 0x01,
    CMD_FLAG_RESERVED_02 = 0x02,
    CMD_FLAG_NEED_WAIT = 0x04,
    CMD_FLAG_SET = 0x08,
    CMD_FLAG_NA = 0x10,
    CMD_FLAG_RSP_LEN_GE = 0x20,
};

enum : u32 {              // values of CMD_MSG::state
    CMD_MSG_TX_START = 1, // the message is on txq
    CMD_MSG_TX_FAIL = 2,
    CMD_MSG_TX_TIMEOUT = 3, // no reply came in time; the message is on tx_doneq
    CMD_MSG_TX_RETRANSMIT = 4,
    CMD_MSG_TX_DONE = 5, // the message is on tx_doneq: the reply came, or no sender waits for a reply
    CMD_MSG_WAIT_ACK = 7,
    CMD_MSG_WAIT_ACK_KICKED = 8, // the message is on ackq, and its sender sleeps
    CMD_MSG_RX_DROP = 10,
    CMD_MSG_RX_PROCESS = 11,
};

enum : u16 { MCU_DEST_N9 = 0, MCU_DEST_CR4 = 2 };
constexpr u16 FW_ANY_LENGTH = 0xFFFF;

struct CMD_MSG_ATTR {
    u16 mcu_dest;
    u8 cmd_type, ext_cmd_type;
    u8 ctrl_flags;
    u16 expect_size; // expected bytes of the reply's payload, or FW_ANY_LENGTH
    u16 wait_time;   // longest wait for the reply, in ms; 0 stands for 3000
    void *rsp_buf;
    u16 rsp_buf_len; // size of rsp_buf in bytes
    RspHandler rsp_handler;
    // 1: rsp_buf receives the generic result (ExtCmdResult). 0: rsp_buf receives data. If the firmware then replies
    // with the generic result, it has refused the command.
    u8 wants_generic_result;
    // 1: a refused command fails with the firmware's status. 0: a refusal is only logged, except when reading data.
    u8 returns_firmware_status;
    // Null, or a flag of the sender. The command channel sets the flag to 1 if the message was sent, but no usable
    // reply came.
    u8 *unanswered;
};

// While a sender waits for the reply, the message belongs to that sender. Other code may only store the reply, take the
// message off its list, set `closed`, and complete ack_done. After the wait, the sender frees the message, or passes it
// to the bottom half, which frees it. The message owns its packet until the packet is on a DMA ring.
struct CMD_MSG {
    CMD_MSG_ATTR attr;
    u16 pq_id;
    u8 seq;      // sequence number 1 to 15 if the sender waits for a reply, else 0
    u32 state;   // CMD_MSG_*
    u8 closed;   // 1: the command channel went down while the sender waited
    u8 answered; // 1: a usable reply has come
    VSMP_ADAPTER *pAd;
    NDIS_PACKET *net_pkt;        // null once the packet is on a DMA ring
    u32 send_time, receive_time; // ticks
    ListLink list;
    Completion ack_done;
    u32 result; // status that the firmware reported for the command; 0: success
};

enum : u16 { // values of DUVOZ_CTRL::fw_state
    FW_STATE_IDLE = 0,
    FW_STATE_DL_CMD = 1,
    FW_STATE_RUNNING = 2, // the firmware runs on both processors
    FW_STATE_PATCH_DL_CMD = 3,
    FW_STATE_DL_SCATTER = 4,
    FW_STATE_PATCH_DL_SCATTER = 5,
};

enum : u8 { // values of DUVOZ_CTRL::patch_sem_status, as the ROM code reports them
    PATCH_SEM_GET_FAIL = 0,
    PATCH_IS_READY = 1,
    PATCH_NOT_READY_SEM_GET = 2,
    PATCH_SEM_RELEASED = 3,
};

struct DUVOZ_CTRL {
    u8 seq;    // sequence number that was last assigned to a command
    u32 state; // bit 0: the command channel is up
    Tasklet msg_tasklet;
    ListLink txq, rxq, ackq, kickq, tx_doneq, rx_doneq;
    SpinLock lock; // taken with BhLock; guards the six lists, `seq`, alloc_cmd_msg and free_cmd_msg
    s64 tx_kickout_fail_count, tx_timeout_fail_count, rx_receive_fail_count, alloc_cmd_msg, free_cmd_msg;
    u16 fw_state; // FW_STATE_*
    u8 patch_sem_status;
    VSMP_ADAPTER *pAd;
};

struct THERMAL_STATE {
    s8 CurrentTemp;
    u8 RadioOff; // 1: the radio was switched off once because the chip was too hot; never cleared or read
};

struct FW_OPEN {
    u8 Depth;     // number of interface opens in progress. One open may run within another
    u8 IsProbing; // 1: a test command is under way, to find out whether the firmware still answers
    u8 IsSilent;  // 1: the firmware does not answer, and gets no commands until a reset succeeds or the open has ended
    u8 HasFailed; // 1: there was no memory for a timer or for the legal power limits, so the open fails
};

struct FirmwareChannel {
    DUVOZ_CTRL ctl;
    // Not a part of ctl, because DuvozCtrlInit() clears ctl while a network interface is being opened.
    FW_OPEN FwOpen;
    u8 *FwFile, *RomPatchFile; // firmware and ROM patch that were loaded from files; null except during a download
    // 1, for debugging: log lines of the firmware processor N9 are printed without the prefix "N9 LOG", and calibration
    // data is read back and printed after it was stored.
    u8 KtoFlashDebug;
    u8 ThroughputBurst;
    u8 BurstWithoutRts; // wdev_idx + 1 of the interface that sends without RTS during a throughput burst; 0: none
    THERMAL_STATE Thermal;
    // Number of packets that wait in the BK, VI and VO queues, as the firmware reports it. If many packets wait,
    // best-effort frames are not sent in bursts.
    u32 WmmTrafficCount;
};
