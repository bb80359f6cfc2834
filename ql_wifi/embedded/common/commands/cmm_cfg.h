// Functions that store one value of the configuration, for profile keys and private commands, and functions that
// convert such values to text. Unless a comment says otherwise, a `bool` result is true if the value was stored.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;
struct WSC_CTRL;

// Switches the radio of the interface's band on or off, with all BSSs on this band. Returns true without an action if
// the radio is in the wanted state already. Returns false if the radio can't be switched, or if the firmware refuses a
// BSS.
bool set_band_radio_enabled(VSMP_ADAPTER *, WDEV *, u8 on);

// --- 802.11 modes (WMODE_*) and their configuration numbers, 0 to 16 ----------------------------------------------
u8 cfgmode_2_wmode(u8 number);
u8 wmode_2_cfgmode(u8 wmode); // returns 0 (802.11b/g) if these modes have no number
// Removes the modes of one kind (5 GHz, 2.4 GHz, HT or VHT) that the chip does not support. If it lacks several kinds,
// only the first is removed. If no mode is left, *wmode becomes WMODE_2G | WMODE_5G.
void wmode_valid_and_correct(VSMP_ADAPTER *, u8 *wmode);
bool VS_CfgSetWirelessMode(VSMP_ADAPTER *, const char *text, WDEV *);
// Stores the mode in CommonCfg.CfgMode. The PhyMode of the BSS does not change: the caller sets it.
bool VS_CfgSetMbssWirelessMode(VSMP_ADAPTER *, const char *text);

// --- regions, addresses and rates ----------------------------------------------------------------------------------
constexpr u8 REGION_5G = 1, REGION_2G = 2; // values for the parameter `band`. RF_CAP_* has the opposite order
bool VS_CfgSetCountryRegion(VSMP_ADAPTER *, const char *text, u8 band);
// bss: index of the BSS; 0 sets the address of the card
bool VS_CfgSetMacAddress(VSMP_ADAPTER *, const char *text, u32 bss);
bool VS_CfgSetShortSlot(VSMP_ADAPTER *, const char *text);
bool VS_CfgSetAutoFallBack(VSMP_ADAPTER *, const char *text);

void set_ba_cap(VSMP_ADAPTER *, u32 field, u32 value);            // sets a BA_CAP_* field of CommonCfg.BACapability
void set_ba_cap_and_config(VSMP_ADAPTER *, u32 field, u32 value); // sets the field in BACapability and REGBACapability
// Sets BA_CAP_AUTO and BA_CAP_POLICY in BACapability and REGBACapability. on: the driver starts block-ack sessions.
void set_auto_ba_enabled(VSMP_ADAPTER *, bool on);

enum : u8 { FIXED_TXMODE_HT = 0, FIXED_TXMODE_CCK = 1, FIXED_TXMODE_OFDM = 2, FIXED_TXMODE_VHT = 3 };
u8 VS_CfgSetFixedTxPhyMode(const char *text);
// Returns the MCS that the text names, or MCS_AUTO if the text names none. *automatic: set to 1 for MCS_AUTO, otherwise
// to 0.
u8 VS_CfgSetTxMCSProc(const char *text, u8 *automatic);

// Sets the PIN that the interface uses as enrollee.
bool VS_CfgSetWscPinCode(VSMP_ADAPTER *, const char *text, WSC_CTRL *);

// --- texts for displays --------------------------------------------------------------------------------------------
const char *get_phymode_str(u8 mode); // mode: MODE_*
const char *GetEncryptType(u8 type);  // type: 0 WEP, 1 none, 4 TKIP, 6 AES, 11 TKIP and AES
const char *GetAuthMode(u8 mode);     // mode: 0 (open) to 9 (WPA and WPA2 with a passphrase)
u32 bw_2_str(u8 bw, char *buf);       // bw: BW_*; returns the length of the text
u32 extcha_2_str(u8 ext_cha, char *buf);
