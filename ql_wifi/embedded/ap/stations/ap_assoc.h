// Associations with the access point.
#pragma once

#include "ql_wifi/records/mlme.h"

struct RX_BLK;
struct MAC_TABLE_ENTRY;

void APAssocStateMachineInit(VSMP_ADAPTER *, STATE_MACHINE *, STATE_MACHINE_FUNC table[]);

void welcome_to_house(VSMP_ADAPTER *, MAC_TABLE_ENTRY *); // once the station's port is open

void APMlmeKickOutSta(VSMP_ADAPTER *, const u8 *addr, u8 wcid, u16 reason);
void MbssKickOutStas(VSMP_ADAPTER *, u32 bss_idx, u16 reason);    // every station of the BSS, one by one
void APMlmeKickOutAllSta(VSMP_ADAPTER *, u8 bss_idx, u16 reason); // tells all with one frame, and keeps their entries
void APCls3errAction(VSMP_ADAPTER *, RX_BLK *);                   // a frame from somebody who is not associated
