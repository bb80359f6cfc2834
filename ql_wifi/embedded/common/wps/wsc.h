// Wi-Fi Protected Setup.
#pragma once

#include "ql_wifi/records/state_machine.h"
#include "ql_wifi/records/wsc.h"

#include <span>

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

int WscThreadInit(VSMP_ADAPTER *);
void WscThreadExit(VSMP_ADAPTER *);
int WscApCliLinkDownById(VSMP_ADAPTER *, u8 link);
void WscUUIDInit(VSMP_ADAPTER *, u32 apidx, u8 is_apcli);
void WSC_HDR_BTN_Init(VSMP_ADAPTER *);
void WSC_HDR_BTN_CheckHandler(VSMP_ADAPTER *); // every 100 ms
void WscStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
void WscOnOff(VSMP_ADAPTER *, u32 apidx, u8 off);
void WscSetupLockTimeout(VSMP_ADAPTER *, u32 apidx); // unlocks the BSS: registrars may configure it
// Writes the protected-setup elements of the BSS's beacons and probe responses. They name the registrar that is ready
// for a station; null: there is none. The caller then updates the beacon.
void WscUpdateApElements(VSMP_ADAPTER *, u32 apidx, const WSC_SELECTED *);
int WscMsgTypeSubst(u8 eapol_type, u8 eap_code, u32 *msg_type); // FALSE: not a message of protected setup
void WscStop(VSMP_ADAPTER *, u8 is_apcli, WSC_CTRL *);          // ends a run. The caller updates the beacon
// Applies the settings that the last run brought, if they still wait for their timer (one second). A new run, or a file
// with the settings, then begins with the new ones.
void WscApplyPendingSettings(VSMP_ADAPTER *, WSC_CTRL *);
void WscSendEapolStart(VSMP_ADAPTER *, MAC_TABLE_ENTRY *root); // begins a link's exchange with its root access point
void WscInit(VSMP_ADAPTER *, u8 is_apcli, u32 idx);            // sets defaults. Announces a BSS unless WscConfMode is 0
// Fills in SelfInfo: what the interface tells the peer of an exchange about itself.
void WscInitRegistrarPair(VSMP_ADAPTER *, WSC_CTRL *, u32 apidx);
void WscGenerateUUID(VSMP_ADAPTER *, u8 (&uuid)[16], char (&text)[37], u32 idx, u8 use_current_time, u8 is_apcli);
// Ends the exchange with a station that leaves or joins anew. If the station may have the key already, only its address
// is cleared, and the answer timer ends the run as a success.
void detach_wps_peer(WSC_CTRL &, const u8 *addr);
void WscInformFromWPA(MAC_TABLE_ENTRY *); // the station has its keys: ends its exchange

// Read the elements of other devices.
void WscCheckWpsIeFromWpsAP(VSMP_ADAPTER *, std::span<const u8> element, u16 *device_password_id);
void WscCheckPeerDPID(VSMP_ADAPTER *, const u8 *frame, std::span<const u8> element); // notes a station that asks

// Each writes a whole element and returns its length. 0: none was written.
u32 WscBuildProbeReqIE(VSMP_ADAPTER *, u8 role, u8 link, std::span<u8> room);
u32 WscBuildAssocReqIE(VSMP_ADAPTER *, u8 link, std::span<u8> room);
u32 WscBuildAssocRespIE(VSMP_ADAPTER *, u8 apidx, std::span<u8> room);

// Updates the registrar that beacons and probe responses name as ready for a station. That is the access point itself
// during a run, or the daemon's registrar if it is selected and the owner has begun no run. Does nothing for a link.
void WscUpdateBeacon(VSMP_ADAPTER *, WSC_CTRL *);
// Wakes the task of protected setup. It handles the message that waits, and writes changed settings to the profile
// (WriteWscCfgToDatFile).
void WscWakeTask(VSMP_ADAPTER *);

constexpr u8 WSC_ENTRY_APCLI = 0x20; // in EntryIfIdx
inline bool is_link(const WSC_CTRL &wsc) { return wsc.EntryIfIdx & WSC_ENTRY_APCLI; }
inline u8 wsc_interface_index(const WSC_CTRL &wsc) { return wsc.EntryIfIdx & 0xF; } // the number of its BSS or link

// True: the owner has begun a run on this BSS, by button or PIN, and no station has completed it yet.
inline bool awaits_enrollee(const WSC_CTRL &wsc)
{
    return !is_link(wsc) && wsc.bWscTrigger && !wsc.bConfWithoutTrigger;
}
inline bool is_pbc_window_open(const WSC_CTRL &wsc) { return is_wps_window_open(wsc) && wsc.WscMode == WSC_PBC_MODE; }
inline bool announces_daemon_registrar(const WSC_CTRL &wsc) { return wsc.WscSelReg && !awaits_enrollee(wsc); }

// False: protected setup is switched off on this BSS, which only version 2 allows.
inline bool is_wps_allowed(const WSC_CTRL &wsc) { return wsc.bWpsEnable || !wsc.bEnableWpsV2; }
