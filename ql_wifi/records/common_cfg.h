// Radio-wide configuration: what defaults, profile and commands set.
#pragma once

#include "ql_wifi/records/hdev.h"
#include "ql_wifi/records/rates.h"

struct CHANNEL_ENTRY {
    u8 Channel;
    u8 MaxTxPwr;
    u8 DfsReq;
    u8 Flags;
    u32 RemainingTimeForUse;
};

struct COMMON_CONFIG {
    u8 dbdc_mode;
    u8 PhyMode, Channel, CentralChannel;
    u8 vht_cent_ch, vht_cent_ch2;
    u16 BeaconPeriod;
    u8 TxPreamble, UseBGProtection, bUseShortSlotTime;
    u32 BasicRateBitmap, BasicRateBitmapOld;
    u32 BACapability;    // BA_CAP_* word
    u32 REGBACapability; // as configured
    u8 TxStream, RxStream;
    TX_RATE_WORD McastTransmit2G, McastTransmit5G;
    u32 TxPowerPercentage[HDEV_BAND_NUM];
    EDCA_SET APEdcaParm[WMM_SET_NUM];
    u8 DesiredHtMcs[16];
    u8 HtCapInfo[2], HtCapParm;
    u8 IcapMode;
    u8 bRXVOn; // "TXRX_RXV_ON"
    u16 NetTxqLen;
    u32 ETxBfEnCond, ITxBfEn;
    u8 CountryCodeSet; // "CountryCode" was applied in this run
    u8 IEEE80211H;
};

constexpr u32 CHANNEL_NUM_MAX = 64;

struct CommonConfiguration {
    COMMON_CONFIG CommonCfg;
    CHANNEL_ENTRY ChannelList[CHANNEL_NUM_MAX];
    u8 ChannelListNum;
    u8 CurrentAddress[ADDR_LEN]; // the card's own
    u8 PermanentAddress[ADDR_LEN];
    u8 bLocalAdminMAC;
    u16 Antenna; // low nibble RX paths, next one TX paths
    u8 DbdcTxPath[HDEV_BAND_NUM], DbdcRxPath[HDEV_BAND_NUM];
    u8 RfIcType;
    u8 RateAlg;
};
