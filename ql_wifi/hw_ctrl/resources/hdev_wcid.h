// Assigns the entries of the chip's station table (WCIDs). Stations and root access points get the lowest free entry,
// group keys of interfaces the highest. An entry is free again when both the driver and the chip have released it.
#pragma once

#include "ql_wifi/records/hdev.h"

struct VSMP_ADAPTER;
struct WDEV;

void HcSetMaxStaNum(VSMP_ADAPTER *); // reserves one WCID for the group key of each BSS and of each possible client link
u8 HcGetMaxStaNum(VSMP_ADAPTER *);   // the WCIDs of stations are below this number

// These functions return a WCID, or WCID_NONE (255) if none is free. Before HcAcquireGroupKeyWcid() gives up, it sleeps
// for up to 30 s until the chip releases a WCID.
u8 HcAcquireUcastWcid(VSMP_ADAPTER *, WDEV *);
u8 HcAcquireGroupKeyWcid(VSMP_ADAPTER *, WDEV *); // also sets the interface's tr_tb_idx
// These functions return WCID_NONE after success. If they can't release the WCID, they return the WCID.
u8 HcReleaseUcastWcid(VSMP_ADAPTER *, WDEV *, u8 wcid);
u8 HcReleaseGroupKeyWcid(VSMP_ADAPTER *, WDEV *, u8 wcid);

void HcHwAcquireWcid(VSMP_ADAPTER *, u8 wcid); // stores that the chip uses the entry
void HcHwReleaseWcid(VSMP_ADAPTER *, u8 wcid); // stores that the chip has released the entry

u8 HcGetWcidLinkType(VSMP_ADAPTER *, u8 wcid); // low byte of the interface's WDEV_TYPE_*
void HcWtblRecDump(VSMP_ADAPTER *);

void WtcInit(HDEV_CFG *);
void WtcExit(HDEV_CFG *);
void WtcReset(HDEV_CFG *); // frees all WCIDs; the ranges for stations and group keys stay
void WtcSetMaxStaNum(HDEV_CFG *, u8 bss_num, u8 wds_num);
u8 WtcGetMaxStaNum(const HDEV_CFG *);
u8 WtcAcquireUcastWcid(HDEV_CFG *, const HDEV_OBJ *);
u8 WtcAcquireGroupKeyWcid(HDEV_CFG *, const HDEV_OBJ *);
u8 WtcReleaseUcastWcid(HDEV_CFG *, u8 wcid);
u8 WtcReleaseGroupKeyWcid(HDEV_CFG *, u8 wcid);
void WtcHwAcquireWcid(HDEV_CFG *, u8 wcid);
void WtcHwReleaseWcid(HDEV_CFG *, u8 wcid);
void WtcRecDump(HDEV_CFG *);
