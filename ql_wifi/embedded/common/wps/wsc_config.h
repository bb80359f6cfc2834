// WPS credentials and the settings of an interface: applies a credential to a BSS or client link, creates a credential
// from the settings, and writes the changed settings to the profile.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;

// Stores the credential in the settings of the BSS, which uses them after its next start.
void WscWriteConfToPortCfg(VSMP_ADAPTER *, WSC_CTRL *, const WSC_CREDENTIAL *);
// Stores the credential in the settings of the client link, for its next association. Also queues the write to the
// profile.
void WscWriteConfToApCliCfg(VSMP_ADAPTER *, WSC_CTRL *, const WSC_CREDENTIAL *);

enum : u32 { WSC_PROFILE_FOR_FILE = 0, WSC_PROFILE_OF_LINK = 1, WSC_PROFILE_FOR_M8 = 0x40, WSC_PROFILE_FOR_M7 = 0x80 };
void WscCreateProfileFromCfg(VSMP_ADAPTER *, u32 mode, WSC_CTRL *, WSC_PROFILE *);

// False: the network needs a passphrase, but the credential has no valid passphrase. No station could join with it.
bool has_required_wpa_key(const WSC_CREDENTIAL &);

// Sets the passphrase that WPS sends to stations. It must be the passphrase of the current PMK. An invalid passphrase
// is stored as an empty one.
void set_wps_passphrase(WSC_CTRL *, const char *text);

// Timer handler: applies the new settings to the BSS one second after WPS.
void WscUpdatePortCfgTimeout(VSMP_ADAPTER *, WSC_CTRL *);
// Makes the WPS task write the interface's settings to the profile.
void WscQueueProfileWrite(VSMP_ADAPTER *, u32 apidx);
constexpr u32 WSC_PROFILE_FIRST_LINK = MAX_MBSSID_NUM; // "apidx" of the first client link. Lower numbers are BSSs
// Writes the settings of one interface to the profile: the interface of the lowest bit in WriteWscCfgToDatFile. May
// sleep.
void WscWriteConfToDatFile(VSMP_ADAPTER *);
