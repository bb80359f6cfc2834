// Starts the chip in stages: host interface, firmware, EEPROM, MAC and PHY. kStages in wf_init.cpp lists them.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

Status WfInit(VSMP_ADAPTER *); // returns the status of the stage that failed
Status WfHifInit(VSMP_ADAPTER *);
void WfHifSysExit(VSMP_ADAPTER *);
void WfMcuSysExit(VSMP_ADAPTER *);

Status load_patch(VSMP_ADAPTER *);
Status NICInitializeAdapter(VSMP_ADAPTER *); // initialises only MAC and PHY
void NICInitAsicFromEEPROM(VSMP_ADAPTER *);
void NICInitializeAsic(VSMP_ADAPTER *);
