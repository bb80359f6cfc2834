// Tables of the channels in each region, the rules of each country, and the frequency of each channel.
#pragma once

#include "ql_wifi/records/channel.h"

#include <span>

// Both functions return the channel groups of a region. The last group has FirstChannel 0. Null: the region is unknown.
const CH_DESC *channels_of_region_2g(u32 region);
const CH_DESC *channels_of_region_5g(u32 region); // channels of one CH_DESC are four numbers apart, such as 36 and 40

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
