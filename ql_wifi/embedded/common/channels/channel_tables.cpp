#include "ql_wifi/embedded/common/channels/channel_tables.h"

#include "ql_wifi/records/dfs.h"

#include <iterator>

struct CH_REGION {
    u8 Region;
    CH_DESC Desc[5]; // an entry with FirstChannel 0 ends the list
};

static constexpr CH_REGION Country_Region_ChDesc_2GHZ[] = {
    {0, {{1, 11}}},
    {1, {{1, 13}}},
    {2, {{10, 2}}},
    {3, {{10, 4}}},
    {4, {{14, 1}}},
    {5, {{1, 14}}},
    {6, {{3, 7}}},
    {7, {{5, 9}}},
    {31, {{1, 11}, {12, 3, CHANNEL_PASSIVE_SCAN}}},
    {32, {{1, 11}, {12, 2, CHANNEL_PASSIVE_SCAN}}},
    {33, {{1, 14}}},
};
static_assert(std::size(Country_Region_ChDesc_2GHZ) == 11);

static constexpr CH_REGION Country_Region_ChDesc_5GHZ[] = {
    {0, {{36, 8}, {149, 5}}},
    {1, {{36, 8}, {100, 11}}},
    {2, {{36, 8}}},
    {3, {{52, 4}, {149, 4}}},
    {4, {{149, 5}}},
    {5, {{149, 4}}},
    {6, {{36, 4}}},
    {7, {{36, 8}, {100, 11}, {149, 5}}},
    {8, {{52, 4}}},
    {9, {{36, 8}, {100, 5}, {132, 3}, {149, 5}}},
    {10, {{36, 4}, {149, 5}}},
    {11, {{36, 8}, {100, 6}, {149, 4}}},
    {12, {{36, 8}, {100, 12}}},
    {13, {{36, 8}, {100, 12}, {149, 5}}},
    {14, {{36, 8}, {100, 5}, {132, 4}, {149, 5}}},
    {15, {{149, 7}}},
    {16, {{52, 4}, {149, 5}}},
    {17, {{36, 4}, {149, 4}}},
    {18, {{36, 8}, {100, 5}, {132, 3}}},
    {19, {{56, 3}, {100, 11}, {149, 4}}},
    {20, {{36, 8}, {100, 7}, {149, 4}}},
    {21, {{36, 8}, {100, 11}, {149, 4}}},
    {22, {{100, 11}}},
};
static_assert(std::size(Country_Region_ChDesc_5GHZ) == 23);

static const CH_DESC *find_region_channels(std::span<const CH_REGION> regions, u32 number)
{
    for (const CH_REGION &region : regions)
        if (region.Region == number)
            return region.Desc;
    return nullptr;
}

const CH_DESC *channels_of_region_2g(u32 region) { return find_region_channels(Country_Region_ChDesc_2GHZ, region); }
const CH_DESC *channels_of_region_5g(u32 region) { return find_region_channels(Country_Region_ChDesc_5GHZ, region); }

static constexpr COUNTRY_PROP kCountryProp[] = {
    {"AL", RD_REGION_CE, 1},  {"DZ", RD_REGION_CE, 1}, {"AR", RD_REGION_CE, 1},  {"AM", RD_REGION_CE, 1},
    {"AW", RD_REGION_CE, 1},  {"AU", RD_REGION_CE, 0}, {"AT", RD_REGION_CE, 1},  {"AZ", RD_REGION_CE, 1},
    {"BH", RD_REGION_CE, 1},  {"BD", RD_REGION_CE, 1}, {"BB", RD_REGION_CE, 1},  {"BY", RD_REGION_CE, 1},
    {"BE", RD_REGION_CE, 1},  {"BZ", RD_REGION_CE, 1}, {"BO", RD_REGION_CE, 1},  {"BA", RD_REGION_CE, 1},
    {"BR", RD_REGION_CE, 0},  {"BN", RD_REGION_CE, 1}, {"BG", RD_REGION_CE, 1},  {"KH", RD_REGION_CE, 1},
    {"CA", RD_REGION_FCC, 0}, {"CL", RD_REGION_CE, 1}, {"CN", RD_REGION_CE, 0},  {"CO", RD_REGION_CE, 1},
    {"CR", RD_REGION_CE, 1},  {"HR", RD_REGION_CE, 1}, {"CY", RD_REGION_CE, 1},  {"CZ", RD_REGION_CE, 1},
    {"DK", RD_REGION_CE, 1},  {"DO", RD_REGION_CE, 1}, {"EC", RD_REGION_CE, 1},  {"EG", RD_REGION_CE, 1},
    {"SV", RD_REGION_CE, 1},  {"EE", RD_REGION_CE, 1}, {"FI", RD_REGION_CE, 1},  {"FR", RD_REGION_CE, 1},
    {"GE", RD_REGION_CE, 1},  {"DE", RD_REGION_CE, 1}, {"GR", RD_REGION_CE, 1},  {"GL", RD_REGION_CE, 1},
    {"GD", RD_REGION_CE, 1},  {"GU", RD_REGION_CE, 1}, {"GT", RD_REGION_CE, 1},  {"HT", RD_REGION_CE, 1},
    {"HN", RD_REGION_CE, 1},  {"HK", RD_REGION_CE, 1}, {"HU", RD_REGION_CE, 1},  {"IS", RD_REGION_CE, 1},
    {"IN", RD_REGION_CE, 1},  {"ID", RD_REGION_CE, 1}, {"IR", RD_REGION_CE, 1},  {"IE", RD_REGION_CE, 1},
    {"IL", RD_REGION_CE, 0},  {"IT", RD_REGION_CE, 1}, {"JM", RD_REGION_CE, 1},  {"JP", RD_REGION_JAP, 1},
    {"JO", RD_REGION_CE, 1},  {"KZ", RD_REGION_CE, 1}, {"KE", RD_REGION_CE, 1},  {"KP", RD_REGION_CE, 1},
    {"KR", RD_REGION_CE, 0},  {"KW", RD_REGION_CE, 1}, {"LV", RD_REGION_CE, 1},  {"LB", RD_REGION_CE, 1},
    {"LI", RD_REGION_CE, 1},  {"LT", RD_REGION_CE, 1}, {"LU", RD_REGION_CE, 1},  {"MO", RD_REGION_CE, 1},
    {"MK", RD_REGION_CE, 1},  {"MY", RD_REGION_CE, 1}, {"MT", RD_REGION_CE, 1},  {"MX", RD_REGION_CE, 0},
    {"MC", RD_REGION_CE, 1},  {"MA", RD_REGION_CE, 1}, {"NP", RD_REGION_CE, 1},  {"NL", RD_REGION_CE, 1},
    {"AN", RD_REGION_CE, 1},  {"NZ", RD_REGION_CE, 1}, {"NO", RD_REGION_CE, 1},  {"OM", RD_REGION_CE, 1},
    {"PK", RD_REGION_CE, 1},  {"PA", RD_REGION_CE, 1}, {"PG", RD_REGION_CE, 1},  {"PE", RD_REGION_CE, 1},
    {"PH", RD_REGION_CE, 1},  {"PL", RD_REGION_CE, 1}, {"PT", RD_REGION_CE, 1},  {"PR", RD_REGION_CE, 1},
    {"QA", RD_REGION_CE, 1},  {"RO", RD_REGION_CE, 1}, {"RU", RD_REGION_CE, 0},  {"BL", RD_REGION_CE, 1},
    {"SA", RD_REGION_CE, 1},  {"SG", RD_REGION_CE, 1}, {"SK", RD_REGION_CE, 1},  {"SI", RD_REGION_CE, 1},
    {"ZA", RD_REGION_CE, 0},  {"ES", RD_REGION_CE, 1}, {"LK", RD_REGION_CE, 1},  {"SE", RD_REGION_CE, 1},
    {"CH", RD_REGION_CE, 1},  {"SY", RD_REGION_CE, 1}, {"TW", RD_REGION_FCC, 0}, {"TH", RD_REGION_CE, 0},
    {"TT", RD_REGION_CE, 1},  {"TN", RD_REGION_CE, 1}, {"TR", RD_REGION_CE, 1},  {"UA", RD_REGION_CE, 1},
    {"AE", RD_REGION_CE, 1},  {"GB", RD_REGION_CE, 1}, {"US", RD_REGION_FCC, 0}, {"UY", RD_REGION_CE, 1},
    {"UZ", RD_REGION_CE, 1},  {"VE", RD_REGION_CE, 1}, {"VN", RD_REGION_CE, 1},  {"YE", RD_REGION_CE, 1},
    {"ZW", RD_REGION_CE, 1},  {"EU", RD_REGION_CE, 1}, {"NA", RD_REGION_FCC, 0}, {"WO", RD_REGION_CE, 0},
};
static_assert(std::size(kCountryProp) == 120);
constinit const std::span<const COUNTRY_PROP> CountryProp = kCountryProp;

static constexpr COUNTRY kAllCountry[] = {
    {"DB", "Debug", 1, 7, 1, 5},
    {"AL", "ALBANIA", 0, 0, 1, 1},
    {"DZ", "ALGERIA", 0, 0, 1, 1},
    {"AR", "ARGENTINA", 1, 3, 1, 1},
    {"AM", "ARMENIA", 1, 2, 1, 1},
    {"AU", "AUSTRALIA", 1, 0, 1, 1},
    {"AT", "AUSTRIA", 1, 1, 1, 1},
    {"AZ", "AZERBAIJAN", 1, 2, 1, 1},
    {"BH", "BAHRAIN", 1, 0, 1, 1},
    {"BY", "BELARUS", 0, 0, 1, 1},
    {"BE", "BELGIUM", 1, 1, 1, 1},
    {"BZ", "BELIZE", 1, 4, 1, 1},
    {"BO", "BOLIVIA", 1, 4, 1, 1},
    {"BR", "BRAZIL", 1, 1, 1, 1},
    {"BN", "BRUNEI DARUSSALAM", 1, 4, 1, 1},
    {"BG", "BULGARIA", 1, 1, 1, 1},
    {"CA", "CANADA", 1, 0, 1, 0},
    {"CL", "CHILE", 1, 0, 1, 1},
    {"CN", "CHINA", 1, 4, 1, 1},
    {"CO", "COLOMBIA", 1, 0, 1, 0},
    {"CR", "COSTA RICA", 0, 0, 1, 1},
    {"HR", "CROATIA", 1, 2, 1, 1},
    {"CY", "CYPRUS", 1, 1, 1, 1},
    {"CZ", "CZECH REPUBLIC", 1, 2, 1, 1},
    {"DK", "DENMARK", 1, 1, 1, 1},
    {"DO", "DOMINICAN REPUBLIC", 1, 0, 1, 0},
    {"EC", "ECUADOR", 0, 0, 1, 1},
    {"EG", "EGYPT", 1, 2, 1, 1},
    {"SV", "EL SALVADOR", 0, 0, 1, 1},
    {"EE", "ESTONIA", 1, 1, 1, 1},
    {"FI", "FINLAND", 1, 1, 1, 1},
    {"FR", "FRANCE", 1, 2, 1, 1},
    {"GE", "GEORGIA", 1, 2, 1, 1},
    {"DE", "GERMANY", 1, 1, 1, 1},
    {"GR", "GREECE", 1, 1, 1, 1},
    {"GT", "GUATEMALA", 1, 0, 1, 0},
    {"HN", "HONDURAS", 0, 0, 1, 1},
    {"HK", "HONG KONG", 1, 0, 1, 1},
    {"HU", "HUNGARY", 1, 1, 1, 1},
    {"IS", "ICELAND", 1, 1, 1, 1},
    {"IN", "INDIA", 1, 0, 1, 1},
    {"ID", "INDONESIA", 1, 4, 1, 1},
    {"IR", "IRAN", 1, 4, 1, 1},
    {"IE", "IRELAND", 1, 1, 1, 1},
    {"IL", "ISRAEL", 0, 0, 1, 1},
    {"IT", "ITALY", 1, 1, 1, 1},
    {"JP", "JAPAN", 1, 9, 1, 1},
    {"JO", "JORDAN", 1, 0, 1, 1},
    {"KZ", "KAZAKHSTAN", 0, 0, 1, 1},
    {"KP", "KOREA DEMOCRATIC PEOPLE'S REPUBLIC OF", 1, 5, 1, 1},
    {"KR", "KOREA REPUBLIC OF", 1, 5, 1, 1},
    {"KW", "KUWAIT", 0, 0, 1, 1},
    {"LV", "LATVIA", 1, 1, 1, 1},
    {"LB", "LEBANON", 0, 0, 1, 1},
    {"LI", "LIECHTENSTEIN", 1, 1, 1, 1},
    {"LT", "LITHUANIA", 1, 1, 1, 1},
    {"LU", "LUXEMBOURG", 1, 1, 1, 1},
    {"MO", "MACAU", 1, 0, 1, 1},
    {"MK", "MACEDONIA", 0, 0, 1, 1},
    {"MY", "MALAYSIA", 1, 0, 1, 1},
    {"MX", "MEXICO", 1, 0, 1, 0},
    {"MC", "MONACO", 1, 2, 1, 1},
    {"MA", "MOROCCO", 0, 0, 1, 1},
    {"NL", "NETHERLANDS", 1, 1, 1, 1},
    {"NZ", "NEW ZEALAND", 1, 0, 1, 1},
    {"NO", "NORWAY", 1, 0, 1, 0},
    {"OM", "OMAN", 1, 0, 1, 1},
    {"PK", "PAKISTAN", 0, 0, 1, 1},
    {"PA", "PANAMA", 1, 0, 1, 0},
    {"PE", "PERU", 1, 4, 1, 1},
    {"PH", "PHILIPPINES", 1, 4, 1, 1},
    {"PL", "POLAND", 1, 1, 1, 1},
    {"PT", "PORTUGAL", 1, 1, 1, 1},
    {"PR", "PUERTO RICO", 1, 0, 1, 0},
    {"QA", "QATAR", 0, 0, 1, 1},
    {"RO", "ROMANIA", 0, 0, 1, 1},
    {"RU", "RUSSIA FEDERATION", 0, 0, 1, 1},
    {"SA", "SAUDI ARABIA", 0, 0, 1, 1},
    {"SG", "SINGAPORE", 1, 0, 1, 1},
    {"SK", "SLOVAKIA", 1, 1, 1, 1},
    {"SI", "SLOVENIA", 1, 1, 1, 1},
    {"ZA", "SOUTH AFRICA", 1, 1, 1, 1},
    {"ES", "SPAIN", 1, 1, 1, 1},
    {"SE", "SWEDEN", 1, 1, 1, 1},
    {"CH", "SWITZERLAND", 1, 1, 1, 1},
    {"SY", "SYRIAN ARAB REPUBLIC", 0, 0, 1, 1},
    {"TW", "TAIWAN", 1, 3, 1, 0},
    {"TH", "THAILAND", 0, 0, 1, 1},
    {"TT", "TRINIDAD AND TOBAGO", 1, 2, 1, 1},
    {"TN", "TUNISIA", 1, 2, 1, 1},
    {"TR", "TURKEY", 1, 2, 1, 1},
    {"UA", "UKRAINE", 0, 0, 1, 1},
    {"AE", "UNITED ARAB EMIRATES", 0, 0, 1, 1},
    {"GB", "UNITED KINGDOM", 1, 1, 1, 1},
    {"US", "UNITED STATES", 1, 0, 1, 0},
    {"UY", "URUGUAY", 1, 5, 1, 1},
    {"UZ", "UZBEKISTAN", 1, 1, 1, 0},
    {"VE", "VENEZUELA", 1, 5, 1, 1},
    {"VN", "VIET NAM", 0, 0, 1, 1},
    {"YE", "YEMEN", 0, 0, 1, 1},
    {"ZW", "ZIMBABWE", 0, 0, 1, 1},
};
static_assert(std::size(kAllCountry) == 101);
constinit const std::span<const COUNTRY> allCountry = kAllCountry;

static constexpr CH_HZ_ID kFrequencies[] = {
    {1, 2412},   {2, 2417},   {3, 2422},   {4, 2427},   {5, 2432},   {6, 2437},   {7, 2442},   {8, 2447},   {9, 2452},
    {10, 2457},  {11, 2462},  {12, 2467},  {13, 2472},  {14, 2484},  {36, 5180},  {40, 5200},  {44, 5220},  {48, 5240},
    {50, 5250},  {52, 5260},  {54, 5270},  {56, 5280},  {58, 5290},  {60, 5300},  {62, 5310},  {64, 5320},  {149, 5745},
    {151, 5755}, {153, 5765}, {155, 5775}, {157, 5785}, {159, 5795}, {161, 5805}, {165, 5825}, {167, 5835}, {169, 5845},
    {171, 5855}, {173, 5865}, {100, 5500}, {102, 5510}, {104, 5520}, {106, 5530}, {108, 5540}, {110, 5550}, {112, 5560},
    {114, 5570}, {116, 5580}, {118, 5590}, {120, 5600}, {122, 5610}, {124, 5620}, {126, 5630}, {128, 5640}, {132, 5660},
    {134, 5670}, {136, 5680}, {138, 5690}, {140, 5700}, {142, 5710}, {144, 5720}, {34, 5170},  {38, 5190},  {42, 5210},
    {46, 5230},  {184, 4920}, {188, 4940}, {192, 4960}, {196, 4980}, {208, 5040}, {212, 5060}, {216, 5080},
};
static_assert(std::size(kFrequencies) == 71);
constinit const std::span<const CH_HZ_ID> CH_HZ_ID_MAP = kFrequencies;
