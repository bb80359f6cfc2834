// The private command "ATESHOW" prints the settings of the test. The private command "ATEHELP" lists test commands.
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/commands/ate_args.h"
#include "ql_wifi/test_mode/commands/ate_cmds.h"

#define PRINT(...) LOG(LOG_BF, LOG_OFF, __VA_ARGS__)

namespace {

// --- names of modes -------------------------------------------------------------------------------------------------
struct NAMED {
    u32 value;
    const char *name;
};
constexpr NAMED kModes[] = {{1, "ATESTART"}, {2, "TXFRAME"}, {4, "RXFRAME"},  {10, "TXCONT"},
                            {18, "TXCARR"},  {34, "TXCARS"}, {256, "ATESTOP"}};
constexpr NAMED kTxModes[] = {{0, "CCK"}, {1, "OFDM"}, {2, "HT-Mix"}, {3, "GreenField"}};

const char *find_name_or_print_error(std::span<const NAMED> names, u32 value, const char *error, const char *unknown)
{
    for (const NAMED &row : names)
        if (row.value == value)
            return row.name;
    PRINT(error);
    return unknown;
}

// --- printed fields -------------------------------------------------------------------------------------------------
struct FIELD {
    const char *text;
    u32 (*value)(const ATE_CTRL &, const ATE_BAND_INFO &);
};
using Band = const ATE_BAND_INFO;
using Test = const ATE_CTRL;

template <auto MEMBER>
u32 band_field(Test &, Band &band)
{
    return u32(band.*MEMBER);
}
template <auto MEMBER>
u32 test_field(Test &test, Band &)
{
    return u32(test.*MEMBER);
}
template <u32 ANTENNA>
u32 tx_power_of_antenna(Test &test, Band &)
{
    return u32(test.TxPower[ANTENNA]);
}

u32 sequence_number(Test &, Band &band) { return (band.Header[22] | band.Header[23] << 8) >> 4; }
u32 has_long_preamble(Test &, Band &band) { return band.TxMode != MODE_CCK || band.Mcs < 8; }
u32 is_tx_started(Test &test, Band &band)
{
    return &band == test.Band ? test.ToolTxRuns : (band.Mode & ATE_MODE_BIT_TXFRAME) != 0;
}

constexpr FIELD kRadio[] = {
    {"TxAntennaSel = 0x%x\n", band_field<&Band::TxAntennaSel>},
    {"RxAntennaSel = 0x%x\n", band_field<&Band::RxAntennaSel>},
    {"BBPCurrentBW = %u\n", band_field<&Band::BW>},
    {"GI = %u\n", band_field<&Band::Sgi>},
    {"MCS = %u\n", band_field<&Band::Mcs>},
};
constexpr FIELD kChannel[] = {
    {"Channel = %u\n", band_field<&Band::Channel>},
    {"Channel_2nd = %u\n", band_field<&Band::Channel2>},
    {"Ch_Band = %d\n", band_field<&Band::ChannelBand>},
    {"Control Channel = %d\n", band_field<&Band::ControlChannel>},
    {"TxLength = %u\n", band_field<&Band::TxLength>},
    {"TxCount = %u\n", band_field<&Band::TxCount>},
    {"RFFreqOffset = %u\n", band_field<&Band::FreqOffset>},
    {"IPG = %u\n", band_field<&Band::IPG>},
};
constexpr FIELD kTimes[] = {
    {"Duty Cycle = %d%%\n", band_field<&Band::DutyCycle>},
    {"Pkt Tx Time = %d\n", band_field<&Band::PktTxTime>},
};
constexpr FIELD kPowers[] = {
    {"TxPower0 = %d\n", tx_power_of_antenna<0>},
    {"TxPower1 = %d\n", tx_power_of_antenna<1>},
    {"TxPower2 = %d\n", tx_power_of_antenna<2>},
    {"TxPower3 = %d\n", tx_power_of_antenna<3>},
};
constexpr FIELD kBeams[] = {{"ETXBF = %d\n", band_field<&Band::ETxBf>}, {"ITXBF = %d\n", band_field<&Band::ITxBf>}};
constexpr FIELD kFrame[] = {
    {"HW Length = %d\n", band_field<&Band::HdrLen>},
    {"Payload Length = %d\n", band_field<&Band::PayloadLen>},
    {"Sequence = %d\n", sequence_number},
};
constexpr FIELD kExtension[] = {
    {"SKB Allocate = %d\n", band_field<&Band::PktReady>},
    {"TxStatus = %d\n", is_tx_started},
    {"wdev_idx = %d\n", band_field<&Band::wdev_idx>},
    {"QID = %d\n", band_field<&Band::QueIdx>},
    {"PriSel = %d\n", band_field<&Band::PriSel>},
    {"Nss = %d\n", band_field<&Band::Nss>},
    {"PerPktBW = %d\n", band_field<&Band::PerPktBW>},
    {"PrimaryBWSel = %d\n", band_field<&Band::PriSel>},
    {"STBC = %d\n", band_field<&Band::Stbc>},
    {"LDPC = %d\n", band_field<&Band::Ldpc>},
    {"Preamble = %d\n", has_long_preamble},
    {"FixedPayload = %d\n", band_field<&Band::FixedPayload>},
    {"TxDoneCount = %d\n", band_field<&Band::TxDoneCount>},
    {"TxedCount = %d\n", band_field<&Band::TxedCount>},
    {"Thermal Value = %d\n", band_field<&Band::ThermalValue>},
};
constexpr FIELD kTest[] = {
    {"Current_Init_Thread= %d \n", [](Test &test, Band &) { return test.TxThread.Index; }},
    {"Dequeue Count= %d \n", [](Test &test, Band &) { return test.TxThread.DequeueCount; }},
    {"fgEBfEverEnabled= %d \n", test_field<&Test::BfEverEnabled>},
    {"TXBF INFO Length= %d \n", [](Test &test, Band &) { return u32(test.BfReport.Length); }},
    {"MU Enable= %d \n", test_field<&Test::MuEnable>},
    {"MU Users= %d \n", test_field<&Test::MuUsers>},
    {"wcid_ref= %d \n", test_field<&Test::Wcid>},
};

void print_title(const char *text, u32 number = 0)
{
    constexpr char rule[] = "=============================================\n";
    PRINT(rule);
    PRINT(text, number);
    PRINT(rule);
}

void print_fields(Test &test, Band &band, std::span<const FIELD> fields)
{
    for (const FIELD &field : fields)
        PRINT(field.text, s32(field.value(test, band)));
}

void show_band_summary(Test &test, Band &band)
{
    print_title("\tBand %d INFO\n", u32(&band - test.Band));
    PRINT("ATE Mode = %s\n",
          find_name_or_print_error(kModes, band.Mode, "ERROR! Unknown ATE mode!\n", "Unknown ATE mode"));
    print_fields(test, band, kRadio);
    PRINT("TxMode = %s\n",
          find_name_or_print_error(kTxModes, band.TxMode, "ERROR! Unknown TxMode!\n", "Unknown TxMode"));
    PRINT("Addr1 = %pM\n", band.Addr1);
    PRINT("Addr2 = %pM\n", band.Addr2);
    PRINT("Addr3 = %pM\n", band.Addr3);
    print_fields(test, band, kChannel);
    if (&band == test.Band)
        PRINT("Payload = 0x%02x\n", band.Payload[0]);
    print_fields(test, band, kTimes);
    print_title("\tTx Power INFO\n");
    print_fields(test, band, kPowers);
}

void show_band_details(Test &test, Band &band)
{
    print_title("\tTXBF INFO\n");
    print_fields(test, band, kBeams);
    print_title("\tTx FRAME INFO\n");
    print_fields(test, band, kFrame);
    print_title("\tExtension INFO\n");
    print_fields(test, band, kExtension);
    print_fields(test, band, kTest);
}

bool SetATEShow(VSMP_ADAPTER *pAd, char *text)
{
    if (is_null_or_empty(text)) {
        LOG(LOG_ANY, LOG_ERROR, "%s: No parameters!! \n", __func__);
        LOG(LOG_ANY, LOG_ERROR, "%s: Please use parameter 0 for Summary INFO, 1 for Detail INFO!! \n", __func__);
        return false;
    }
    const s8 band = QL_ATEGetBandIdxByIf(pAd);
    if (band < 0)
        return false;
    s32 detailed = 0;
    for (u32 more = parse_and_count_numbers(text, {&detailed, 1}); more > 1; more--)
        LOG(LOG_ANY, LOG_OFF, "%s: set wrong parameters\n", __func__);
    const ATE_CTRL &test = pAd->ATECtrl;
    LOG(LOG_ANY, LOG_OFF, "%s: ExtendInfo = %d \n", __func__, u8(detailed));
    LOG(LOG_ANY, LOG_OFF, "%s: band_idx = %d !!!!!\n", __func__, band);
    LOG(LOG_ANY, LOG_OFF, "%s: ATE Mode = 0x%x !!!!!\n", __func__, test.Band[band].Mode);
    show_band_summary(test, test.Band[band]);
    if (u8(detailed))
        show_band_details(test, test.Band[band]);
    return true;
}

// --- the command "ATEHELP" ------------------------------------------------------------------------------------------
bool SetATEHelp(VSMP_ADAPTER *, char *)
{
    static constexpr const char *lines[] = {
        "ATE=ATESTART, ATESTOP, TXCONT, TXCARR, TXCARS, TXFRAME, RXFRAME\n",
        "ATEDA, set the frame's first address\n",
        "ATESA, set the frame's third address\n",
        "ATEBSSID, set the frame's second address\n",
        "ATECHANNEL, set Channel, range 0~14\n",
        "ATETXPOW0, set power level of antenna 1\n",
        "ATETXPOW1, set power level of antenna 2\n",
        "ATETXANT, set TX antenna. 0: all, 1: antenna one, 2: antenna two\n",
        "ATERXANT, set RX antenna. 0: all, 1~3: one antenna\n",
        "ATETXBW, set bandwidth. 0: 20MHz, 1: 40MHz\n",
        "ATETXLEN, set Frame length, range 24~%d\n",
        "ATETXCNT, set how many frames are sent\n",
        "ATETXMCS, set the rate\n",
        "ATETXMODE, set Tx Mode. 0: CCK, 1: OFDM, 2: HT-Mix, 3: GreenField, 4: VHT\n",
        "ATETXGI, set guard interval. 0: long, 1: short\n",
        "ATERXFER, accepted without effect\n",
        "ATERRF, show all RF registers\n",
        "ATELDE2P, load the EEPROM image from a file\n",
        "ATERE2P, show the EEPROM image\n",
        "ATEAUTOALC, accepted without effect\n",
        "ATEIPG, set the gap between frames\n",
        "ATEPAYLOAD, set the payload's pattern, two hexadecimal digits\n",
        "ATESHOW, show all parameters of the test. 0: summary, 1: details\n",
        "ATEHELP, online help\n",
    };
    constexpr u32 longest = 2312;
    for (const char *line : lines)
        PRINT(line, longest);
    return true;
}

constexpr PRIV_CMD_ENTRY kSet[] = {{"ATESHOW", SetATEShow}, {"ATEHELP", SetATEHelp}};

} // namespace

const COMMAND_FILE ate_show_cmds{.set = kSet};
