/*
 * Sets the RF chip type to a constant without reading the EEPROM; the chip hook returns 0.
 */
#include "ql_wifi/embedded/common/eeprom.h"

#include "ql_wifi/records/adapter.h"

int VsmpChipOpsEepromHook(VSMP_ADAPTER *, u32, u32) { return 0; }
void FreeCalibrationBuffers(VSMP_ADAPTER *) {}

int NICReadEEPROMParameters(VSMP_ADAPTER *pAd, const char *)
{
    pAd->RfIcType = 25; // both bands
    return 1;
}
