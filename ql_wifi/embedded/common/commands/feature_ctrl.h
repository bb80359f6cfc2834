// Features that the firmware runs and the driver switches.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void red_is_enabled(VSMP_ADAPTER *);
void cp_support_is_enabled(VSMP_ADAPTER *);
void EDCCACtrlCmd(VSMP_ADAPTER *, u8 band, u8 enable);

// Limits of the transmit power. TRUE: the firmware took it.
int TxPowerSKUCtrl(VSMP_ADAPTER *, u8 enable, u8 band);
int TxPowerPercentCtrl(VSMP_ADAPTER *, u8 enable, u8 band);
int TxPowerBfBackoffCtrl(VSMP_ADAPTER *, u8 enable, u8 band);
