// Private commands that capture raw samples in the receiver, and commands that set the receiver's ADC, gain and test
// tone.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct ICAP_PARAM;

// --- settings of a capture. node: the point in the receiver where the chip takes samples -----------------------------
// returns the center frequency of the node's band in MHz, or 0
u32 Get_Icap_WifiSpec_CentralFreq_Info(VSMP_ADAPTER *, u32 node);
// returns 0 for a channel width of up to 20 MHz, 1 for 40 MHz, and 2 for more
u32 Get_Icap_WifiSpec_Bw_Info(VSMP_ADAPTER *, u32 node);

void log_capture_settings(const char *who, const ICAP_PARAM &);

constexpr u32 CAPTURE_BANK_WORDS = 8192, CAPTURE_GROUP_WORDS = 4 * CAPTURE_BANK_WORDS;
struct CAPTURE_MEMORY { // the three words at one index contain one sample of each receive path
    u32 Group[3][CAPTURE_GROUP_WORDS];
};
// Reads the capture memory. Returns STATUS_OK, or the status of the first read that failed.
Status Get_Icap_WifiSpec_Rbist_Data(VSMP_ADAPTER *, CAPTURE_MEMORY *);

// --- commands, also called by factory tests. True: done --------------------------------------------------------------
bool Set_Icap_WifiSpec_Switch(VSMP_ADAPTER *, const char *value);
bool Set_Icap_WifiSpec_Param(VSMP_ADAPTER *, const char *value);
bool Get_Icap_WifiSpec_Result(VSMP_ADAPTER *, const char *value);
bool Get_Icap_WifiSpec_RawData_Proc(VSMP_ADAPTER *, const char *value);
bool Get_Icap_WifiSpec_WirelessInfo(VSMP_ADAPTER *, const char *value);
bool Get_Icap_WifiSpec_Sysram(VSMP_ADAPTER *, const char *value);
bool Set_IRR_ADC(VSMP_ADAPTER *, const char *value);
bool Set_IRR_RxGain(VSMP_ADAPTER *, const char *value);
bool Set_IRR_TTG(VSMP_ADAPTER *, const char *value);
bool Set_IRR_TTGOnOff(VSMP_ADAPTER *, const char *value);
