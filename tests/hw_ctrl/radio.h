// All interfaces that a card may have, on a chip whose firmware keeps an account of what it was told.
#pragma once

#include "tests/os/linux/bare_adapter.h"

#include <set>

// Of the main BSS and fifteen more, and of two client links. BSSs 8 to 15 and the second link are on 5 GHz.
struct Radio {
    static constexpr u32 LINK = MAX_MBSSID_NUM; // wdev(LINK): the first client link

    explicit Radio(u8 dual_band = TRUE);
    ~Radio();
    void start(u8 dual_band); // as at each open

    WDEV *wdev(u32 slot) { return pAd->wdev_list[slot]; }
    HDEV_RADIO_CTRL &band(u32 idx) { return pAd->pHdevCfg->PhyCtrl[idx].RadioCtrl; }
    std::string entries(); // the last band-control list: "1:BSS0/0 ..."
    std::string run();     // lets the chip's thread work; what the firmware was told
    MAC_TABLE_ENTRY *insert(WDEV *, u32 type = ENTRY_TYPE_STA_CLIENT); // null: the table is full
    MAC_TABLE_ENTRY *join(WDEV *);                                     // and associated
    void leave(MAC_TABLE_ENTRY *);

    // What stays taken while nothing is open or linked: nothing.
    std::string taken();

    BareAdapter board;
    VSMP_ADAPTER *pAd = board.pAd;
    NetDevice devices[WDEV_NUM_MAX]{};

    // --- the firmware's side
    std::set<u32> own_macs, stations;
    std::map<u32, u32> bsses; // and the own-MAC of each
    std::string told, refused;
    DBDC_BAND_CTRL band_ctrl{};
};
