// Builds and sends commands to the firmware. An FwOp names the command and describes its reply. A struct of wire types
// is the payload. send_cmd() sends the command:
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

// What happens if the firmware refuses a command.
enum class Refusal : u8 {
    Fails,    // the send fails
    IsLogged, // the refusal is only logged; the send fails only if the command reads data
};

// Status that the firmware reports for a command that it does not support.
constexpr Status FW_STATUS_UNSUPPORTED = Status(0xFE);
constexpr bool is_success_or_unsupported(Status status)
{
    return status == STATUS_OK || status == FW_STATUS_UNSUPPORTED;
}

struct FwOp {
    u8 ext;         // EXT_CMD_ID_*
    u8 flags;       // CMD_FLAG_*
    u16 expect = 0; // expected bytes of the reply's payload, or FW_ANY_LENGTH
    RspHandler rsp = nullptr;
    u16 wait_ms = 0; // how long the sender waits for the reply, in ms; 0 means 3000 ms
    u16 dest = MCU_DEST_N9;
    u8 cmd = CMD_ID_EXT_CMD;
    bool wants_generic_result = false; // true: the reply buffer receives the generic result (ExtCmdResult)
    Refusal refusal = Refusal::Fails;

    // The fields log, quiet, category and result describe the log line with the command's status.
    u8 log = LOG_INFO;  // log level
    bool quiet = false; // true: only a failure is logged
    u32 category = LOG_FW;
    const char *result = "%s:(ret = %d)"; // null: send_cmd() does not log the status
};
constexpr char FW_RESULT_RET[] = "%s:(Ret = %d)"; // text for FwOp::result that replaces the default text

// The caller's buffer for the data of the reply: one record, or a span for a list. An empty FwReply means that the
// caller reads no data.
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

// Sends a command. With CMD_FLAG_NEED_WAIT, also sleeps until the reply comes: the caller may not hold a spin lock or
// run in a bottom half. Returns
// - STATUS_OK on success. Without CMD_FLAG_NEED_WAIT, this only means that the command is on the DMA ring.
// - the firmware's status if the firmware refused to change a setting. With Refusal::IsLogged, any reply to such a
//   command gives STATUS_OK.
// - STATUS_FAIL if the message was not sent, no usable reply came, or the firmware refused a read. The reply buffer is
//   then unchanged.
// - STATUS_NO_RESOURCE if there was no memory for the message
Status send_cmd(VSMP_ADAPTER *, const char *name, const FwOp &, std::span<const u8> payload = {}, FwReply = {});
template <Wire P>
Status send_cmd(VSMP_ADAPTER *pAd, const char *name, const FwOp &op, const P &payload, FwReply reply = {})
{
    return send_cmd(pAd, name, op, std::span(reinterpret_cast<const u8 *>(&payload), sizeof payload), reply);
}

// alloc_cmd(), append_to_cmd() and send_built_cmd() together do the same as send_cmd(), for a payload that is built in
// pieces. room: the maximum length of the payload in bytes. send_built_cmd() takes over the message, even if the send
// fails: the caller may not use or free the message afterwards. If the message is null, send_built_cmd() returns
// STATUS_NO_RESOURCE.
CMD_MSG *alloc_cmd(VSMP_ADAPTER *, const FwOp &, u32 room, FwReply = {});
void append_to_cmd(CMD_MSG *, std::span<const u8>);
template <Wire P>
void append_to_cmd(CMD_MSG *msg, const P &piece)
{
    append_to_cmd(msg, std::span(reinterpret_cast<const u8 *>(&piece), sizeof piece));
}
Status send_built_cmd(VSMP_ADAPTER *, const char *name, const FwOp &, CMD_MSG *);

// Sends a command, and sends it a second time if the first attempt fails, for example because the answer was lost. This
// is for commands that the driver would otherwise not send again. Returns the status of the last attempt.
template <class Send>
Status send_with_one_retry(Send send)
{
    const Status status = send();
    return status != STATUS_OK ? send() : status;
}

// Calls DuvozSendCmdMsg(). CHIP_OPS::SendCmdMsg points to this function until ChipOpsMCUHook() replaces it by
// DuvozSendCmdMsg().
Status QlCmdSendMsg(VSMP_ADAPTER *, CMD_MSG *);

// --- replies of the firmware ------------------------------------------------------------------------------------
// Returns the record at this offset of the reply, or null if the reply is too short to contain all of it.
template <Wire T>
const T *wire_record_at(std::span<const u8> reply, u32 offset = 0)
{
    return reply.size() >= offset + sizeof(T) ? reinterpret_cast<const T *>(reply.data() + offset) : nullptr;
}

// Copies `length` bytes of the reply, from the offset `from` on, to the sender's buffer. Returns false, and copies
// nothing, if the reply or the buffer is too short, or if the sender has no buffer.
bool copy_reply_part(CMD_MSG *, std::span<const u8> reply, u32 from, u32 length);
template <u32 From, u32 Length>
bool copy_reply(CMD_MSG *msg, std::span<const u8> reply)
{
    return copy_reply_part(msg, reply, From, Length);
}

struct ExtCmdResult { // the generic result: the firmware's reply to most extended commands
    u8 ext_cid, reserved1[3];
    le32 status; // 0: success, 0xFE: the command is not supported
};
WIRE_SIZE(ExtCmdResult, 8);

bool log_ext_result(const char *name, u32 level, std::span<const u8> reply);
// Logs the generic result at the start of the reply. If the result is for the message's command, also stores the
// result's status in the message. Returns false if the reply is too short.
bool store_ext_result(CMD_MSG *, const char *name, u32 level, std::span<const u8> reply);
// EventExtCmdResult() and the three functions below it are reply handlers. They only call store_ext_result(), each with
// its own name for the log lines.
bool EventExtCmdResult(CMD_MSG *, std::span<const u8> reply);
[[nodiscard]] bool CmdExtPmMgtBitRsp(CMD_MSG *, std::span<const u8> reply);
[[nodiscard]] bool CmdExtPmStateCtrlRsp(CMD_MSG *, std::span<const u8> reply);
[[nodiscard]] bool CmdEfuseBufferModeRsp(CMD_MSG *, std::span<const u8> reply);

// --- payload of a channel switch --------------------------------------------------------------------------------
// Returns the firmware's code for the channel width bw (BW_*).
constexpr u8 GetCfgBw2RawBw(u8 bw) { return bw <= 6 ? bw : 0; }

// Payload of EXT_CMD_ID_CHANNEL_SWITCH and EXT_CMD_ID_SET_RX_PATH: a channel and its transmit power limits.
struct CmdChanSwitch {
    u8 control_channel, central_channel, bw, tx_streams;
    u8 rx_streams; // number of RX streams; for EXT_CMD_ID_SET_RX_PATH, a mask of receive antennas
    u8 reason, band;
    u8 control_channel2; // centre channel of the second 80 MHz segment of an 80+80 MHz channel
    le16 reserved8;
    u8 channel_band, reserved11; // channel_band: 1 for 5 GHz, set only in test mode
    le32 outband_freq;
    u8 tx_power_drop, reserved17[3];
    u8 power[53]; // power limits of 49 rates in half dBm, then the differences for 1 to 4 streams in half dB
    u8 reserved73[3];
};
WIRE_SIZE(CmdChanSwitch, 76);
