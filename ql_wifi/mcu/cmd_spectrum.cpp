#include "ql_wifi/mcu/cmd_spectrum.h"

#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/mcu/capture_sample.h"
#include "ql_wifi/mcu/cmd_kinds.h"
#include "ql_wifi/mcu/cmd_register.h"
#include "ql_wifi/os/linux/line_writer.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"

#include <utility>

static constexpr const char *kPaths[SPECTRUM_FILE_NUM] = {"/tmp/WifiSpectrum_IQ.txt", "/tmp/WifiSpectrum_LNA_LPF.txt"};
enum : u8 { SAMPLES = 0, GAINS = 1 }; // index of SPECTRUM_CAPTURE::File

// --- the command for captures -----------------------------------------------------------------------------------

enum : u32 { SPECTRUM_SET_PARAM = 0, SPECTRUM_DUMP = 2 }; // RF_TEST_FUNC::FuncIndex

static Status QlCmdWifiSpectrum(VSMP_ADAPTER *pAd, const RF_TEST_FUNC &func)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_WIFI_SPECTRUM,
                      .flags = FW_SET,
                      .expect = FW_ANY_LENGTH,
                      .rsp = EventExtCmdResult,
                      .wait_ms = 5000,
                      .log = LOG_TRACE};
    LOG(LOG_CFG, LOG_TRACE, "%s----------------->", __func__);
    LOG(LOG_FW, LOG_TRACE, "%s: FuncIndex = %d", __func__, u32(func.FuncIndex));
    const Status ret = send_cmd(pAd, __func__, op, func);
    LOG(LOG_CFG, LOG_TRACE, "%s<-----------------", __func__);
    return ret;
}

Status QlCmdWifiSpectrumParamSet(VSMP_ADAPTER *pAd, const ICAP_PARAM &icap)
{
    return QlCmdWifiSpectrum(pAd, make_icap_request(SPECTRUM_SET_PARAM, icap));
}

template <class Result>
static Result run_spectrum_step(VSMP_ADAPTER *pAd, const char *name, Result (*run)(VSMP_ADAPTER *))
{
    LOG(LOG_CFG, LOG_TRACE, "%s----------------->", name);
    const Result ret = run(pAd);
    LOG(LOG_FW, LOG_TRACE, "%s:(ret = %d)", name, ret);
    LOG(LOG_CFG, LOG_TRACE, "%s<-----------------", name);
    return ret;
}

u32 Get_Icap_WifiSpec_Capture_Node_Info(VSMP_ADAPTER *pAd)
{
    constexpr u32 capture_node = 0x10C04;
    LOG(LOG_CFG, LOG_TRACE, "%s----------------->\n", __func__);
    const u32 node = reg_read(pAd, capture_node) & 0xFFFF;
    LOG(LOG_CFG, LOG_TRACE, "%s : CaptureNode = 0x%08x\n", __func__, node);
    LOG(LOG_CFG, LOG_TRACE, "%s<-----------------\n", __func__);
    return node;
}

// --- has the capture ended? -------------------------------------------------------------------------------------

static constexpr u32 STATUS_REGISTER = 0x810C0090, STATUS_RUNS = 0x2;
static constexpr u32 CONTROL_REGISTER = 0x810C00B8, CONTROL_ENABLES = 0x1C000000;

static CAPTURE_STATE poll_and_end_capture(VSMP_ADAPTER *pAd)
{
    REG_ACCESS status{STATUS_REGISTER, 0}, control{CONTROL_REGISTER, 0};
    if (QlCmdMultipleMacRegAccessRead(pAd, &status, 1) != STATUS_OK)
        return CAPTURE_UNKNOWN;
    if (status.Value & STATUS_RUNS)
        return CAPTURE_RUNS;
    if (QlCmdMultipleMacRegAccessRead(pAd, &control, 1) != STATUS_OK)
        return CAPTURE_UNKNOWN;
    control.Value &= ~CONTROL_ENABLES;
    return QlCmdMultipleMacRegAccessWrite(pAd, &control, 1) == STATUS_OK ? CAPTURE_ENDED : CAPTURE_UNKNOWN;
}

CAPTURE_STATE QlCmdWifiSpectrumResultGet(VSMP_ADAPTER *pAd)
{
    return run_spectrum_step(pAd, __func__, poll_and_end_capture);
}

// --- writing the samples to files -------------------------------------------------------------------------------

// Closes both capture files. Each file is first removed from `capture`, so that the command thread drops later packets.
// If this thread is writing a packet, the function waits until it has finished. Fails if the last data of a file could
// not be written, but closes the files even then.
static Status close_capture_files(SPECTRUM_CAPTURE &capture)
{
    constexpr u32 poll_ms = 10;
    Status status = STATUS_OK;
    for (u32 i = 0; i < SPECTRUM_FILE_NUM; i++) {
        kern::File *file = std::exchange(capture.File[i], nullptr);
        while (capture.IsWriting)
            msleep(poll_ms);
        const int error = file ? VsmpOSFileClose(file) : 0;
        if (error) {
            LOG(LOG_ANY, LOG_ERROR, "--> Error %d closing %s", -error, kPaths[i]);
            status = STATUS_FAIL;
        }
    }
    return status;
}

static Status abort_capture_dump(SPECTRUM_CAPTURE &capture)
{
    ignore_failure(close_capture_files(capture)); // the capture has failed in any case
    return STATUS_FAIL;
}

static Status open_capture_files(SPECTRUM_CAPTURE &capture)
{
    constexpr u32 owner_only = 0600;
    for (u32 i = 0; i < SPECTRUM_FILE_NUM; i++) {
        if (VsmpOSFileOpen(&capture.File[i], kPaths[i], OS_FILE_DUMP, owner_only) == 0)
            continue;
        LOG(LOG_ANY, LOG_ERROR, "--> Error opening %s", kPaths[i]);
        return abort_capture_dump(capture);
    }
    return STATUS_OK;
}

static Status dump_capture_to_files(VSMP_ADAPTER *pAd)
{
    constexpr u32 longest_gap_ms = 5000; // after this time without a new packet, the dump has failed
    SPECTRUM_CAPTURE &capture = pAd->Spectrum;
    completion_init(capture.Done);
    capture.DataCounter = 0;
    capture.WriteFailed = 0;
    Get_Icap_WifiSpec_Capture_Node_Info(pAd);
    if (open_capture_files(capture) != STATUS_OK)
        return STATUS_FAIL;
    // If this command fails, no samples will come.
    if (QlCmdWifiSpectrum(pAd, RF_TEST_FUNC{.FuncIndex = SPECTRUM_DUMP}) != STATUS_OK)
        return abort_capture_dump(capture);
    u32 packets;
    do {
        packets = capture.DataCounter;
        if (wait_for_completion_timeout(capture.Done, VSMPMsecsToJiffies(longest_gap_ms)))
            return capture.Status ? STATUS_FAIL : STATUS_OK;
    } while (capture.DataCounter != packets);
    LOG(LOG_ANY, LOG_ERROR, "Dump data timeout");
    return abort_capture_dump(capture);
}

Status QlCmdWifiSpectrumRawDataProc(VSMP_ADAPTER *pAd)
{
    return run_spectrum_step(pAd, __func__, dump_capture_to_files);
}

// Format of a sample in the text files (kPaths). I and Q have 10 or 12 bits each, depending on the point in the
// receiver where the chip takes the samples (node). If sample_bit_width() doesn't know the node, nothing is written.
struct SampleForm {
    u8 bits;
    const char *title, *line;
};
static const SampleForm *sample_format_of(u32 node)
{
    static constexpr SampleForm forms[] = {
        {10, "%s : Dump 1-way RXADC", "%+04d\t%+04d\n"},
        {12, "%s : Dump 1-way RXIQC", "%+05d\t%+05d\n"},
    };
    for (const SampleForm &form : forms)
        if (form.bits == sample_bit_width(node))
            return &form;
    return nullptr;
}

struct SamplePacket {
    u8 reserved0[8];
    le32 number;
    le32 sample[256];
};
WIRE_SIZE(SamplePacket, 1036);

static void write_capture_samples(SPECTRUM_CAPTURE &capture, const SampleForm &form, const SamplePacket &packet)
{
    constexpr const char *name = "ExtEventWifiSpectrumRawDataDumpHandler";
    LineWriter samples(capture.File[SAMPLES], &capture.WriteFailed);
    LineWriter gains(capture.File[GAINS], &capture.WriteFailed);
    for (const u32 sample : packet.sample) {
        LOG(LOG_ANY, LOG_TRACE, form.title, name);
        samples.buffer_line(form.line, extract_signed_bits(sample, form.bits, form.bits),
                            extract_signed_bits(sample, 0, form.bits));
        gains.buffer_line("%+04d\t%+04d\n", lna_index(sample), lpf_index(sample));
        LOG(LOG_ANY, LOG_TRACE, "%s : 0x%08x", name, sample);
    }
}

static void store_sample_packet(VSMP_ADAPTER *pAd, const SamplePacket &packet)
{
    constexpr u8 packet_num = 128;
    SPECTRUM_CAPTURE &capture = pAd->Spectrum;
    capture.Status = 1;
    if (!capture.File[SAMPLES] || !capture.File[GAINS]) {
        LOG(LOG_ANY, LOG_ERROR, "\33[41mfile already closed!!\33[m");
        return;
    }
    if (packet.number > capture.DataCounter) {
        LOG(LOG_ANY, LOG_ERROR, "\33[41mpacket out of order: Pkt num%d, DataCounter %d\33[m", u32(packet.number),
            capture.DataCounter);
        return;
    }
    if (const SampleForm *form = sample_format_of(Get_Icap_WifiSpec_Capture_Node_Info(pAd))) {
        capture.IsWriting = TRUE;
        write_capture_samples(capture, *form, packet);
        capture.IsWriting = FALSE;
    }
    if (++capture.DataCounter < packet_num)
        return;

    LOG(LOG_ANY, LOG_ERROR, "\33[41mDump 128K done !!\33[m");
    capture.DataCounter = 0;
    capture.Status = capture.WriteFailed;
    if (close_capture_files(capture) == STATUS_OK)
        complete(capture.Done);
}

void ExtEventWifiSpectrumRawDataDumpHandler(VSMP_ADAPTER *pAd, std::span<const u8> payload)
{
    LOG(LOG_ANY, LOG_TRACE, "%s----------------->", __func__);
    if (const auto *packet = wire_record_at<SamplePacket>(payload))
        store_sample_packet(pAd, *packet);
    LOG(LOG_ANY, LOG_TRACE, "%s<-----------------", __func__);
}
