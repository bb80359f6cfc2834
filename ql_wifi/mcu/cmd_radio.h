// Commands to the firmware: the radio's power, temperature and detectors, and timing measurement. Each returns 0, or
// the status of what went wrong.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// --- power ------------------------------------------------------------------------------------------------------
struct PM_STATE_CFG {
    u8 PmNumber, PmState; // 5 is a band's radio: 1 off, 2 on
    u8 Addr[ADDR_LEN];
    u8 ValueA, ValueB;
    u8 DbdcIdx;
};
[[nodiscard]] int QlCmdExtPmStateCtrl(VSMP_ADAPTER *, PM_STATE_CFG);
[[nodiscard]] int QlCmdExtPwrMgtBitWifi(VSMP_ADAPTER *, u32 wlan_idx_and_bit); // index in bits 0 to 7, the bit in bit 8
[[nodiscard]] int QlCmdExtGreenAPOnOffCtrl(VSMP_ADAPTER *, u32 band_and_on);   // band in bits 0 to 7, on in bit 8
[[nodiscard]] int QlCmdWiFiRxDisable(VSMP_ADAPTER *);
[[nodiscard]] int QlCmdWifiHifCtrl(VSMP_ADAPTER *, u8 band, u8 operation,
                                   le32 reply[2]); // operation 1: is anything left to read?

// --- temperature ------------------------------------------------------------------------------------------------
[[nodiscard]] int QlCmdThermalProtect(VSMP_ADAPTER *, u8 high_en, s8 high_th, u8 low_en, s8 low_th, u32 recheck_timer,
                                      u8 rf_off_en, s8 rf_off_th, u8 type); // type 0: fewer streams, else less air
[[nodiscard]] int QlCmdThermalProtectAdmitDuty(VSMP_ADAPTER *, u32 duty0, u32 duty1, u32 duty2, u32 duty3);
[[nodiscard]] int QlCmdGetThermalSensorResult(VSMP_ADAPTER *, u8 action, u32 *result); // 0: degrees, 1: the raw value

// --- detectors --------------------------------------------------------------------------------------------------
[[nodiscard]] int QlCmdRddCtrl(VSMP_ADAPTER *, u8 control, u8 detector, u8 input); // radar
[[nodiscard]] int QlCmdEDCCACtrl(VSMP_ADAPTER *, u8 band, u8 on);                  // energy

// --- timing measurement -----------------------------------------------------------------------------------------
[[nodiscard]] int CmdExtSetTmrCR(VSMP_ADAPTER *, u8 role, u8 band); // TMR_*
[[nodiscard]] int QlCmdTmrCal(VSMP_ADAPTER *, u8 mode, u8 is_5g, u8 setting, u8 value4, u8 value5);
[[nodiscard]] int QlCmdTOAECalCtrl(VSMP_ADAPTER *, u8 control);
