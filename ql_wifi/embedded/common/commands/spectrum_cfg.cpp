#include "ql_wifi/embedded/common/commands/spectrum_cfg.h"

#include "ql_wifi/embedded/common/channels/channel_tables.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/capture_sample.h"
#include "ql_wifi/mcu/cmd_register.h"
#include "ql_wifi/mcu/cmd_spectrum.h"
#include "ql_wifi/os/linux/line_writer.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

#include <cstring>

static void log_function_entry(const char *name) { LOG(LOG_CFG, LOG_TRACE, "%s----------------->\n", name); }
static void log_function_exit(const char *name) { LOG(LOG_CFG, LOG_TRACE, "%s<-----------------\n", name); }

// --- settings of a capture ------------------------------------------------------------------------------------------
// Returns the band of the capture node: RF_CAP_*, or 0 if the node belongs to neither band. If the card uses a single
// band, all nodes belong to this band.
static u8 rf_of_capture_node(VSMP_ADAPTER *pAd, u32 node)
{
    constexpr u32 last_of_first = 12;
    if (!pAd->CommonCfg.dbdc_mode)
        return channel_2_rfic(HcGetRadioChannel(pAd));
    if (!sample_bit_width(node))
        return 0;
    return (node & 0xF) <= last_of_first ? RF_CAP_2G : RF_CAP_5G;
}

u32 Get_Icap_WifiSpec_CentralFreq_Info(VSMP_ADAPTER *pAd, u32 node)
{
    log_function_entry(__func__);
    const u8 radio = rf_of_capture_node(pAd, node);
    const u8 channel = radio ? HcGetCentralChByRf(pAd, radio) : 0;
    u32 mhz = 0;
    for (const CH_HZ_ID &row : CH_HZ_ID_MAP)
        if (row.Channel == channel && !mhz)
            mhz = row.Mhz;
    LOG(LOG_CFG, LOG_TRACE, "%s : CentralCh = %d\n", __func__, channel);
    LOG(LOG_CFG, LOG_TRACE, "%s : CentralFreq = %d\n", __func__, mhz);
    log_function_exit(__func__);
    return mhz;
}

u32 Get_Icap_WifiSpec_Bw_Info(VSMP_ADAPTER *pAd, u32 node)
{
    constexpr u8 codes[] = {0, 1, 2, 2, 0, 0, 2}; // index: BW_*
    log_function_entry(__func__);
    const u8 radio = rf_of_capture_node(pAd, node);
    const s8 bw = radio ? HcGetBwByRf(pAd, radio) : s8(BW_20);
    const u32 code = bw >= 0 && u32(bw) < std::size(codes) ? codes[bw] : 0;
    LOG(LOG_CFG, LOG_TRACE, "%s : Bw = %d\n", __func__, bw);
    LOG(LOG_CFG, LOG_TRACE, "%s : CaptureBw = %d\n", __func__, code);
    log_function_exit(__func__);
    return code;
}

bool Get_Icap_WifiSpec_WirelessInfo(VSMP_ADAPTER *pAd, const char *value)
{
    const s32 what = os_str_tol(value, nullptr, 10);
    if (what == 0)
        Get_Icap_WifiSpec_CentralFreq_Info(pAd, Get_Icap_WifiSpec_Capture_Node_Info(pAd));
    if (what == 1)
        Get_Icap_WifiSpec_Bw_Info(pAd, Get_Icap_WifiSpec_Capture_Node_Info(pAd));
    return true;
}

// --- a capture ------------------------------------------------------------------------------------------------------
bool Set_Icap_WifiSpec_Switch(VSMP_ADAPTER *pAd, const char *value)
{
    const u8 mode = u8(os_str_tol(value, nullptr, 10));
    const bool is_known = mode == 1 || mode == 2 || mode == 4;
    return (QlCmdRfTestSwitchMode(pAd, is_known ? mode : 0, 0, 8)) == STATUS_OK;
}

// Reads the address whose frames trigger the capture. The chip compares it in two words. A bit in the second word marks
// the address as valid.
static bool parse_trigger_address(std::span<const char> digits, ICAP_PARAM *icap)
{
    constexpr u32 has_address = 1u << 16;
    char text[2 * ADDR_LEN + 1] = {};
    u8 addr[ADDR_LEN];
    if (digits.size() != 2 * ADDR_LEN)
        return false;
    os_move_mem(text, digits.data(), 2 * ADDR_LEN);
    if (read_hex_bytes(text, addr) != ADDR_LEN)
        return false;
    icap->SourceAddrLSB = addr[0] | addr[1] << 8 | addr[2] << 16 | u32(addr[3]) << 24;
    icap->SourceAddrMSB = addr[4] | addr[5] << 8 | has_address;
    return true;
}

static bool parse_capture_settings(const char *text, ICAP_PARAM *icap)
{
    constexpr u32 address_at = 8, field_num = 10;
    u32 field[field_num] = {};
    for (u32 i = 0; i < field_num; i++) {
        const auto length = u32(std::strcspn(text, ":"));
        if (i != address_at)
            field[i] = u32(os_str_tol(text, nullptr, 16));
        else if (!parse_trigger_address({text, length}, icap))
            return false;
        if (!text[length])
            break;
        text += length + 1;
    }
    icap->Trigger = field[0];
    icap->RingCapEn = field[1];
    icap->TriggerEvent = field[2];
    icap->CaptureNode = field[3];
    icap->CaptureLen = field[4];
    icap->CapStopCycle = field[5];
    icap->BW = u8(field[6]);
    icap->MACTriggerEvent = field[7];
    icap->Band = field[9];
    return true;
}

void log_capture_settings(const char *who, const ICAP_PARAM &icap)
{
    LOG(LOG_CFG, LOG_TRACE,
        "%s : \n Trigger = 0x%08x\n RingCapEn  = 0x%08x\n TriggerEvent  = 0x%08x\n CaptureNode = 0x%08x\n"
        " CaptureLen = 0x%08x\n CapStopCycle = 0x%08x\n BW = 0x%08x\n MACTriggerEvent = 0x%08x\n"
        " SourceAddrLSB = 0x%08x\n SourceAddrMSB = 0x%08x\n Band = 0x%08x\n",
        who, icap.Trigger, icap.RingCapEn, icap.TriggerEvent, icap.CaptureNode, icap.CaptureLen, icap.CapStopCycle,
        icap.BW, icap.MACTriggerEvent, icap.SourceAddrLSB, icap.SourceAddrMSB, icap.Band);
}

bool Set_Icap_WifiSpec_Param(VSMP_ADAPTER *pAd, const char *value)
{
    ICAP_PARAM icap{};
    if (!parse_capture_settings(value, &icap))
        return false;
    log_capture_settings(__func__, icap);
    return (sample_bit_width(icap.CaptureNode) ? QlCmdWifiSpectrumParamSet(pAd, icap)
                                               : QlCmdRfTestIcapParamSet(pAd, icap)) == STATUS_OK;
}

// Logs whether the capture is still running. Returns true if the firmware answered, also if the capture is still
// running.
bool Get_Icap_WifiSpec_Result(VSMP_ADAPTER *pAd, const char *)
{
    if (!sample_bit_width(Get_Icap_WifiSpec_Capture_Node_Info(pAd)))
        return QlCmdRfTestIcapResultGet(pAd) == STATUS_OK;
    return QlCmdWifiSpectrumResultGet(pAd) != CAPTURE_UNKNOWN;
}

bool Get_Icap_WifiSpec_RawData_Proc(VSMP_ADAPTER *pAd, const char *)
{
    return QlCmdWifiSpectrumRawDataProc(pAd) == STATUS_OK;
}

// --- capture memory, written to text files --------------------------------------------------------------------------
namespace {

class DumpFile {
  public:
    explicit DumpFile(const char *its_path) : path(its_path), file(open(path)), lines(file, &failed) {}
    ~DumpFile() { close(); }
    DumpFile(const DumpFile &) = delete;

    bool is_open() const { return file; }
    template <class... Args>
    void add(const char *format, const Args &...args)
    {
        lines.buffer_line(format, args...);
    }
    bool close() // returns false if the file is incomplete
    {
        if (!file)
            return false;
        lines.flush();
        const int error = VsmpOSFileClose(file);
        if (error)
            LOG(LOG_ANY, LOG_TRACE, "--> Error %d closing %s\n", -error, path);
        file = nullptr;
        return !error && !failed;
    }

  private:
    static kern::File *open(const char *path)
    {
        kern::File *file;
        if (VsmpOSFileOpen(&file, path, OS_FILE_DUMP, FILE_MODE_OWNER_ONLY) != 0)
            LOG(LOG_ANY, LOG_ERROR, "--> Error opening %s\n", path);
        return file;
    }

    const char *path;
    kern::File *file; // null: the file is closed
    u8 failed = FALSE;
    LineWriter lines;
};

struct VmallocBuffer { // allocated with vmalloc, because some buffers are too large for the usual allocator
    explicit VmallocBuffer(u32 size) : at(VsmpOsVmalloc(size)) {}
    ~VmallocBuffer() { VsmpOsVfree(at); }
    VmallocBuffer(const VmallocBuffer &) = delete;
    void *const at;
};

constexpr u32 CAPTURE_START = 0x100000, CAPTURE_END = 0x160000, UPPER_BANKS = 0x140000;

// Reads words whose addresses are `step` bytes apart. Stops at the first read that fails, because each command costs
// seconds if the firmware does not answer.
template <class Take>
Status read_capture_words(VSMP_ADAPTER *pAd, u32 address, u32 step, u32 num, const Take &take)
{
    constexpr u32 at_once = 128;
    const VmallocBuffer buffer(at_once * sizeof(REG_ACCESS));
    if (!buffer.at)
        return STATUS_FAIL;
    const std::span list(static_cast<REG_ACCESS *>(buffer.at), at_once);
    for (u32 first = 0; first < num; first += at_once) {
        for (REG_ACCESS &access : list) {
            access = {address, 0};
            address += step;
        }
        if (const Status status = QlCmdMultipleMacRegAccessRead(pAd, list.data(), at_once); status != STATUS_OK)
            return status;
        for (const REG_ACCESS &access : list)
            take(access);
    }
    return STATUS_OK;
}

// Reads `num` memory banks, one after the other. Their words alternate: each bank has every num-th word.
template <class Take>
Status read_capture_banks(VSMP_ADAPTER *pAd, u32 address, u32 num, const Take &take)
{
    for (u32 bank = 0; bank < num; bank++)
        if (const Status status = read_capture_words(pAd, address + 4 * bank, 4 * num, CAPTURE_BANK_WORDS, take);
            status != STATUS_OK)
            return status;
    return STATUS_OK;
}

// --- the whole memory
bool dump_raw_capture(VSMP_ADAPTER *pAd)
{
    DumpFile file("/tmp/RBISTRawDataDump.txt");
    if (!file.is_open())
        return false;
    const Status status =
        read_capture_words(pAd, CAPTURE_START, 4, (CAPTURE_END - CAPTURE_START) / 4,
                           [&](const REG_ACCESS &word) { file.add("0x%08x = 0x%08x\n", word.Address, word.Value); });
    return file.close() && status == STATUS_OK;
}

// --- samples of four receive paths
u32 rx_path_sample_bits(u32 node) // width of I and of Q in bits; 0: the node has no samples of four receive paths
{
    if (node == 6) {
        LOG(LOG_CFG, LOG_TRACE, "Dump 4-Way RXADC ---->\n");
        return 10;
    }
    if (node != 8 && node != 9)
        return 0;
    LOG(LOG_CFG, LOG_TRACE, "Dump 4-Way IQC ---->\n");
    return 12;
}

// Returns the bits of a sample, beginning with first_bit. The 96 bits at one position contain the samples of all
// receive paths, with the first path in the lowest bits.
u32 rx_path_sample(const CAPTURE_MEMORY &memory, u32 position, u32 first_bit)
{
    const u32 group = first_bit / 32;
    const u64 low = memory.Group[group][position];
    const u64 high = group + 1 < std::size(memory.Group) ? memory.Group[group + 1][position] : 0;
    return u32((low | high << 32) >> first_bit % 32);
}

bool write_capture_group(const char *path, std::span<const u32> words)
{
    DumpFile file(path);
    for (u32 i = 0; file.is_open() && i < words.size(); i++)
        file.add("0x%08x\n", words[i]);
    return file.close();
}

bool write_rx_path_samples(const char *path, const CAPTURE_MEMORY &memory, u32 way, u32 bits)
{
    DumpFile file(path);
    for (u32 i = 0; file.is_open() && i < CAPTURE_GROUP_WORDS; i++) {
        const u32 sample = bits ? rx_path_sample(memory, i, way * 2 * bits) : 0;
        file.add("%+04d\t%+04d\n", bits ? extract_signed_bits(sample, bits, bits) : 0,
                 bits ? extract_signed_bits(sample, 0, bits) : 0);
    }
    return file.close();
}

bool dump_capture_by_rx_path(VSMP_ADAPTER *pAd)
{
    constexpr const char *groups[] = {"/tmp/IcapRearrangeForStopAddr_Bank0_3Data.txt",
                                      "/tmp/IcapRearrangeForStopAddr_Bank4_7Data.txt",
                                      "/tmp/IcapRearrangeForStopAddr_Bank8_11Data.txt"};
    constexpr const char *ways[] = {"/tmp/IcapI_0Q_0Dump.txt", "/tmp/IcapI_1Q_1Dump.txt", "/tmp/IcapI_2Q_2Dump.txt",
                                    "/tmp/IcapI_3Q_3Dump.txt"};
    const VmallocBuffer buffer(sizeof(CAPTURE_MEMORY));
    auto *memory = static_cast<CAPTURE_MEMORY *>(buffer.at);
    if (!memory || Get_Icap_WifiSpec_Rbist_Data(pAd, memory) != STATUS_OK)
        return false;
    for (u32 i = 0; i < std::size(groups); i++)
        if (!write_capture_group(groups[i], memory->Group[i]))
            return false;
    const u32 bits = rx_path_sample_bits(Get_Icap_WifiSpec_Capture_Node_Info(pAd));
    for (u32 way = 0; way < std::size(ways); way++)
        if (!write_rx_path_samples(ways[way], *memory, way, bits))
            return false;
    return true;
}

// --- samples of one receive path, with the gains of the receiver
bool dump_spectrum_samples(VSMP_ADAPTER *pAd)
{
    DumpFile data("/tmp/WifiSpectrumData.txt"), samples("/tmp/WifiSpectrumIQDump.txt"),
        gains("/tmp/WifiSpectrumLNA_LPF_IndexDump.txt");
    if (!data.is_open() || !samples.is_open() || !gains.is_open())
        return false;
    const u32 bits = sample_bit_width(Get_Icap_WifiSpec_Capture_Node_Info(pAd));
    const Status status = read_capture_banks(pAd, UPPER_BANKS, 4, [&](const REG_ACCESS &word) {
        const u32 sample = word.Value;
        data.add("0x%08x\n", sample);
        if (!bits)
            return;
        LOG(LOG_CFG, LOG_TRACE, bits == 10 ? "Dump 1-Way RXADC/LNA/LPF ---->\n" : "Dump 1-Way RXIQC/LNA/LPF ---->\n");
        samples.add("%+04d\t%+04d\n", extract_signed_bits(sample, bits, bits), extract_signed_bits(sample, 0, bits));
        gains.add("%+04d\t%+04d\n", lna_index(sample), lpf_index(sample));
    });
    const bool written[] = {data.close(), samples.close(), gains.close()};
    return status == STATUS_OK && written[0] && written[1] && written[2];
}

} // namespace

Status Get_Icap_WifiSpec_Rbist_Data(VSMP_ADAPTER *pAd, CAPTURE_MEMORY *memory)
{
    constexpr u32 stop_address = 0x810C00B4;
    u32 *next = memory->Group[0];
    const auto keep = [&next](const REG_ACCESS &word) { *next++ = word.Value; };
    REG_ACCESS stop{stop_address, 0};
    Status status = read_capture_banks(pAd, CAPTURE_START, 8, keep);
    if (status == STATUS_OK)
        status = read_capture_banks(pAd, UPPER_BANKS, 4, keep);
    if (status == STATUS_OK)
        status = QlCmdMultipleMacRegAccessRead(pAd, &stop, 1);
    if (status != STATUS_OK)
        return status;

    LOG(LOG_CFG, LOG_TRACE, "RBISTCR9:0x%08x, Wrap: %d\n", stop.Value, 0);
    const u32 last = (stop.Value - CAPTURE_START) / 4;
    for (u32(&group)[CAPTURE_GROUP_WORDS] : memory->Group)
        if (last < CAPTURE_GROUP_WORDS)
            os_zero_mem(group + last + 1, (CAPTURE_GROUP_WORDS - last - 1) * sizeof *group);
    return STATUS_OK;
}

bool Get_Icap_WifiSpec_Sysram(VSMP_ADAPTER *pAd, const char *value)
{
    static constexpr bool (*kDumps[])(VSMP_ADAPTER *) = {dump_raw_capture, dump_capture_by_rx_path,
                                                         dump_spectrum_samples};
    log_function_entry(__func__);
    const auto which = u32(os_str_tol(value, nullptr, 10));
    if (which < std::size(kDumps) && !kDumps[which](pAd))
        return false;
    log_function_exit(__func__);
    return true;
}

// --- receiver tests -------------------------------------------------------------------------------------------------
#define CHECKING_LOG(tag)                                                                                              \
    "%s: " tag " Input Checking Log \n"                                                                                \
    "\t\t\t\t--------------------------------------------------------------\n"

static u8 antenna_mask_to_index(s32 antenna) // the mask must have one bit; other values are returned unchanged
{
    const u8 mask = u8(antenna);
    return mask == 1 || mask == 2 || mask == 4 || mask == 8 ? u8(__builtin_ctz(mask)) : mask;
}

bool Set_IRR_ADC(VSMP_ADAPTER *pAd, const char *value)
{
    s32 field[7] = {};
    parse_number_list(value, field, ":");
    const u32 freq = u32(field[1]);
    const u8 ant = antenna_mask_to_index(field[0]), bw = u8(field[2]), sx = u8(field[3]), band = u8(field[4]);
    const u8 run_type = u8(field[5]), f_type = u8(field[6]);
    LOG(LOG_CFG, LOG_TRACE,
        CHECKING_LOG("<SetADC>") "\t\t\t\tChannelFreq = %d \n\t\t\t\tAntIndex = %d \n\t\t\t\tBW = %d \n"
                                 "\t\t\t\tSX = %d \n\t\t\t\tDbdcIdx = %d \n\t\t\t\tRunType = %d \n"
                                 "\t\t\t\tFType = %d \n\n",
        __func__, freq, ant, bw, sx, band, run_type, f_type);
    return QlCmdRfTestSetADC(pAd, freq, ant, bw, sx, band, run_type, f_type) == STATUS_OK;
}

bool Set_IRR_RxGain(VSMP_ADAPTER *pAd, const char *value)
{
    s32 field[4] = {};
    parse_number_list(value, field, ":");
    const u8 lpf_gain = u8(field[0]), lna = u8(field[1]), band = u8(field[2]), ant = antenna_mask_to_index(field[3]);
    LOG(LOG_CFG, LOG_TRACE,
        CHECKING_LOG("<SetRxGain>") "\t\t\t\tLPFG = %d \n\t\t\t\tLNA = %d \n\t\t\t\tDbdcIdx = %d \n"
                                    "\t\t\t\tAntIndex = %d \n\n",
        __func__, lpf_gain, lna, band, ant);
    return QlCmdRfTestSetRxGain(pAd, lpf_gain, lna, band, ant) == STATUS_OK;
}

bool Set_IRR_TTG(VSMP_ADAPTER *pAd, const char *value)
{
    s32 field[4] = {};
    parse_number_list(value, field, ":");
    const u32 tone_freq = u32(field[1]), channel_freq = u32(field[2]);
    const u8 power_idx = u8(field[0]), band = u8(field[3]);
    LOG(LOG_CFG, LOG_TRACE,
        CHECKING_LOG("<SetTTG>") "\t\t\t\tChannelFreq = %d \n\t\t\t\tToneFreq = %d \n\t\t\t\tTTGPwrIdx = %d \n"
                                 "\t\t\t\tDbdcIdx = %d \n\n",
        __func__, channel_freq, tone_freq, power_idx, band);
    return QlCmdRfTestSetTTG(pAd, channel_freq, tone_freq, power_idx, band) == STATUS_OK;
}

bool Set_IRR_TTGOnOff(VSMP_ADAPTER *pAd, const char *value)
{
    s32 field[3] = {};
    parse_number_list(value, field, ":");
    const u8 enable = u8(field[0]), band = u8(field[1]), ant = antenna_mask_to_index(field[2]);
    LOG(LOG_CFG, LOG_TRACE,
        CHECKING_LOG("<SetTTGOnOff>") "\t\t\t\tTTGEnable = %d \n\t\t\t\tDbdcIdx = %d \n\t\t\t\tAntIndex = %d \n\n",
        __func__, enable, band, ant);
    return QlCmdRfTestSetTTGOnOff(pAd, enable, band, ant) == STATUS_OK;
}

// --- table of commands ----------------------------------------------------------------------------------------------
template <bool (*Run)(VSMP_ADAPTER *, const char *)>
static bool run_const_text_command(VSMP_ADAPTER *pAd, char *value)
{
    return Run(pAd, value);
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"Icap_WifiSpec_Switch", run_const_text_command<Set_Icap_WifiSpec_Switch>},
    {"Icap_WifiSpec_Param", run_const_text_command<Set_Icap_WifiSpec_Param>},
    {"Icap_WifiSpec_Result", run_const_text_command<Get_Icap_WifiSpec_Result>},
    {"Icap_WifiSpec_RawDataProc", run_const_text_command<Get_Icap_WifiSpec_RawData_Proc>},
    {"Icap_WifiSpec_WirelessInfo", run_const_text_command<Get_Icap_WifiSpec_WirelessInfo>},
    {"Icap_WifiSpec_Sysram", run_const_text_command<Get_Icap_WifiSpec_Sysram>},
    {"IRR_ADC", run_const_text_command<Set_IRR_ADC>},
    {"IRR_RxGain", run_const_text_command<Set_IRR_RxGain>},
    {"IRR_TTG", run_const_text_command<Set_IRR_TTG>},
    {"IRR_TTGOnOff", run_const_text_command<Set_IRR_TTGOnOff>},
};
const COMMAND_FILE spectrum_cfg_cmds{.set = kSet};
