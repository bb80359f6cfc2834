// The factory's tool drives a test over one ioctl: a frame brings a command with its parameters, and takes the answer
// back. Each file of this folder has the commands of a topic, a row for each:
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
    be16 Type; // this and the sequence number come back as they are
    be16 CommandId;
    be16 Length; // of what Data holds: parameters, or a status and values
    be16 Sequence;
    u8 Data[PQT_DATA_MAX];
};
WIRE_SIZE(PQT_FRAME, 2060);

enum : int { // status; any other is that of the operation
    PQT_STATUS_OK = 0,
    PQT_STATUS_FAIL = 1,
    PQT_STATUS_BAD_PARAM = 2, // nothing was done
    PQT_STATUS_REFUSED = -1,
    PQT_NO_REPLY = -0x7FFFFFFF, // the tool's buffer stays as it is
};

// The parameters of a command in turn, and the values of its answer. What was not sent is 0, and what finds no room is
// not written.
class QaCall {
  public:
    QaCall(const PQT_FRAME &request, PQT_FRAME *reply);

    const u16 id;
    const u16 length; // of the parameters, as the tool says
    u8 band = 0;      // of the interface, where the row asks for it

    u32 read_word();
    u16 read_halfword();
    u8 read_word_as_u8() { return u8(read_word()); } // these have a word for themselves
    s8 read_word_as_s8() { return s8(read_word()); }
    void read_mac_address(u8 *to);
    std::span<const u8> unread_parameters() const { return parameters.left; }

    void put_word(u32 value);
    void put_halfword(u16 value);
    void put_bytes(const void *from, u32 count);
    void extend_reply(u32 count) { reply_used += std::min(count, u32(reply_space().size())); } // as the tool sent them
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
    QA_IN_TEST = 1,      // only during a test, since it would disturb an access point. Else PQT_STATUS_FAIL
    QA_NEEDS_BAND = 2,   // for the band of the interface that the ioctl came through. None: PQT_STATUS_REFUSED
    QA_KEEPS_VALUES = 4, // also when it fails
};
struct QA_COMMAND {
    u16 id;
    int (*handle)(VSMP_ADAPTER *, QaCall &); // answers the status. Null: the command is known, and does nothing
    u8 needs;
    const char *name; // for the log, of one that does nothing
    u8 level;
    u16 last; // of a row for several; 0: this one alone
};
constexpr QA_COMMAND ignored_command(u16 id, const char *name, u8 level = LOG_TRACE)
{
    return {id, nullptr, 0, name, level};
}

using QA_COMMANDS = std::span<const QA_COMMAND>;
extern const QA_COMMANDS qa_adapter, qa_rf, qa_statistics, qa_access, qa_thermal, qa_set_1500, qa_txbf, qa_mu_mimo,
    qa_icap, qa_set_1600;

const QA_COMMAND *find_qa_command(QA_COMMANDS, u32 id);                  // or null
int run_qa_command(VSMP_ADAPTER *, const QA_COMMAND &command, QaCall &); // unless it is refused

// While registers and profiles are read in bulk, a line for each of them would only take time.
class QuietLog {
  public:
    QuietLog() { DebugLevel = LOG_OFF; }
    ~QuietLog() { DebugLevel = before; }
    QuietLog(const QuietLog &) = delete;

  private:
    const u32 before = DebugLevel;
};
