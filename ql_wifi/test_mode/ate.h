// The factory's test mode.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct RX_BLK;
struct VSMP_ADAPTER;

int vsmp_ate_init(VSMP_ADAPTER *);
void ATEExit(VSMP_ADAPTER *);
bool ate_running(const VSMP_ADAPTER *); // normal traffic rests meanwhile
void VSMPCfgTssiGainFromEEPROM(VSMP_ADAPTER *);

int QL_ATETxControl(VSMP_ADAPTER *, u32 band, NDIS_PACKET *); // counts a frame that left
int QL_ATERxDoneHandle(VSMP_ADAPTER *, RX_BLK *);             // and one that came

// What it learns of the receiver: a reported RX vector (RXV_ENTRY), or the MAC's counters; or it forgets all.
enum : u32 { ATE_RX_STAT_VECTOR = 0, ATE_RX_STAT_RESET = 2, ATE_RX_STAT_MAC = 3 };
struct ATE_MAC_STATISTIC {
    u32 reserved0[24];
    u32 RxMacCount;
};
u32 QL_ATEUpdateRxStatistic(VSMP_ADAPTER *, u32 request, const void *record);

s8 QL_ATEGetBandIdxByIf(VSMP_ADAPTER *); // of the interface that is tested; -1: there is none
u32 QlATEGetTxPwrGroup(u8 channel, u8 channel_band, u8 antenna); // offset in the EEPROM image, or 0
void PQT_BF_INFO_CB(VSMP_ADAPTER *, const u8 *payload, u32 length);
