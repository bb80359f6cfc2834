// Protocol of the factory tool (QA tool), which controls a test by one ioctl. The tool's frame contains a command with
// its parameters, and the driver writes the reply into the same buffer. The files of this folder have a handler for
// each command, and tables with the numbers of the commands:
//
//     int PQT_SetTxPath(VSMP_ADAPTER *pAd, QaCall &qa) { return QL_ATESetTxAntenna(pAd, qa.read_halfword(), qa.band); }
//     constexpr QA_COMMAND kAdapter[] = {{0x100B, PQT_SetTxPath, QA_NEEDS_BAND}, ...};
#pragma once

#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/test_mode/ate.h"

#include <algorithm>

struct VSMP_ADAPTER;

constexpr u32 PQT_MAGIC = 0x18142880, PQT_DATA_MAX = 2048;
struct PQT_FRAME {
    be32 Magic;
    be16 Type; // the reply repeats Type, CommandId and Sequence
    be16 CommandId;
    be16 Length; // number of bytes used in Data
    be16 Sequence;
    u8 Data[PQT_DATA_MAX]; // parameters of a request, or status and values of a reply
};
WIRE_SIZE(PQT_FRAME, 2060);

// Status of a reply. All other values are error codes of the functions that a command calls.
constexpr int PQT_STATUS_OK = 0;
constexpr int PQT_STATUS_FAIL = 1;
constexpr int PQT_STATUS_BAD_PARAM = 2; // invalid parameters; nothing was done
constexpr int PQT_STATUS_REFUSED = -1;
constexpr int PQT_NO_REPLY = -0x7FFFFFFF; // no reply: the tool's buffer stays unchanged

// Reads the parameters of a command one by one, and writes the values of the reply. A missing parameter reads as 0. A
// value that does not fit into the reply is dropped.
class QaCall {
  public:
    QaCall(const PQT_FRAME &request, PQT_FRAME *reply);

    const u16 id;
    const u16 length; // length of the parameters as the request states it; not checked
    u8 band = 0;      // band of the interface that the ioctl came through, if the command has QA_NEEDS_BAND

    u32 read_word();
    u16 read_halfword();
    u8 read_word_as_u8() { return u8(read_word()); } // the tool sends a byte parameter as a whole word
    s8 read_word_as_s8() { return s8(read_word()); }
    void read_mac_address(u8 *to);
    std::span<const u8> unread_parameters() const { return parameters.left; }

    void put_word(u32 value);
    void put_halfword(u16 value);
    void put_bytes(const void *from, u32 count);
    // Appends the first "count" bytes of reply_space() to the reply. If the caller has written nothing there, these
    // bytes still contain the request, because the reply begins as a copy of it.
    void extend_reply(u32 count) { reply_used += std::min(count, u32(reply_space().size())); }
    void drop_reply_values() { reply_used = STATUS_SIZE; }
    std::span<u8> reply_space() const { return std::span(reply->Data).subspan(reply_used); }
    u32 reply_length() const { return reply_used; }

  private:
    static constexpr u32 STATUS_SIZE = 2;
    FrameView parameters;
    PQT_FRAME *reply; // begins as a copy of the request
    u32 reply_used = STATUS_SIZE;
};

inline bool has_band(const VSMP_ADAPTER *pAd, u32 band) { return band < ate_band_count(pAd); }

enum : u8 {
    // The command needs a running test, or would disturb a running access point. Outside a test, it returns
    // PQT_STATUS_FAIL.
    QA_IN_TEST = 1,
    QA_NEEDS_BAND = 2,   // the command needs QaCall::band. Without a band it returns PQT_STATUS_REFUSED
    QA_KEEPS_VALUES = 4, // the reply contains the command's values even if its status is an error
};
struct QA_COMMAND {
    u16 id;
    int (*handle)(VSMP_ADAPTER *, QaCall &); // returns the status. Null: the command is accepted without effect
    u8 needs;
    const char *name; // printed to the log if "handle" is null
    u8 level;
    u16 last; // last id, if the row is for a range of ids; else 0
};
constexpr QA_COMMAND ignored_command(u16 id, const char *name, u8 level = LOG_TRACE)
{
    return {id, nullptr, 0, name, level};
}

using QA_COMMANDS = std::span<const QA_COMMAND>;
extern const QA_COMMANDS qa_adapter, qa_rf, qa_statistics, qa_access, qa_thermal, qa_set_1500, qa_txbf, qa_mu_mimo,
    qa_icap, qa_set_1600;

const QA_COMMAND *find_qa_command(QA_COMMANDS, u32 id); // returns null for an unknown id
// Runs the command's handler, and returns its status. If a condition in QA_COMMAND::needs is not met, returns an error
// without running the handler.
int run_qa_command(VSMP_ADAPTER *, const QA_COMMAND &command, QaCall &);

// Sets the log level to LOG_OFF while the object exists. Used by commands that read many registers or profiles: a log
// line for each of them would take too long.
class QuietLog {
  public:
    QuietLog() { DebugLevel = LOG_OFF; }
    ~QuietLog() { DebugLevel = before; }
    QuietLog(const QuietLog &) = delete;

  private:
    const u32 before = DebugLevel;
};
