// Which channels each region has, the rules of each country, and the channels' frequencies.
#pragma once

#include "ql_wifi/records/channel.h"

#include <span>

// Ends with FirstChannel 0. Null: there is no such region.
const CH_DESC *channels_of_region_2g(u32 region);
const CH_DESC *channels_of_region_5g(u32 region); // NumOfCh of them, four apart

struct COUNTRY_PROP {
    char Code[3];
    u8 Domain; // RD_REGION_*
    u8 Edcca;
};
extern const std::span<const COUNTRY_PROP> CountryProp;

struct COUNTRY {
    char Code[3];
    const char *Name;
    u8 Has5G, Region5G;
    u8 Has2G, Region2G;
};
extern const std::span<const COUNTRY> allCountry;

struct CH_HZ_ID {
    u16 Channel, Mhz;
};
extern const std::span<const CH_HZ_ID> CH_HZ_ID_MAP;
