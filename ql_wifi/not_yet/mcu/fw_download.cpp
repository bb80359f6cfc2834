#include "ql_wifi/mcu/fw_download.h"

int NICLoadRomPatch(VSMP_ADAPTER *) { return STATUS_OK; }
int NICLoadFirmware(VSMP_ADAPTER *) { return STATUS_OK; }
void NICEraseFirmware(VSMP_ADAPTER *) {}
void NICRestartFirmware(VSMP_ADAPTER *) {}
