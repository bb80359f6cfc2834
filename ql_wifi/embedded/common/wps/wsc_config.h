// WPS credentials and the settings of an interface: applies a credential to a BSS or client link, creates a credential
// from the settings, and writes the changed settings to the profile.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;

// Stores the credential in the settings of the BSS. The BSS has to restart before it uses them.
void WscWriteConfToPortCfg(VSMP_ADAPTER *, WSC_CTRL *, const WSC_CREDENTIAL *);
// Stores the credential in the settings of the client link, for its next association. Also queues the write to the
// profile. If the link has received several credentials, it tries the next credential after 10 s without a connection.
void WscWriteConfToApCliCfg(VSMP_ADAPTER *, WSC_CTRL *, const WSC_CREDENTIAL *);

enum : u32 { WSC_PROFILE_FOR_FILE = 0, WSC_PROFILE_OF_LINK = 1, WSC_PROFILE_FOR_M8 = 0x40, WSC_PROFILE_FOR_M7 = 0x80 };
void WscCreateProfileFromCfg(VSMP_ADAPTER *, u32 mode, WSC_CTRL *, WSC_PROFILE *);

// False: the network needs a passphrase or PSK, but the credential contains no valid one. No station could join the
// network with this credential.
bool has_required_wpa_key(const WSC_CREDENTIAL &);

// Sets the passphrase that WPS sends to stations and registrars. The PMK of the BSS must be derived from the same
// passphrase, at the latest when the BSS next starts. An invalid passphrase is stored as an empty one.
void set_wps_passphrase(WSC_CTRL *, const char *text);

// Timer handler, one second after WPS: stores the new settings in the BSS, and queues its restart. If the BSS had no
// encryption, other BSSs without encryption and with the same SSID get the new settings, too.
void WscUpdatePortCfgTimeout(VSMP_ADAPTER *, WSC_CTRL *);
// Makes the WPS task write the interface's settings to the profile.
void WscQueueProfileWrite(VSMP_ADAPTER *, u32 apidx);
constexpr u32 WSC_PROFILE_FIRST_LINK = MAX_MBSSID_NUM; // "apidx" of the first client link. Lower numbers are BSSs
// Writes the settings of one interface to the profile: the interface of the lowest bit in WriteWscCfgToDatFile. Clears
// this bit. May sleep.
void WscWriteConfToDatFile(VSMP_ADAPTER *);
