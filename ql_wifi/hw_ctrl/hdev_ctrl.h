// The radio's bands and what is bound to them.
#pragma once

#include "ql_wifi/records/hdev.h"

// Band 0's.
u8 HcGetRadioChannel(VSMP_ADAPTER *);
u8 HcGetRadioPhyMode(VSMP_ADAPTER *);
AUTO_CH_CTRL *HcGetAutoChCtrl(VSMP_ADAPTER *);

int HcUpdateChannel(VSMP_ADAPTER *, u8 channel); // 0, or -1 when no band takes it
