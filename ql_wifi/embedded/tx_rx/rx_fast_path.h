// Fast path for received frames. Almost all frames are unicast data of authorized stations, which the chip has checked
// and translated to 802.3. They are delivered without an RX_BLK. All other frames take the slow path (rx_data.cpp).
#pragma once

#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/rxd.h"

// False: every frame takes the slow path. This is so until the driver is initialised, during a halt, a factory test or
// an error recovery, after the card was removed, and while a client link or repeater client is connected.
inline bool is_rx_fast_path_on(const VSMP_ADAPTER *pAd)
{
    constexpr u32 asked = fVSMP_ADAPTER_MLME_INITIALIZED | fVSMP_ADAPTER_GONE | fVSMP_ADAPTER_TEST_MODE;
    return (__atomic_load_n(&pAd->Flags, __ATOMIC_RELAXED) & asked) == fVSMP_ADAPTER_MLME_INITIALIZED &&
           !IsStopingPdma(&pAd->SerCurStat) && !pAd->ApCfg.ApCliUpCount;
}

// Bits of a descriptor word that the fast path checks, and the value that they must have.
struct FastPathBits {
    u32 mask, value;
    constexpr bool matches_word(u32 word) const { return (word & mask) == value; }
};
constexpr u32 place_in_field(HwField field, u32 value) { return value << __builtin_ctz(field.mask); }

// Descriptor word 0 must say: this is a normal frame, whose 802.11 header fields are in the descriptor (group 4).
constexpr u32 FAST_PATH_GROUP = place_in_field(rxd::GroupValid, RXD_GROUP_4);
constexpr FastPathBits kFastPathWord0{rxd::PktType.mask | FAST_PATH_GROUP,
                                      place_in_field(rxd::PktType, RMAC_RX_PKT_TYPE_RX_NORMAL) | FAST_PATH_GROUP};
// Descriptor word 1 must say: this is a unicast frame for this device, translated to 802.3. The frame is not a subframe
// of an A-MSDU, and has no HT control field.
constexpr FastPathBits kFastPathWord1{rxd::HTC.mask | rxd::AddrClass.mask | rxd::HdrTrans.mask |
                                          rxd::PayloadFormat.mask,
                                      place_in_field(rxd::AddrClass, RXD_ADDR_UC2ME) | rxd::HdrTrans.mask};
// Descriptor word 2 must say: the frame contains data, is not a fragment, and has no error.
constexpr FastPathBits kFastPathWord2{rxd::FcsErr.mask | rxd::CipherMis.mask | rxd::CipherLenMis.mask |
                                          rxd::CipherErr.mask | rxd::DeAmsduFail.mask | rxd::HdrTransFail.mask |
                                          rxd::Fragment.mask | rxd::Null.mask | rxd::NoData.mask,
                                      0};

// Both functions expect a packet from the RX ring, which begins with its descriptor. True: the frame was delivered to
// the network stack or to another station. False: nothing has changed, and the frame must take the slow path.
bool rx_run_fast_path(VSMP_ADAPTER *, NDIS_PACKET *); // the descriptor must match kFastPathWord0 to kFastPathWord2
inline bool rx_try_fast_path(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt)
{
    const le32 *word = reinterpret_cast<const RMAC_RXD *>(pkt->data)->word;
    return kFastPathWord1.matches_word(word[1]) && kFastPathWord0.matches_word(word[0]) &&
           kFastPathWord2.matches_word(word[2]) && rx_run_fast_path(pAd, pkt);
}
