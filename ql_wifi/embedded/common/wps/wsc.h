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
void WscSetupLockTimeout(VSMP_ADAPTER *, u32 apidx); // others may set the BSS up again
// Beacons and probe responses of the BSS say how its setup stands, and who is ready for it. Null: nobody. The caller
// renews the beacon.
void WscShowState(VSMP_ADAPTER *, u32 apidx, const WSC_SELECTED *);
int WscMsgTypeSubst(u8 eapol_type, u8 eap_code, u32 *msg_type); // FALSE: no message of protected setup
void WscStop(VSMP_ADAPTER *, u8 is_apcli, WSC_CTRL *);          // ends a run. The caller announces what follows
// Takes up the network that the last run brought, if it still waits for its time. A new run, or a settings file, then
// finds the BSS as it will be.
void WscTakeUpNow(VSMP_ADAPTER *, WSC_CTRL *);
void WscSendEapolStart(VSMP_ADAPTER *, MAC_TABLE_ENTRY *root); // a link in its setup association begins
void WscInit(VSMP_ADAPTER *, u8 is_apcli, u32 idx);            // arms it, as far as WscConfMode wants it
// What it says of itself as the peer of an exchange.
void WscInitRegistrarPair(VSMP_ADAPTER *, WSC_CTRL *, u32 apidx);
void WscGenerateUUID(VSMP_ADAPTER *, u8 (&uuid)[16], char (&text)[37], u32 idx, u8 use_current_time, u8 is_apcli);
// Who leaves, or joins anew, is no longer being set up. One that has the settings already leaves the run to its timer.
void forget_setup_peer(WSC_CTRL &, const u8 *addr);
void WscInformFromWPA(MAC_TABLE_ENTRY *); // the station has its keys: its setup is over

// What others say of it.
void WscCheckWpsIeFromWpsAP(VSMP_ADAPTER *, std::span<const u8> element, u16 *device_password_id);
void WscCheckPeerDPID(VSMP_ADAPTER *, const u8 *frame, std::span<const u8> element); // notes a pushed button

// Whole elements; 0: there is none.
u32 WscBuildProbeReqIE(VSMP_ADAPTER *, u8 role, u8 link, std::span<u8> room);
u32 WscBuildAssocReqIE(VSMP_ADAPTER *, u8 link, std::span<u8> room);
u32 WscBuildAssocRespIE(VSMP_ADAPTER *, u8 apidx, std::span<u8> room);

// Renews what beacons and probe responses say of the registrar that is ready for a station: the access point itself
// while a run waits for its guest, or else the daemon's.
void WscAnnounce(VSMP_ADAPTER *, WSC_CTRL *); // a link has none
// Its task looks at what waits for it: a message, or a profile to be written (WriteWscCfgToDatFile).
void WscWakeTask(VSMP_ADAPTER *);

constexpr u8 WSC_ENTRY_APCLI = 0x20; // in EntryIfIdx
inline bool is_link(const WSC_CTRL &wsc) { return wsc.EntryIfIdx & WSC_ENTRY_APCLI; }
inline u8 index_of(const WSC_CTRL &wsc) { return wsc.EntryIfIdx & 0xF; } // of its BSS or link

inline bool waits_for_guest(const WSC_CTRL &wsc)
{
    return !is_link(wsc) && wsc.bWscTrigger && !wsc.bConfWithoutTrigger;
}
inline bool runs_by_button(const WSC_CTRL &wsc) { return wps_runs(wsc) && wsc.WscMode == WSC_PBC_MODE; }
inline bool speaks_for_daemon(const WSC_CTRL &wsc) { return wsc.WscSelReg && !waits_for_guest(wsc); }

// Version 2 lets a BSS switch it off; before that it is always there.
inline bool wps_usable(const WSC_CTRL &wsc) { return wsc.bWpsEnable || !wsc.bEnableWpsV2; }
