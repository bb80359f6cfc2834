// Private commands that store one number. A table row names the field, the allowed range and the actions that follow:
//
//     {"HideSSID", run_setting_command<VALUE_ROW{.field = &MBSS_ENTRY::HideSSID, .mask = 0xFF, .most = 1,
//                                      .line = "IF(vn%d) Set_HideSSID_Proc::(HideSSID=%d)\n",
//                                      .then = UPDATE_BEACON}>, CMD_FOR_BSS},
//
// Fields of COMMON_CONFIG, AP_CFG and the adapter belong to the card, all others to the BSS or client link of the
// request. Instead of a field, a row can name a function that stores the value: stored_by<wlan_config_set_ht_bw>.
#pragma once

#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"

#include <type_traits>

enum : u32 {                   // actions after a new value was stored, in this order
    UPDATE_HT_VHT = 0x01,      // applies the HT and VHT settings of the interface, and updates its beacon
    UPDATE_TUNING = 0x20,      // tunes the radio to a new channel width or secondary channel, and updates all beacons
    UPDATE_BSS_INFO = 0x02,    // sends the record of each running BSS to the firmware
    UPDATE_REKEY_TIMER = 0x04, // restarts the rekey timer of the interface, if its BSS is running
    UPDATE_BEACON = 0x08,      // updates the beacon of the interface
    UPDATE_ALL_BEACONS = 0x10,
};
// Runs the actions whose bits (UPDATE_*) are set in `then`, also for commands without a VALUE_ROW. The interface may be
// null. False: the firmware refused to tune the radio, or refused a BSS record. The later actions were skipped.
bool apply_setting_changes(VSMP_ADAPTER *, WDEV *, u32 then);

// Value for VALUE_ROW::otherwise: the command fails if the number is outside the range.
constexpr s32 VALUE_REFUSED = -0x7FFFFFFF;

struct VALUE_LINE { // a text that can be part of a template argument
    char text[96] = {};
    constexpr VALUE_LINE() {}
    template <u32 SIZE>
    constexpr VALUE_LINE(const char (&line)[SIZE])
    {
        for (u32 i = 0; i < SIZE; i++)
            text[i] = line[i];
    }
};

template <auto Store>
struct STORED_BY {
};
template <auto Store>
inline constexpr STORED_BY<Store> stored_by{}; // Store: a function with the arguments (WDEV *, value)

template <class Place>
struct VALUE_ROW {
    Place field;           // pointer to the stored member, or stored_by<function>
    u32 mask = 0xFFFFFFFF; // applied to the number before its range is checked
    s32 least = 0, most = 0x7FFFFFFF;
    s32 otherwise = VALUE_REFUSED; // stored instead of a number outside the range
    VALUE_LINE line = {}; // log line with %d for the number. With two %d, the first is the index of the interface
    u32 then = 0;         // UPDATE_*
    u8 level = LOG_TRACE;
};

// --- the record that contains a field. Null: the request's interface has no such record --------------------------
template <class Record>
Record *record_of_request(VSMP_ADAPTER *pAd)
{
    if constexpr (std::is_same_v<Record, COMMON_CONFIG>)
        return &pAd->CommonCfg;
    else if constexpr (std::is_same_v<Record, AP_CFG>)
        return &pAd->ApCfg;
    else if constexpr (std::is_same_v<Record, MBSS_ENTRY>)
        return bss_of_request(pAd);
    else if constexpr (std::is_base_of_v<Record, APCLI_ENTRY>) // Record may be a base class of APCLI_ENTRY
        return link_of_request(pAd);
    else if constexpr (std::is_same_v<Record, WDEV>)
        return wdev_of_request(pAd);
    else if constexpr (std::is_same_v<Record, SEC_CONFIG>)
        return wdev_of_request(pAd) ? &wdev_of_request(pAd)->SecConfig : nullptr;
    else if constexpr (std::is_same_v<Record, WSC_CTRL>)
        return wsc_of_request(pAd);
    else
        return pAd; // Record is a base class of VSMP_ADAPTER
}

template <class Record, class Value>
bool store_field_of_request(VSMP_ADAPTER *pAd, Value Record::*field, s32 value)
{
    Record *record = record_of_request<Record>(pAd);
    if (record)
        record->*field = Value(value);
    return record;
}
template <auto Store>
bool store_field_of_request(VSMP_ADAPTER *pAd, STORED_BY<Store>, s32 value)
{
    WDEV *wdev = wdev_of_request(pAd);
    if (wdev)
        Store(wdev, value);
    return wdev;
}

void log_setting_value(VSMP_ADAPTER *, u8 level, const char *line, s32 value);

template <VALUE_ROW ROW>
bool run_setting_command(VSMP_ADAPTER *pAd, char *text)
{
    s32 value = s32(u32(os_str_tol(text, nullptr, 10)) & ROW.mask);
    if (value < ROW.least || value > ROW.most)
        value = ROW.otherwise;
    if (value == VALUE_REFUSED || !store_field_of_request(pAd, ROW.field, value))
        return false;
    if (ROW.line.text[0])
        log_setting_value(pAd, ROW.level, ROW.line.text, value);
    return !ROW.then || apply_setting_changes(pAd, wdev_of_request(pAd), ROW.then);
}
