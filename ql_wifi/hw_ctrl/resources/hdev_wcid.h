// Entries of the chip's station table (WCIDs): stations get the lowest free one, group keys of interfaces the highest.
// An entry that the driver has released is free when the chip has released it, too.
#pragma once

#include "ql_wifi/records/hdev.h"

struct VSMP_ADAPTER;
struct WDEV;

void HcSetMaxStaNum(VSMP_ADAPTER *); // as many group keys as there are BSSs and links
u8 HcGetMaxStaNum(VSMP_ADAPTER *);   // stations have the WCIDs below it

// WCID_NONE (255) when none is free. For a group key the caller sleeps until the chip has let go of one, up to 30 s.
u8 HcAcquireUcastWcid(VSMP_ADAPTER *, WDEV *);
u8 HcAcquireGroupKeyWcid(VSMP_ADAPTER *, WDEV *); // also the interface's tr_tb_idx
// WCID_NONE once it is given back, else the WCID.
u8 HcReleaseUcastWcid(VSMP_ADAPTER *, WDEV *, u8 wcid);
u8 HcReleaseGroupKeyWcid(VSMP_ADAPTER *, WDEV *, u8 wcid);

void HcHwAcquireWcid(VSMP_ADAPTER *, u8 wcid); // the chip holds the entry
void HcHwReleaseWcid(VSMP_ADAPTER *, u8 wcid); // the chip has released it

u8 HcGetWcidLinkType(VSMP_ADAPTER *, u8 wcid); // the low byte of a WDEV_TYPE_*
void HcWtblRecDump(VSMP_ADAPTER *);

void WtcInit(HDEV_CFG *);
void WtcExit(HDEV_CFG *);
void WtcReset(HDEV_CFG *); // all free; the split stays
void WtcSetMaxStaNum(HDEV_CFG *, u8 bss_num, u8 wds_num);
u8 WtcGetMaxStaNum(const HDEV_CFG *);
u8 WtcAcquireUcastWcid(HDEV_CFG *, const HDEV_OBJ *);
u8 WtcAcquireGroupKeyWcid(HDEV_CFG *, const HDEV_OBJ *);
u8 WtcReleaseUcastWcid(HDEV_CFG *, u8 wcid);
u8 WtcReleaseGroupKeyWcid(HDEV_CFG *, u8 wcid);
void WtcHwAcquireWcid(HDEV_CFG *, u8 wcid);
void WtcHwReleaseWcid(HDEV_CFG *, u8 wcid);
void WtcRecDump(HDEV_CFG *);
