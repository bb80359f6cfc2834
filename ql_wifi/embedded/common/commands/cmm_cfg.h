// Setters of the configuration, for the profile's keys and the private commands alike. TRUE: stored.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;
struct WSC_CTRL;

// Switches the interface's band, with all BSSs on it. FALSE: the radio did not switch.
int set_band_radio_enabled(VSMP_ADAPTER *, WDEV *, u8 on);

// --- sets of wireless modes (WMODE_*) and their configuration numbers, 0 to 16 ------------------------------------
u8 cfgmode_2_wmode(u8 number);
u8 wmode_2_cfgmode(u8 wmode);                           // 0 when it has none
int wmode_valid_and_correct(VSMP_ADAPTER *, u8 *wmode); // takes out what the chip lacks: one correction, then TRUE
int VS_CfgSetWirelessMode(VSMP_ADAPTER *, const char *text, WDEV *);
int VS_CfgSetMbssWirelessMode(VSMP_ADAPTER *, const char *text); // the caller stores the BSS's own

// --- regions, addresses and rates ----------------------------------------------------------------------------------
constexpr u8 REGION_5G = 1, REGION_2G = 2; // the other way round than anywhere else
int VS_CfgSetCountryRegion(VSMP_ADAPTER *, const char *text, u8 band);
int VS_CfgSetMacAddress(VSMP_ADAPTER *, const char *text, u32 bss); // 0: the card's own
int VS_CfgSetShortSlot(VSMP_ADAPTER *, const char *text);
int VS_CfgSetAutoFallBack(VSMP_ADAPTER *, const char *text);

void set_ba_cap(VSMP_ADAPTER *, u32 field, u32 value);            // sets a BA_CAP_* field of CommonCfg.BACapability
void set_ba_cap_and_config(VSMP_ADAPTER *, u32 field, u32 value); // sets the field in REGBACapability as well
void set_auto_ba_enabled(VSMP_ADAPTER *, bool on);                // sets BA_CAP_AUTO and BA_CAP_POLICY in both words

enum : u8 { FIXED_TXMODE_HT = 0, FIXED_TXMODE_CCK = 1, FIXED_TXMODE_OFDM = 2, FIXED_TXMODE_VHT = 3 };
u8 VS_CfgSetFixedTxPhyMode(const char *text);
u8 VS_CfgSetTxMCSProc(const char *text, u8 *automatic); // MCS_AUTO for what is no MCS

int VS_CfgSetWscPinCode(VSMP_ADAPTER *, const char *text, WSC_CTRL *); // the interface's own PIN

// --- texts for displays --------------------------------------------------------------------------------------------
const char *get_phymode_str(u8 mode); // MODE_*
const char *GetEncryptType(u8 type);  // by the numbers that tools know: 0 WEP, 1 none, 4 TKIP, 6 AES, 11 both
const char *GetAuthMode(u8 mode);     // 0 open to 9 either WPA with a passphrase
u32 bw_2_str(u8 bw, char *buf);       // BW_*; answers the length
u32 extcha_2_str(u8 ext_cha, char *buf);
