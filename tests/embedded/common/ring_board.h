// The driver's rings on a real chip, with one BSS and without the rest of the driver: the test stands for its
// interrupts.
#pragma once

#include "tests/os/linux/bound_card.h"

#include "platform/chip/chip.h"
#include "platform/chip/data_path.h"

struct RingBoard {
    RingBoard();
    ~RingBoard(); // the rings are emptied and freed; the kernel reports what is left

    static constexpr u8 STATION = 1;                            // its WCID
    NDIS_PACKET *packet(std::size_t length, u8 wcid = STATION); // Ethernet, each with other bytes
    // A frame of the driver's own with its descriptor in front, and as the air has it.
    NDIS_PACKET *managementPacket(std::size_t length);

    void served(u64 us = 10000); // time passes, and the rings are looked after as their interrupts would do
    u32 tokensFree() const { return pAd->PktTokenCtrl->TxTokenQue.list->FreeTokenNum; }
    u32 packetsAlive() const { return u32(kernel.ledger().packets); }

    kern::Kernel kernel;
    chip::Chip card;
    BoundCard bound;
    NetDevice *dev;
    VSMP_ADAPTER *pAd = bound.pAd;
    MBSS_ENTRY &bss;
    MAC_TABLE_ENTRY &station;
};
