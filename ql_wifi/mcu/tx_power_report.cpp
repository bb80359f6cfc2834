#include "ql_wifi/mcu/tx_power_report.h"

#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

enum : u8 { SHOW_INFO = 0, COMP_TABLE = 1, EPA_INFO = 2 }; // kinds of reports; the first byte of a report is its kind

// --- the report that is printed ---------------------------------------------------------------------------------

struct TxPowerState { // in arrays of two elements, the index is the band
    u8 kind, epa_2g, epa_5g, reserved3;
    u8 sku_on[2];
    struct Limits {
        u8 rate[TX_POWER_COMP_NUM], streams[4], reserved53[2];
    } sku[2];
    u8 percent_on[2], power_drop[2];
    // backoff_now contains the values that are now in the chip's registers.
    u8 backoff_on[2], backoff_with[2][10], backoff_without[2][10], backoff_now[2][10];
    u8 bound_on, bound, bound_now;
    u8 thermal_on, thermal, reserved187;
    struct Tmac {
        u8 rate[TX_POWER_COMP_NUM], max, min, reserved51[4];
    } tmac[2];
};
WIRE_SIZE(TxPowerState, 298);

static constexpr const char *kRates[TX_POWER_COMP_NUM] = {
    "CCK_1M2M",  "CCK_5M11M",   "OFDM_6M9M",   "OFDM_12M18M", "OFDM_24M36M", "OFDM_48M",  "OFDM_54M",
    "HT20_M0",   "HT20_M32",    "HT20_M1M2",   "HT20_M3M4",   "HT20_M5",     "HT20_M6",   "HT20_M7",
    "HT40_M0",   "HT40_M32",    "HT40_M1M2",   "HT40_M3M4",   "HT40_M5",     "HT40_M6",   "HT40_M7",
    "VHT20_M0",  "VHT20_M1M2",  "VHT20_M3M4",  "VHT20_M5M6",  "VHT20_M7",    "VHT20_M8",  "VHT20_M9",
    "VHT40_M0",  "VHT40_M1M2",  "VHT40_M3M4",  "VHT40_M5M6",  "VHT40_M7",    "VHT40_M8",  "VHT40_M9",
    "VHT80_M0",  "VHT80_M1M2",  "VHT80_M3M4",  "VHT80_M5M6",  "VHT80_M7",    "VHT80_M8",  "VHT80_M9",
    "VHT160_M0", "VHT160_M1M2", "VHT160_M3M4", "VHT160_M5M6", "VHT160_M7",   "VHT160_M8", "VHT160_M9",
};
static constexpr const char *kStreams[] = {"1SS_OFFSET", "2SS_OFFSET", "3SS_OFFSET", "4SS_OFFSET"};

#define RULE "|----------------------------------------------------------------------|"

static void print_report_title(const char *title)
{
    LOG(LOG_FW, LOG_OFF, RULE);
    LOG(LOG_FW, LOG_OFF, "| %-68s |", title);
    LOG(LOG_FW, LOG_OFF, RULE);
}

static void print_value(const char *name, u8 value) { LOG(LOG_FW, LOG_OFF, "| %-26s: 0x%02x%37s|", name, value, ""); }

static void print_value_per_band(const char *name, u8 band0, u8 band1)
{
    LOG(LOG_FW, LOG_OFF, "| Band0 %-20s: 0x%02x | Band1 %-20s: 0x%02x  |", name, band0, name, band1);
}

static void print_tx_power_limits(const TxPowerState &state)
{
    print_report_title("SKU Info");
    print_value_per_band("SKU Enable", state.sku_on[0], state.sku_on[1]);
    for (u32 i = 0; i < TX_POWER_COMP_NUM; i++)
        print_value_per_band(kRates[i], state.sku[0].rate[i], state.sku[1].rate[i]);
    for (u32 i = 0; i < std::size(kStreams); i++)
        print_value_per_band(kStreams[i], state.sku[0].streams[i], state.sku[1].streams[i]);
}

static void print_power_backoff(const TxPowerState &state)
{
    print_report_title("BF Backoff Info");
    print_value_per_band("BF Backoff Enable", state.backoff_on[0], state.backoff_on[1]);
    const struct {
        const char *name;
        const u8 (*values)[10];
    } tables[] = {{"BF Backoff On", state.backoff_with},
                  {"BF Backoff Off", state.backoff_without},
                  {"BF Backoff CR", state.backoff_now}};
    for (const auto &table : tables)
        for (u32 i = 0; i < std::size(table.values[0]); i++)
            print_value_per_band(table.name, table.values[0][i], table.values[1][i]);
}

static void print_tmac_power(const char *title, const TxPowerState::Tmac &tmac)
{
    const auto print = [](const char *name, u8 value) {
        LOG(LOG_FW, LOG_OFF, "| %-14s Power DAC value: 0x%x,   Power Decimal value: %d", name, value, value);
    };
    print_report_title(title);
    for (u32 i = 0; i < TX_POWER_COMP_NUM; i++)
        print(kRates[i], tmac.rate[i]);
    print("MAX", tmac.max);
    print("MIN", tmac.min);
}

static void EventTxPowerShowInfo(const TxPowerState &state)
{
    print_report_title("EPPROME Info");
    print_value("EPA_2G", state.epa_2g);
    print_value("EPA_5G", state.epa_5g);
    print_tx_power_limits(state);
    print_report_title("Power Percentage Info");
    print_value_per_band("Percentage Enable", state.percent_on[0], state.percent_on[1]);
    print_value_per_band("Power Drop", state.power_drop[0], state.power_drop[1]);
    print_power_backoff(state);
    print_report_title("Power Upper Bound Info");
    print_value("Upper Bound Enable", state.bound_on);
    print_value("Upper Bound", state.bound);
    print_value("Upper Bound (0x820F4080)", state.bound_now);
    print_report_title("Thermal Compensation Info");
    print_value("Compensation Enable", state.thermal_on);
    print_value("Compensation", state.thermal);
    print_tmac_power("TMAC Info (Band0)", state.tmac[0]);
    print_tmac_power("TMAC Info (Band1)", state.tmac[1]);
    LOG(LOG_FW, LOG_OFF, RULE);
}

// --- reports that the driver stores -----------------------------------------------------------------------------

struct CompTables {
    u8 kind, reserved1[3];
    u8 tables[sizeof(PowerLimits::TxPowerCompTable)]; // tables of both bands
};
WIRE_SIZE(CompTables, 396);

void handle_tx_power_report(VSMP_ADAPTER *pAd, std::span<const u8> payload)
{
    const u8 kind = payload.empty() ? u8(0xFF) : payload[0];
    if (kind == SHOW_INFO) {
        if (const auto *state = wire_record_at<TxPowerState>(payload))
            EventTxPowerShowInfo(*state);
    } else if (kind == COMP_TABLE) {
        if (const auto *comp = wire_record_at<CompTables>(payload))
            os_move_mem(pAd->TxPowerCompTable, comp->tables, sizeof comp->tables);
    } else if (kind == EPA_INFO && payload.size() > 1) {
        pAd->EPAInfo = payload[1];
    }
}
