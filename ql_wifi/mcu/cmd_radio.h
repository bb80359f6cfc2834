// Commands to the firmware: power, temperature, detectors and timing measurement of the radio.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// --- power ------------------------------------------------------------------------------------------------------
struct PM_STATE_CFG {
    // PmNumber 5 stands for the radio of a band. For this number, PmState 1 switches the radio off, and 2 switches it
    // on.
    u8 PmNumber, PmState;
    u8 Addr[ADDR_LEN];
    u8 ValueA, ValueB;
    u8 DbdcIdx;
};
Status QlCmdExtPmStateCtrl(VSMP_ADAPTER *, PM_STATE_CFG);
// Sets the power management bit for a WLAN index. wlan_idx_and_bit: bits 0 to 7 are the WLAN index, bit 8 is the power
// management bit.
Status QlCmdExtPwrMgtBitWifi(VSMP_ADAPTER *, u32 wlan_idx_and_bit);
// Switches the power saving of the access point on or off. band_and_on: bits 0 to 7 are the band, bit 8 is 1 for on.
Status QlCmdExtGreenAPOnOffCtrl(VSMP_ADAPTER *, u32 band_and_on);
Status QlCmdWiFiRxDisable(VSMP_ADAPTER *);
// Controls the firmware's host interface. operation 1 is a query: reply[1] is not 0 while received packets are still in
// the chip.
Status QlCmdWifiHifCtrl(VSMP_ADAPTER *, u8 band, u8 operation, le32 reply[2]);

// --- temperature ------------------------------------------------------------------------------------------------
// Configures the thermal protection. type: what the firmware reduces if the chip is too hot. 0 reduces the number of TX
// streams, any other value the share of time in which the radio may transmit.
Status QlCmdThermalProtect(VSMP_ADAPTER *, u8 high_en, s8 high_th, u8 low_en, s8 low_th, u32 recheck_timer,
                           u8 rf_off_en, s8 rf_off_th, u8 type);
Status QlCmdThermalProtectAdmitDuty(VSMP_ADAPTER *, u32 duty0, u32 duty1, u32 duty2, u32 duty3);
// Reads the chip's temperature sensor. action: 0 reads the temperature in degrees, 1 reads the raw value of the sensor.
Status QlCmdGetThermalSensorResult(VSMP_ADAPTER *, u8 action, u32 *result);

// --- detectors --------------------------------------------------------------------------------------------------
Status QlCmdRddCtrl(VSMP_ADAPTER *, u8 control, u8 detector, u8 input); // controls the radar detectors
Status QlCmdEDCCACtrl(VSMP_ADAPTER *, u8 band, u8 on);                  // switches energy detection on or off

// --- timing measurement -----------------------------------------------------------------------------------------
Status CmdExtSetTmrCR(VSMP_ADAPTER *, u8 role, u8 band); // role: TMR_*
Status QlCmdTmrCal(VSMP_ADAPTER *, u8 mode, u8 is_5g, u8 setting, u8 value4, u8 value5);
Status QlCmdTOAECalCtrl(VSMP_ADAPTER *, u8 control);
