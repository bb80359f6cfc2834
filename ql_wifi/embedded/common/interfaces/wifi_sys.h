// Reports own MAC addresses, BSSs and stations to the firmware. The functions change the driver's records at once, and
// queue a snapshot of the changed records. The thread that programs the chip sends the snapshot.
#pragma once

#include "ql_wifi/records/wifisys.h"

struct VSMP_ADAPTER;
struct ASSOC_REQ_INFO;
struct MAC_TABLE_ENTRY;
struct RA_PARAM;

void WifiSysInfoInit(VSMP_ADAPTER *);
void WifiSysInfoReset(VSMP_ADAPTER *, WIFISYS_INFO *); // clears the records of all interfaces, BSSs and stations

// --- interfaces --------------------------------------------------------------------------------------------------
// WifiSysOpen() does nothing if the interface is already up, and WifiSysClose() if it is not up. Both wait up to 2 s
// for the firmware. check_wdev_accepted_by_fw() tells whether the firmware has accepted an open interface.
void WifiSysOpen(VSMP_ADAPTER *, WDEV *);
void WifiSysClose(VSMP_ADAPTER *, WDEV *);
// Waits up to 30 s until all queued requests have ended. Returns STATUS_OK if the firmware has accepted the interface's
// address, BSS and channel. Also fails if there was no memory for the beacons of the BSS.
Status check_wdev_accepted_by_fw(VSMP_ADAPTER *, const WDEV *);

// --- a BSS of the access point and its stations ------------------------------------------------------------------
void WifiSysApLinkUp(VSMP_ADAPTER *, WDEV *);
void WifiSysApLinkDown(VSMP_ADAPTER *, WDEV *);
void WifiSysApPeerLinkUp(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const ASSOC_REQ_INFO *);
// The peer's WCID becomes free when the chip has returned the last frame for the peer, or has returned none for 5 s.
void WifiSysPeerLinkDown(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);
void WifiSysUpdatePortSecur(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);

// --- a client link, or a repeater client on it -------------------------------------------------------------------
constexpr u8 CLI_IDX_LINK = 255; // cli_idx of the client link itself
void WifiSysApCliLinkUp(VSMP_ADAPTER *, WDEV *, u8 cli_idx, MAC_TABLE_ENTRY *peer);
void WifiSysApCliLinkDown(VSMP_ADAPTER *, WDEV *, u8 cli_idx);

// --- rate adaptation of a station --------------------------------------------------------------------------------
void WifiSysRaInit(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);
// sends the beamforming record again, after the station's receive width has changed
void WifiSysUpdateBeamforming(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);
// Sends new rate parameters of a station to the firmware. With "waits", STATUS_OK means that the firmware has
// accepted them. Without "waits", STATUS_OK only means that the request is queued.
Status WifiSysUpdateRa(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const RA_PARAM *, bool waits);

u32 WifiSysGetBssInfoState(VSMP_ADAPTER *, u8 bss_idx); // BSS_INFO_STATE_*
void WifiSysUpdateBssInfoState(VSMP_ADAPTER *, u8 bss_idx, u32 state);

void WifiSysInfoDump(VSMP_ADAPTER *);
void WifiSysInfoBssInfoDump(VSMP_ADAPTER *);
