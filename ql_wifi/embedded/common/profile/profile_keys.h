// The profile's keys, a row each: how the value is read, who stores it and what the log says. A file brings the
// rows of one step.
#pragma once

#include "ql_wifi/embedded/common/profile/profile_text.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"

struct PROFILE {
    VSMP_ADAPTER *pAd;
    char *value; // PROFILE_VALUE_SIZE bytes that every value is read into
    const char *text;
};

struct PROFILE_KEY {
    const char *key;
    u16 size; // of the value, with its terminator: what is longer is cut
    u8 trim;
    void (*read)(const PROFILE &, const PROFILE_KEY &); // load_single_value, load_value_per_bss and so on
    // Takes the value, of a list one element with its place. Answers what the log line shows.
    s32 (*set)(VSMP_ADAPTER *, u32 idx, char *text);
    const char *line = nullptr; // with what was stored, in lists with the place before it; null: the setter logs
    u8 level = LOG_TRACE;
    const char *const *names = nullptr; // two texts for a line that shows "off" or "on"
};

bool read_profile_value(const PROFILE &, const char *key, u32 size, u8 trim); // false: absent
bool read_nonempty_value(const PROFILE &, const char *key, u32 size);         // false: absent, or nothing behind it
void load_profile_keys(const PROFILE &, std::span<const PROFILE_KEY>);
void log_profile_value(const PROFILE_KEY &, s32 value);

// --- how a value is cut up -------------------------------------------------------------------------------------
void load_single_value(const PROFILE &, const PROFILE_KEY &);
void load_value_per_bss(const PROFILE &, const PROFILE_KEY &);      // of those in use
void load_value_per_bss_slot(const PROFILE &, const PROFILE_KEY &); // all 16, whether in use or not
void load_value_per_link(const PROFILE &, const PROFILE_KEY &);     // of the AP client

struct VALUE_LIST { // collected before a setter cuts up its element
    char *at[32];
    u32 num;
};
VALUE_LIST split_values(char *text, const char *set = ";");

// --- numbers ---------------------------------------------------------------------------------------------------
inline s32 parse_decimal(const char *text) { return os_str_tol(text, nullptr, 10); } // 0 for what is none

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

// By band, 2.4 GHz first, for a merged profile 5 GHz first: a value goes to every BSS whose wireless mode is on that
// band.
struct BAND_KEY {
    const char *key;
    u32 most; // values
    s32 (*filter)(s32);
    void (*set)(WDEV *, s32 value);
    const char *line = nullptr; // position and value; or one of two names
    u8 level = LOG_TRACE;
    const char *const *names = nullptr;
    NumberFilter second_name = is_nonzero; // for which values
};
void load_band_values(const PROFILE &, std::span<const BAND_KEY>);

template <auto Set>
void set_wlan_field(WDEV *wdev, s32 value)
{
    Set(wdev, value);
}

// --- setters of one field ----------------------------------------------------------------------------------------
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
// Through an accessor of the interface's configured values.
template <auto Set, NumberFilter filter = is_nonzero>
s32 set_bss_wlan_value(VSMP_ADAPTER *pAd, u32 idx, char *text)
{
    const s32 value = filter(parse_decimal(text));
    Set(&pAd->ApCfg.MBSSID[idx].wdev, value);
    return value;
}

void set_obss_scan_defaults(COMMON_CONFIG *);
void set_obss_scan_params(COMMON_CONFIG *, const VALUE_LIST &, const char *not_seven); // all defaults, and this line

// Handlers of private commands act on the interface that the request came from. While this object exists, that is the
// given interface.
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

// --- the steps -------------------------------------------------------------------------------------------------------
void load_bss_and_radio_settings(const PROFILE &); // BssidNum to CalCacheApply
void load_ap_settings(const PROFILE &);            // BGProtection to RDRegion
void load_access_lists(const PROFILE &);
void load_ht_and_vht_settings(const PROFILE &); // MACRepeaterEn to G_BAND_256QAM
void load_wsc_settings(const PROFILE &);
void load_mcast_rates(const PROFILE &); // called by load_wsc_settings
void load_tx_queue_length(const PROFILE &);
