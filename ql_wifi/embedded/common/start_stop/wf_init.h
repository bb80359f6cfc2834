// The chip's own bring-up, stage by stage: host interface, firmware, EEPROM, MAC and PHY.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int WfInit(VSMP_ADAPTER *); // 0, or the status of the stage that failed
int WfHifInit(VSMP_ADAPTER *);
void WfHifSysExit(VSMP_ADAPTER *);
void WfMcuSysExit(VSMP_ADAPTER *);

int load_patch(VSMP_ADAPTER *);
int NICInitializeAdapter(VSMP_ADAPTER *); // MAC and PHY alone
void NICInitAsicFromEEPROM(VSMP_ADAPTER *);
void NICInitializeAsic(VSMP_ADAPTER *);
