// What the firmware is told of own addresses, BSSs and stations. Each operation changes the driver's records at once
// and queues a snapshot of what changed; the thread that programs the chip sends it.
#pragma once

#include "ql_wifi/records/wifisys.h"

struct VSMP_ADAPTER;
struct ASSOC_REQ_INFO;
struct MAC_TABLE_ENTRY;
struct RA_PARAM;

void WifiSysInfoInit(VSMP_ADAPTER *);
void WifiSysInfoReset(VSMP_ADAPTER *, WIFISYS_INFO *); // nothing is open or linked any more

// --- interfaces --------------------------------------------------------------------------------------------------
[[nodiscard]] int WifiSysOpen(VSMP_ADAPTER *, WDEV *);  // not 0: refused, or it is open already
[[nodiscard]] int WifiSysClose(VSMP_ADAPTER *, WDEV *); // not 0: refused, or it is not open
// Waits until all earlier requests are done. Not 0: the firmware refused the interface's address, BSS or channel.
[[nodiscard]] int check_wdev_accepted_by_fw(VSMP_ADAPTER *, const WDEV *);

// --- a BSS of the access point and its stations ------------------------------------------------------------------
void WifiSysApLinkUp(VSMP_ADAPTER *, WDEV *);
[[nodiscard]] int WifiSysApLinkDown(VSMP_ADAPTER *, WDEV *);
void WifiSysApPeerLinkUp(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const ASSOC_REQ_INFO *);
// Its WCID is free when the chip has returned its last frame.
void WifiSysPeerLinkDown(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);
void WifiSysUpdatePortSecur(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);

// --- a client link, or one of the repeater's stations on it ------------------------------------------------------
constexpr u8 CLI_IDX_LINK = 255; // the link itself
void WifiSysApCliLinkUp(VSMP_ADAPTER *, WDEV *, u8 cli_idx, MAC_TABLE_ENTRY *peer);
void WifiSysApCliLinkDown(VSMP_ADAPTER *, WDEV *, u8 cli_idx);

// --- rate adaptation of a station --------------------------------------------------------------------------------
void WifiSysRaInit(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);
void WifiSysUpdateBeamforming(VSMP_ADAPTER *, MAC_TABLE_ENTRY *); // the station receives on another width now
// 0: the firmware took it; without "waits": the request is queued. 3: no memory, nothing is sent
[[nodiscard]] int WifiSysUpdateRa(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const RA_PARAM *, bool waits);

u32 WifiSysGetBssInfoState(VSMP_ADAPTER *, u8 bss_idx); // BSS_INFO_STATE_*
void WifiSysUpdateBssInfoState(VSMP_ADAPTER *, u8 bss_idx, u32 state);

void WifiSysInfoDump(VSMP_ADAPTER *);
void WifiSysInfoBssInfoDump(VSMP_ADAPTER *);
