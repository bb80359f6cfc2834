// Tables of profile keys. A row contains how the key's value is read, which function stores it, and what is logged. The
// rows are in the files profile_*.cpp.
#pragma once

#include "ql_wifi/embedded/common/profile/profile_text.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"

struct PROFILE {
    VSMP_ADAPTER *pAd;
    char *value; // buffer of PROFILE_VALUE_SIZE bytes for the value that was read last
    const char *text;
};

struct PROFILE_KEY {
    const char *key;
    u8 trim;
    void (*read)(const PROFILE &, const PROFILE_KEY &); // load_single_value, load_value_per_bss or a similar function
    // Stores the value, or one element of a list. idx: position in the list. Returns the number to log.
    s32 (*set)(VSMP_ADAPTER *, u32 idx, char *text);
    // Log format for the stored value. For a list, the position comes before the value. Null: nothing is logged, or the
    // setter writes the log.
    const char *line = nullptr;
    u8 level = LOG_TRACE;
    const char *const *names = nullptr; // names[0] is logged for 0, names[1] for any other value
};

bool read_profile_value(const PROFILE &, const char *key, u32 size, u8 trim); // returns false if the key is absent
// Returns false if the key is absent or has no value.
bool read_nonempty_value(const PROFILE &, const char *key);
void load_profile_keys(const PROFILE &, std::span<const PROFILE_KEY>);
void log_profile_value(const PROFILE_KEY &, s32 value);

// --- reading a single value or a list --------------------------------------------------------------------------
void load_single_value(const PROFILE &, const PROFILE_KEY &);
void load_value_per_bss(const PROFILE &, const PROFILE_KEY &); // stores one value for each BSS in use
// stores up to 16 values, also for BSSs that are not in use
void load_value_per_bss_slot(const PROFILE &, const PROFILE_KEY &);
void load_value_per_link(const PROFILE &, const PROFILE_KEY &); // stores one value for each client link

// Elements of a list. split_values() finds all of them before a setter runs, because the setter may call rstrtok()
// itself.
struct VALUE_LIST {
    char *at[32];
    u32 num;
};
VALUE_LIST split_values(char *text, const char *set = ";");

// --- numbers ---------------------------------------------------------------------------------------------------
// Returns 0 if the text is not a number.
inline s32 parse_decimal(const char *text) { return os_str_tol(text, nullptr, 10); }

constexpr s32 unchanged_value(s32 value) { return value; }
constexpr s32 low_byte(s32 value) { return u8(value); }
constexpr s32 is_nonzero(s32 value) { return value != 0; }
constexpr s32 is_one(s32 value) { return value == 1; }
constexpr s32 one_two_or_zero(s32 value) { return value == 1 || value == 2 ? value : 0; }

using NumberFilter = s32 (*)(s32);

template <class Record, class Value>
s32 store_config_field(Record &record, Value Record::*field, s32 value)
{
    record.*field = Value(value);
    return value;
}

// A key with one value for each band: first 2.4 GHz, then 5 GHz. In a profile that was merged from a file for each
// band, 5 GHz comes first. Each value is stored for all BSSs with a wireless mode of its band.
struct BAND_KEY {
    const char *key;
    u32 most; // maximum number of values
    s32 (*filter)(s32);
    void (*set)(WDEV *, s32 value);
    // Log format for two numbers: the value's position in the list, and the value. If "names" is set, the format is for
    // the value's name instead.
    const char *line = nullptr;
    u8 level = LOG_TRACE;
    const char *const *names = nullptr;
    NumberFilter second_name = is_nonzero; // returns 1 for values that are logged as names[1], and 0 for names[0]
};
void load_band_keys(const PROFILE &, std::span<const BAND_KEY>);

template <auto Set>
void set_wlan_value(WDEV *wdev, s32 value)
{
    Set(wdev, value);
}

// --- setters of a single field -----------------------------------------------------------------------------------
template <auto Field, NumberFilter filter = low_byte>
s32 set_common_field(VSMP_ADAPTER *pAd, u32, char *text)
{
    return store_config_field(pAd->CommonCfg, Field, filter(parse_decimal(text)));
}
template <auto Field, NumberFilter filter = low_byte>
s32 set_ap_field(VSMP_ADAPTER *pAd, u32, char *text)
{
    return store_config_field(pAd->ApCfg, Field, filter(parse_decimal(text)));
}
template <auto Field, NumberFilter filter = low_byte>
s32 set_bss_field(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    return store_config_field(pAd->ApCfg.MBSSID[idx], Field, filter(parse_decimal(text)));
}
template <auto Field, NumberFilter filter = low_byte>
s32 set_bss_wsc_field(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    return store_config_field(pAd->ApCfg.MBSSID[idx].WscControl, Field, filter(parse_decimal(text)));
}
// Stores the value by the function "Set", for example wlan_config_set_ht_ldpc().
template <auto Set, NumberFilter filter = is_nonzero>
s32 set_bss_wlan_value(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    const s32 value = filter(parse_decimal(text));
    Set(&pAd->ApCfg.MBSSID[idx].wdev, value);
    return value;
}

void set_obss_scan_defaults(COMMON_CONFIG *);
// not_seven: log line for a list that doesn't have seven values. All parameters then get their defaults.
void set_obss_scan_params(COMMON_CONFIG *, const VALUE_LIST &, const char *not_seven);

// Handlers of private commands change the interface from which the request came. While this object exists, they change
// the given interface instead.
class ScopedRequestTarget {
  public:
    ScopedRequestTarget(VSMP_ADAPTER *pAd, u16 if_type, u32 idx)
        : os(*pAd->OS_Handle), old_type(os.ioctl_if_type), old_if(os.ioctl_if)
    {
        os.ioctl_if_type = if_type;
        os.ioctl_if = u8(idx);
    }
    ~ScopedRequestTarget()
    {
        os.ioctl_if_type = old_type;
        os.ioctl_if = old_if;
    }
    ScopedRequestTarget(const ScopedRequestTarget &) = delete;

  private:
    OS_HANDLE &os;
    const u16 old_type;
    const u8 old_if;
};

// --- steps by which a profile is applied -----------------------------------------------------------------------------
void load_bss_and_radio_settings(const PROFILE &); // loads regions, SSIDs, channels, modes and transmit power
void load_ap_settings(const PROFILE &);            // loads protection, WMM, channel selection and radar settings
void load_access_lists(const PROFILE &);
void load_repeater_ht_and_vht_settings(const PROFILE &);
void load_wsc_and_mcast_settings(const PROFILE &);
void load_mcast_rates(const PROFILE &); // called by load_wsc_and_mcast_settings
void load_tx_queue_length(const PROFILE &);
