// What the firmware reports of beamforming: each gets the record of its kind, whole.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

void TxBfProfileTagPrint(VSMP_ADAPTER *, u8 with_tag2, const u8 *tags);
void TxBfProfileDataPrint(VSMP_ADAPTER *, u16 subcarrier, const u8 *data);
void TxBfProfilePnPrint(u8 bw, const u8 *pn);
void TxBfProfileMemAllocMap(const u8 *map);
void StaRecBfRead(VSMP_ADAPTER *, const u8 *record);
bool is_mu_capable(VSMP_ADAPTER *, u8 wcid); // fgSU_MU of the station's record
