// Credentials and the settings of an interface, each made of the other.
#pragma once

#include "ql_wifi/records/wsc.h"

struct VSMP_ADAPTER;

void WscWriteConfToPortCfg(VSMP_ADAPTER *, WSC_CTRL *, const WSC_CREDENTIAL *);  // to the BSS
void WscWriteConfToApCliCfg(VSMP_ADAPTER *, WSC_CTRL *, const WSC_CREDENTIAL *); // to the link

enum : u32 { WSC_PROFILE_FOR_FILE = 0, WSC_PROFILE_OF_LINK = 1, WSC_PROFILE_FOR_M8 = 0x40, WSC_PROFILE_FOR_M7 = 0x80 };
void WscCreateProfileFromCfg(VSMP_ADAPTER *, u32 mode, WSC_CTRL *, WSC_PROFILE *);

bool has_good_key(const WSC_CREDENTIAL &); // or needs none: with a passphrase that is none nobody could join

// The passphrase that whoever is set up gets: that of the PMK in force. One that nobody could join with is none.
void hand_out_passphrase(WSC_CTRL *, const char *text);

void WscUpdatePortCfgTimeout(VSMP_ADAPTER *, WSC_CTRL *); // a second after the run: the BSS takes its new settings on
void WscKeepSettings(VSMP_ADAPTER *, u32 apidx);          // in the profile, by the task of protected setup
constexpr u32 WSC_KEEP_LINK = MAX_MBSSID_NUM;             // the first link's number there
void WscWriteConfToDatFile(VSMP_ADAPTER *);               // of the first in WriteWscCfgToDatFile. May sleep
