// Wi-Fi Protected Setup of a BSS or an AP-client link.
#pragma once

#include "ql_wifi/records/task.h"

struct WSC_CTRL {
    u8 WscConfMode, WscConfStatus, WscMode;
    u16 WscConfigMethods;
    u32 WscEnrolleePinCode;
    u32 WscPinCode;
    u8 WscPinCodeLen, Wsc4digitPinCode;
    u8 WscV2Support;
    u8 bWscFragment;
    u16 WscFragSize;
    u32 WscSetupLockTime;
    u8 WscMaxPinAttack;
};

struct ProtectedSetup {
    u8 WscHdrPshBtnCnt;
};
