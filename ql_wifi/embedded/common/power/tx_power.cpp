#include "ql_wifi/embedded/common/power/tx_power.h"

#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <iterator>

u8 GetMaxTxPwr(const VSMP_ADAPTER *pAd)
{
    return *std::max_element(std::begin(pAd->TxPowerSKU), std::end(pAd->TxPowerSKU));
}
