// Commands for the capture of samples, and for the receiver tests that go with it.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct ICAP_PARAM;

// --- what is captured, by the node at which the chip takes its samples -----------------------------------------------
u32 Get_Icap_WifiSpec_Capture_Node_Info(VSMP_ADAPTER *);
u32 Get_Icap_WifiSpec_CentralFreq_Info(VSMP_ADAPTER *, u32 node); // MHz of the node's band; 0: none
u32 Get_Icap_WifiSpec_Bw_Info(VSMP_ADAPTER *, u32 node);          // 0: up to 20 MHz, 1: 40, 2: more

void log_capture_settings(const char *who, const ICAP_PARAM &);

constexpr u32 CAPTURE_BANK_WORDS = 8192, CAPTURE_GROUP_WORDS = 4 * CAPTURE_BANK_WORDS;
struct CAPTURE_MEMORY { // the words at one position of the three groups hold one sample of each way
    u32 Group[3][CAPTURE_GROUP_WORDS];
};
int Get_Icap_WifiSpec_Rbist_Data(VSMP_ADAPTER *, CAPTURE_MEMORY *); // 0, or the status of the read that failed

// --- commands. The test mode calls them as well, with texts of its own. TRUE: done -----------------------------------
int Set_Icap_WifiSpec_Switch(VSMP_ADAPTER *, const char *value);
int Set_Icap_WifiSpec_Param(VSMP_ADAPTER *, const char *value);
int Get_Icap_WifiSpec_Result(VSMP_ADAPTER *, const char *value);
int Get_Icap_WifiSpec_RawData_Proc(VSMP_ADAPTER *, const char *value);
int Get_Icap_WifiSpec_WirelessInfo(VSMP_ADAPTER *, const char *value);
int Get_Icap_WifiSpec_Sysram(VSMP_ADAPTER *, const char *value);
int Set_IRR_ADC(VSMP_ADAPTER *, const char *value);
int Set_IRR_RxGain(VSMP_ADAPTER *, const char *value);
int Set_IRR_TTG(VSMP_ADAPTER *, const char *value);
int Set_IRR_TTGOnOff(VSMP_ADAPTER *, const char *value);
