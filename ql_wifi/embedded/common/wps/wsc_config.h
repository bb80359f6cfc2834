// Turns a credential into the settings of an interface, and the settings into a credential.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;

void WscWriteConfToPortCfg(VSMP_ADAPTER *, WSC_CTRL *, const WSC_CREDENTIAL *);  // to the BSS
void WscWriteConfToApCliCfg(VSMP_ADAPTER *, WSC_CTRL *, const WSC_CREDENTIAL *); // to the link

enum : u32 { WSC_PROFILE_FOR_FILE = 0, WSC_PROFILE_OF_LINK = 1, WSC_PROFILE_FOR_M8 = 0x40, WSC_PROFILE_FOR_M7 = 0x80 };
void WscCreateProfileFromCfg(VSMP_ADAPTER *, u32 mode, WSC_CTRL *, WSC_PROFILE *);

// False: the network needs a passphrase, and the credential has no valid one. No station could join with it.
bool has_required_wpa_key(const WSC_CREDENTIAL &);

// Sets the passphrase that stations get by protected setup. It has to be the one of the current PMK. An invalid one
// counts as none.
void set_wps_passphrase(WSC_CTRL *, const char *text);

void WscUpdatePortCfgTimeout(VSMP_ADAPTER *, WSC_CTRL *); // a second after the run: applies its settings
void WscQueueProfileWrite(VSMP_ADAPTER *, u32 apidx);     // queues the interface's settings for the profile
constexpr u32 WSC_PROFILE_FIRST_LINK = MAX_MBSSID_NUM;    // "apidx" of the first link
void WscWriteConfToDatFile(VSMP_ADAPTER *);               // of the lowest bit in WriteWscCfgToDatFile. May sleep
