#include "ql_wifi/test_mode/qa_tool/qa_frame.h"

#include "ql_wifi/embedded/common/commands/cmm_ioctl.h"
#include "ql_wifi/embedded/common/commands/reply_text.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/user.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"
#include "ql_wifi/test_mode/ate.h"

#include <algorithm>

// --- parameters of a request ---------------------------------------------------------------------------------------
template <class Wire, class Value>
static void convert_to_host_order(void *place, u32 size)
{
    const Value value = *static_cast<const Wire *>(place);
    os_move_mem(place, &value, sizeof value);
    LOG(LOG_BF, LOG_INFO, "%s::size %u, val: %u\n", "EthGetParamAndShiftBuff", size, value);
}

// Copies the next parameter of "size" bytes to "out". convert: converts the parameter from network to host byte order.
// A missing parameter becomes 0. Only parameters of 2 and 4 bytes can be converted.
static void EthGetParamAndShiftBuff(bool convert, u32 size, FrameView *from, void *out)
{
    if (!from || !out) {
        LOG(LOG_BF, LOG_ERROR, from ? "out NULL pointer with size:%u\n" : "*buf NULL pointer with size:%u\n", size);
        return;
    }
    const std::span<const u8> taken = from->consume_bytes(size);
    os_zero_mem(out, size);
    if (!taken.empty())
        os_move_mem(out, taken.data(), size);
    if (!convert) {
        LOG_PIECE(LOG_BF, LOG_INFO, "%s::size %u, ", __func__, size);
    } else if (size == sizeof(be32)) {
        convert_to_host_order<be32, u32>(out, size);
    } else if (size == sizeof(be16)) {
        convert_to_host_order<be16, u16>(out, size);
    } else {
        LOG(LOG_BF, LOG_WARN, "%s::size %u not supported\n", __func__, size);
    }
}

QaCall::QaCall(const PQT_FRAME &request, PQT_FRAME *to)
    : id(request.CommandId), length(request.Length), parameters{request.Data}, reply(to)
{
}

u32 QaCall::read_word()
{
    u32 value = 0;
    EthGetParamAndShiftBuff(true, sizeof value, &parameters, &value);
    return value;
}

u16 QaCall::read_halfword()
{
    u16 value = 0;
    EthGetParamAndShiftBuff(true, sizeof value, &parameters, &value);
    return value;
}

void QaCall::read_mac_address(u8 *to) { EthGetParamAndShiftBuff(false, ADDR_LEN, &parameters, to); }

// --- values of the reply -------------------------------------------------------------------------------------------
void QaCall::put_word(u32 value)
{
    const be32 wire = value;
    put_bytes(&wire, sizeof wire);
}

void QaCall::put_halfword(u16 value)
{
    const be16 wire = value;
    put_bytes(&wire, sizeof wire);
}

void QaCall::put_bytes(const void *from, u32 count)
{
    if (count > reply_space().size())
        return;
    os_move_mem(reply_space().data(), from, count);
    reply_used += count;
}

static int ResponseToQA(PQT_FRAME *frame, IOCTL_REQ_DATA *req, u32 length, int status)
{
    if (length > PQT_DATA_MAX)
        return -T_EFAULT;
    const be16 wire = u16(status);
    frame->Length = u16(length);
    os_move_mem(frame->Data, &wire, sizeof wire);
    const u32 whole = length + offsetof(PQT_FRAME, Data);
    LOG(LOG_BF, LOG_TRACE, "WRQ->u.data.length = %d, usr_addr:%p, pqt_addr:%p\n", whole, req->pointer, frame);
    if (copy_reply_to_caller(req, {reinterpret_cast<const u8 *>(frame), whole}) == 0)
        return 0;
    LOG(LOG_BF, LOG_ERROR, "copy_to_user() fail in %s\n", __func__);
    return -T_EFAULT;
}

// --- commands of the tool ------------------------------------------------------------------------------------------
const QA_COMMAND *find_qa_command(QA_COMMANDS rows, u32 id)
{
    for (const QA_COMMAND &row : rows)
        if (id == row.id || (id > row.id && id <= row.last))
            return &row;
    return nullptr;
}

static const QA_COMMAND *find_qa_command(u32 id)
{
    for (const QA_COMMANDS &rows : {qa_adapter, qa_rf, qa_statistics, qa_access, qa_thermal, qa_set_1500, qa_txbf,
                                    qa_mu_mimo, qa_icap, qa_set_1600})
        if (const QA_COMMAND *row = find_qa_command(rows, id))
            return row;
    return nullptr;
}

int run_qa_command(VSMP_ADAPTER *pAd, const QA_COMMAND &command, QaCall &qa)
{
    if (!command.handle) {
        if (command.name)
            LOG(LOG_BF, command.level, "%s\n", command.name);
        return PQT_STATUS_OK;
    }
    if (command.needs & QA_IN_TEST && !ate_running(pAd))
        return PQT_STATUS_FAIL;
    if (command.needs & QA_NEEDS_BAND) {
        const s8 band = QL_ATEGetBandIdxByIf(pAd);
        if (band < 0)
            return PQT_STATUS_REFUSED;
        qa.band = u8(band);
    }
    const int status = command.handle(pAd, qa);
    if (status != PQT_STATUS_OK && !(command.needs & QA_KEEPS_VALUES))
        qa.drop_reply_values();
    return status;
}

struct QA_FRAMES {
    PQT_FRAME request, reply;
};

// Runs the command of a request and copies the reply to the tool. Returns 0 even if there is no reply, for example
// because the magic number is wrong or the command is unknown. The tool's buffer is then unchanged.
static int PQT_CMDHandler(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req, QA_FRAMES *frames)
{
    if (frames->request.Magic != PQT_MAGIC)
        return 0;
    QaCall qa(frames->request, &frames->reply);
    LOG(LOG_BF, LOG_INFO, "%s: Command_Id = 0x%04x, testmode_ioctl\n", __func__, qa.id);
    const QA_COMMAND *command = find_qa_command(qa.id);
    const int status = command ? run_qa_command(pAd, *command, qa) : PQT_NO_REPLY;
    return status == PQT_NO_REPLY ? 0 : ResponseToQA(&frames->reply, req, qa.reply_length(), status);
}

static int handle_qa_ioctl(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    auto *frames = os_alloc_zeroed<QA_FRAMES>(pAd);
    if (!frames)
        return -T_ENOMEM;
    int status = -T_EFAULT;
    if (copy_from_user(&frames->request, call.req->pointer, std::min<u32>(call.req->length, sizeof frames->request))) {
        frames->reply = frames->request;
        status = PQT_CMDHandler(pAd, call.req, frames);
    }
    os_free_mem(frames);
    return status;
}

static constexpr IOCTL_CODE_ROW kCodes[] = {{CMD_VSPRIV_IOCTL_PQT_CMD, handle_qa_ioctl}};
const COMMAND_FILE qa_tool_cmds{.codes = kCodes};
