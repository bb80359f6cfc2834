// WPS (Wi-Fi Protected Setup) of BSSs and client links: starts and stops the WPS task, closes the WPS window, and
// writes and reads the WPS elements of frames. wsc_exchange.h handles the messages of a WPS exchange.
#pragma once

#include "ql_wifi/records/state_machine.h"
#include "ql_wifi/records/wsc.h"

#include <span>

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;

Status WscThreadInit(VSMP_ADAPTER *);
void WscThreadExit(VSMP_ADAPTER *);
bool WscApCliLinkDownById(VSMP_ADAPTER *, u8 link);
void WscUUIDInit(VSMP_ADAPTER *, u32 apidx, u8 is_apcli);
void WSC_HDR_BTN_Init(VSMP_ADAPTER *);
// Called every 100 ms if WscHdrPshBtnEn is set, which the driver never does. Only logs an error.
void WSC_HDR_BTN_CheckHandler(VSMP_ADAPTER *);
void WscStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC *table);
// Switches WPS of a BSS off or on. Switching it off also clears WscConfMode, so WPS then stays off until it is
// configured again.
void WscOnOff(VSMP_ADAPTER *, u32 apidx, u8 off);
void WscSetupLockTimeout(VSMP_ADAPTER *, u32 apidx); // unlocks the BSS: registrars may configure it again
// Writes the WPS elements for the BSS's beacons and probe responses. They announce the selected registrar, or no
// registrar if the argument is null. The caller has to update the beacon afterwards.
void WscUpdateApElements(VSMP_ADAPTER *, u32 apidx, const WSC_SELECTED *);
// Converts an EAPOL type to WSC_MSG_*. False: WPS uses no EAPOL frames of this type.
bool WscMsgTypeSubst(u8 eapol_type, u8 eap_code, u32 *msg_type);
// Closes the WPS window, and ends the WPS exchange in it. The caller has to update the beacon of a BSS afterwards.
void WscStop(VSMP_ADAPTER *, u8 is_apcli, WSC_CTRL *);
// Applies the settings from the last WPS exchange at once if they still wait for their timer (1 s): stores them in the
// BSS, and queues its restart. Call this function before the BSS's settings are sent to a device or written to a file.
void WscApplyPendingSettings(VSMP_ADAPTER *, WSC_CTRL *);
// Sends EAPOL-Start, which begins the WPS exchange of a client link with its root access point.
void WscSendEapolStart(VSMP_ADAPTER *, MAC_TABLE_ENTRY *root);
// Sets default values for those WPS settings of a BSS or client link that have no value yet. If WscConfMode is not 0,
// also updates the WPS elements in the BSS's beacon.
void WscInit(VSMP_ADAPTER *, u8 is_apcli, u32 idx);
// Fills in SelfInfo: the device information that the interface sends to its peer in a WPS exchange.
void WscInitRegistrarPair(VSMP_ADAPTER *, WSC_CTRL *, u32 apidx);
void WscGenerateUUID(VSMP_ADAPTER *, u8 (&uuid)[16], char (&text)[37], u32 idx, u8 use_current_time, u8 is_apcli);
// Ends the WPS exchange with a station that leaves the BSS or associates again. After M8, the station may already have
// the key. In this case only EntryAddr is cleared, and EapolTimer later closes the WPS window as after a success.
void detach_wps_peer(WSC_CTRL &, const u8 *addr);
void WscInformFromWPA(MAC_TABLE_ENTRY *); // ends the WPS exchange of a station that now has its keys

// Reads the Device Password ID from the WPS element of an access point. The ID is only stored if it is WSC_DPID_PIN or
// WSC_DPID_PBC.
void WscCheckWpsIeFromWpsAP(VSMP_ADAPTER *, std::span<const u8> element, u16 *device_password_id);
// Reads the WPS element of a probe request. Stores a sender that requests WPS by push button in WscPBCStations. Stores
// a sender that requests WPS by PIN in the WscPeerList of the addressed BSS, unless a push button window is open there.
void WscCheckPeerDPID(VSMP_ADAPTER *, const u8 *frame, std::span<const u8> element);

// These functions write a whole WPS element and return its length. 0: no element was written.
u32 WscBuildProbeReqIE(VSMP_ADAPTER *, u8 role, u8 link, std::span<u8> room);
u32 WscBuildAssocReqIE(VSMP_ADAPTER *, u8 link, std::span<u8> room);
u32 WscBuildAssocRespIE(VSMP_ADAPTER *, u8 apidx, std::span<u8> room);

// Updates the WPS elements in the beacons and probe responses of a BSS. Does nothing for a client link. The elements
// announce the first of these registrars, or none:
// - the access point, if the user has opened a WPS window
// - an external registrar that the WPS daemon has selected
// - the access point, if a registrar has opened the WPS window
void WscUpdateBeacon(VSMP_ADAPTER *, WSC_CTRL *);
// Wakes the WPS task. The task handles the waiting message, and writes changed settings to the profile
// (WriteWscCfgToDatFile).
void WscWakeTask(VSMP_ADAPTER *);

constexpr u8 WSC_ENTRY_APCLI = 0x20; // bit of EntryIfIdx: the interface is a client link
inline bool is_link(const WSC_CTRL &wsc) { return wsc.EntryIfIdx & WSC_ENTRY_APCLI; }
inline u8 wsc_interface_index(const WSC_CTRL &wsc) { return wsc.EntryIfIdx & 0xF; } // index of the BSS or client link

// True: the user has opened a WPS window on this BSS, by push button or PIN, and the window is still open.
inline bool awaits_enrollee(const WSC_CTRL &wsc)
{
    return !is_link(wsc) && wsc.bWscTrigger && !wsc.bConfWithoutTrigger;
}
// True: the user has pressed the push button of this BSS or client link, and the WPS window is still open.
inline bool is_pbc_window_open(const WSC_CTRL &wsc)
{
    return is_wps_window_open(wsc) && !wsc.bConfWithoutTrigger && wsc.WscMode == WSC_PBC_MODE;
}
inline bool announces_daemon_registrar(const WSC_CTRL &wsc) { return wsc.WscSelReg && !awaits_enrollee(wsc); }

// False: WPS version 2 is switched off on this BSS, because its SSID is hidden or it uses only WEP or TKIP. Version 1
// can't be switched off in this way.
inline bool is_wps_allowed(const WSC_CTRL &wsc) { return wsc.bWpsEnable || !wsc.bEnableWpsV2; }
