// How a command to the firmware is built: a row says what it is, a type says what it carries, one call sends it.
//
//     struct SlotTime { u8 slot, sifs, rifs, reserved3; le16 eifs; u8 band, reserved7[5]; };
//     WIRE_SIZE(SlotTime, 12);
//     constexpr FwOp kSlotTime{.ext = EXT_CMD_ID_SLOT_TIME_SET, .flags = 0x0F, .expect = 8, .rsp = EventExtCmdResult};
//
//     return send_cmd(pAd, __func__, kSlotTime, SlotTime{.slot = slot, .sifs = sifs});
#pragma once

#include "ql_wifi/mcu/fw_ids.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/fw_cmd.h"

// What it means that the firmware refuses a command.
enum class Refusal : u8 {
    Fails,    // its sender's failure
    IsLogged, // nothing: the sender only needs a reply
    // Its sender's failure, and that of a running open. So is a lost command. A later success with the same subject
    // undoes it.
    FailsOpen,
    FailsOpenIfKnown, // the same, but a firmware that does not know the command is opened without it
};

// True: the firmware took the command, or does not know it. An open goes on in both cases.
constexpr int FW_STATUS_UNKNOWN = 0xFE;
constexpr bool is_success_or_unsupported(int status) { return status == STATUS_OK || status == FW_STATUS_UNKNOWN; }

struct FwOp {
    u8 ext;         // EXT_CMD_ID_*
    u8 flags;       // CMD_FLAG_*
    u16 expect = 0; // bytes of the reply, or FW_ANY_LENGTH
    RspHandler rsp = nullptr;
    u16 wait_ms = 0; // 0: 3000
    u16 dest = MCU_DEST_N9;
    u8 cmd = CMD_ID_EXT_CMD;
    bool wants_generic_result = false; // the generic result is what the caller wants to read
    Refusal refusal = Refusal::Fails;
    u16 subject = 0; // the thing that it is about: a band, a station

    // The line that tells the status.
    u8 log = LOG_INFO;  // its level
    bool quiet = false; // only a failure is told
    u32 category = LOG_FW;
    const char *result = "%s:(ret = %d)"; // null: the builder tells it itself
};
constexpr char FW_RESULT_RET[] = "%s:(Ret = %d)"; // the other spelling of .result

// The caller's memory for a reply, or none. A record by its address, anything longer as a span.
struct FwReply {
    void *buf = nullptr;
    u16 len = 0;

    FwReply() = default;
    template <class T>
    FwReply(T *record) : buf(record), len(sizeof(T))
    {
    }
    template <class T, std::size_t N>
    FwReply(std::span<T, N> list) : buf(list.data()), len(u16(list.size_bytes()))
    {
    }
};

// 0: sent and, where it waits, answered. 1: refused, or no usable reply: the reply's memory is as it was.
// 3: no message. Rows with CMD_FLAG_NEED_WAIT sleep: never with a lock held or from a bottom half.
[[nodiscard]] int send_cmd(VSMP_ADAPTER *, const char *name, const FwOp &, std::span<const u8> payload = {},
                           FwReply = {});
template <Wire P>
[[nodiscard]] int send_cmd(VSMP_ADAPTER *pAd, const char *name, const FwOp &op, const P &payload, FwReply reply = {})
{
    return send_cmd(pAd, name, op, std::span(reinterpret_cast<const u8 *>(&payload), sizeof payload), reply);
}

// The same in steps, for a payload that is built in pieces. The last one takes the message; null gives 3.
CMD_MSG *alloc_cmd(VSMP_ADAPTER *, const FwOp &, u32 room, FwReply = {});
void append_to_cmd(CMD_MSG *, std::span<const u8>);
template <Wire P>
void append_to_cmd(CMD_MSG *msg, const P &piece)
{
    append_to_cmd(msg, std::span(reinterpret_cast<const u8 *>(&piece), sizeof piece));
}
int send_built_cmd(VSMP_ADAPTER *, const char *name, const FwOp &, CMD_MSG *);

// Sends a command a second time if the first attempt fails: the firmware has refused it, or its answer was lost. For
// commands that no later step repeats. Returns the status of the last attempt.
template <class Send>
[[nodiscard]] int send_with_one_retry(Send send)
{
    const int status = send();
    return status ? send() : status;
}

[[nodiscard]] int QlCmdSendMsg(VSMP_ADAPTER *, CMD_MSG *); // the chip's send hook until the channel installs its own

// --- replies ----------------------------------------------------------------------------------------------------
// A record within the reply, or null when the reply ends before it does.
template <Wire T>
const T *wire_record_at(std::span<const u8> reply, u32 offset = 0)
{
    return reply.size() >= offset + sizeof(T) ? reinterpret_cast<const T *>(reply.data() + offset) : nullptr;
}

// Copies a part of the reply to the caller. False, and nothing copied, when either is too short for it.
bool copy_reply_part(CMD_MSG *, std::span<const u8> reply, u32 from, u32 length);
template <u32 From, u32 Length>
bool copy_reply(CMD_MSG *msg, std::span<const u8> reply)
{
    return copy_reply_part(msg, reply, From, Length);
}

struct ExtCmdResult { // what most extended commands are answered with
    u8 ext_cid, reserved1[3];
    le32 status; // 0 success, 0xFE not supported
};
WIRE_SIZE(ExtCmdResult, 8);

bool log_ext_result(const char *name, u32 level, std::span<const u8> reply);
// Logs the result at the start of the reply, and stores its status as that of the command. The reply may be longer.
bool store_ext_result(CMD_MSG *, const char *name, u32 level, std::span<const u8> reply);
// Reply handlers that call store_ext_result. Each logs the result under its own name.
bool EventExtCmdResult(CMD_MSG *, std::span<const u8> reply);
[[nodiscard]] bool CmdExtPmMgtBitRsp(CMD_MSG *, std::span<const u8> reply);
[[nodiscard]] bool CmdExtPmStateCtrlRsp(CMD_MSG *, std::span<const u8> reply);
[[nodiscard]] bool CmdEfuseBufferModeRsp(CMD_MSG *, std::span<const u8> reply);

// --- channels ---------------------------------------------------------------------------------------------------
constexpr u8 GetCfgBw2RawBw(u8 bw) { return bw <= 6 ? bw : 0; } // BW_* to the firmware's code

struct CmdChanSwitch { // a channel with its power limits
    u8 control_channel, central_channel, bw, tx_streams;
    u8 rx_streams; // for the RX path: a mask of antennas
    u8 reason, band;
    u8 control_channel2; // of 80+80 MHz
    le16 reserved8;
    u8 channel_band, reserved11; // 1: 5 GHz
    le32 outband_freq;
    u8 tx_power_drop, reserved17[3];
    u8 power[53]; // a limit for each of 49 rates, then what 1 to 4 streams take off
    u8 reserved73[3];
};
WIRE_SIZE(CmdChanSwitch, 76);
