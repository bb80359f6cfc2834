// The short way up. Almost all received frames are alike, and the chip has checked them: they go up without an RX_BLK.
#pragma once

#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/rxd.h"

// False: each frame takes the long way. So it is during a halt, a factory test or an error recovery, and while a client
// link or repeater client is connected.
inline bool is_rx_fast_path_on(const VSMP_ADAPTER *pAd)
{
    constexpr u32 asked = fVSMP_ADAPTER_MLME_INITIALIZED | fVSMP_ADAPTER_GONE | fVSMP_ADAPTER_TEST_MODE;
    return (__atomic_load_n(&pAd->Flags, __ATOMIC_RELAXED) & asked) == fVSMP_ADAPTER_MLME_INITIALIZED &&
           !IsStopingPdma(&pAd->SerCurStat) && !pAd->ApCfg.ApCliUpCount;
}

// A word of the descriptor as most frames have it.
struct FastPathBits {
    u32 mask, value;
    constexpr bool matches_word(u32 word) const { return (word & mask) == value; }
};
constexpr u32 place_in_field(HwField field, u32 value) { return value << __builtin_ctz(field.mask); }

// Word 0: a normal frame, with what its 802.11 header said.
constexpr u32 FAST_PATH_GROUP = place_in_field(rxd::GroupValid, RXD_GROUP_4);
constexpr FastPathBits kFastPathWord0{rxd::PktType.mask | FAST_PATH_GROUP,
                                      place_in_field(rxd::PktType, RMAC_RX_PKT_TYPE_RX_NORMAL) | FAST_PATH_GROUP};
// Word 1: for us alone, translated to 802.3, no part of an A-MSDU, without an HT control field.
constexpr FastPathBits kFastPathWord1{rxd::HTC.mask | rxd::AddrClass.mask | rxd::HdrTrans.mask |
                                          rxd::PayloadFormat.mask,
                                      place_in_field(rxd::AddrClass, RXD_ADDR_UC2ME) | rxd::HdrTrans.mask};
// Word 2: with data, no fragment, and without an error.
constexpr FastPathBits kFastPathWord2{rxd::FcsErr.mask | rxd::CipherMis.mask | rxd::CipherLenMis.mask |
                                          rxd::CipherErr.mask | rxd::DeAmsduFail.mask | rxd::HdrTransFail.mask |
                                          rxd::Fragment.mask | rxd::Null.mask | rxd::NoData.mask,
                                      0};

// A packet as it left the ring, its descriptor in front. True: it has gone up. False: nothing has changed.
bool rx_run_fast_path(VSMP_ADAPTER *, NDIS_PACKET *); // its descriptor fits the three words above
inline bool rx_try_fast_path(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt)
{
    const le32 *word = reinterpret_cast<const RMAC_RXD *>(pkt->data)->word;
    return kFastPathWord1.matches_word(word[1]) && kFastPathWord0.matches_word(word[0]) &&
           kFastPathWord2.matches_word(word[2]) && rx_run_fast_path(pAd, pkt);
}
