#include "ql_wifi/embedded/common/power/power_limits.h"

#include "ql_wifi/hw_ctrl/access/chip_setup.h"
#include "ql_wifi/hw_ctrl/radio/power_tables.h"

bool VSMPSetSingleSKUParameters(VSMP_ADAPTER *pAd) { return QlSingleSkuLoadParam(pAd); }
bool VSMPSetBfBackOffParameters(VSMP_ADAPTER *pAd) { return QlBfBackOffLoadTable(pAd); }

void VSMPResetSingleSKUParameters(VSMP_ADAPTER *pAd) { QlSingleSkuUnloadParam(pAd); }

void VSMPResetBfBackOffTable(VSMP_ADAPTER *pAd) { QlBfBackOffUnloadTable(pAd); }

// Returns the value of a power setting, which has 6 bits in two's complement.
static s8 sign_extend_power(u8 byte)
{
    const s8 value = s8(byte);
    return value >= 32 ? value - 64 : value;
}

void InitSkuRateDiffTable(VSMP_ADAPTER *pAd)
{
    constexpr u16 FIRST_WORD = 222, REFERENCE_WORD = 226;
    u16 word = 0;
    vs54xx_eeprom_read16(pAd, REFERENCE_WORD, &word);
    const s8 reference = sign_extend_power(word >> 8);
    for (u32 i = 0; i < std::size(pAd->SkuRateDiffTable); i += 2) {
        vs54xx_eeprom_read16(pAd, FIRST_WORD + i, &word);
        pAd->SkuRateDiffTable[i] = sign_extend_power(u8(word)) - reference;
        pAd->SkuRateDiffTable[i + 1] = sign_extend_power(word >> 8) - reference;
    }
}
