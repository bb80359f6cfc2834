// All interfaces that a card may have, on a chip whose firmware keeps an account of what it was told.
#pragma once

#include "tests/os/linux/bare_adapter.h"

#include <functional>
#include <set>

// The main BSS and fifteen more, and two client links. BSSs 8 to 15 and the second link are on 5 GHz.
struct Interfaces {
    static constexpr u32 LINK = MAX_MBSSID_NUM; // wdev(LINK): the first client link

    explicit Interfaces(VSMP_ADAPTER *adapter) : pAd(adapter) {}
    void enlist();            // those that the driver has not registered itself
    void start(u8 dual_band); // as at each open

    WDEV *wdev(u32 slot) { return pAd->wdev_list[slot]; }
    MAC_TABLE_ENTRY *insert(WDEV *, u32 type = ENTRY_TYPE_STA_CLIENT); // null: the table is full
    MAC_TABLE_ENTRY *join(WDEV *);                                     // and associated
    void leave(MAC_TABLE_ENTRY *);

    // Opens, links and closes them at random, with stations that come and go. All are closed in the end.
    void live(u32 seed, const std::function<void()> &let_the_chip_work);

    // What stays taken while nothing is open or linked: nothing.
    std::string taken();

    VSMP_ADAPTER *pAd;
    NetDevice devices[WDEV_NUM_MAX]{};
};

struct RadioBoard {
    BareAdapter board;
};

struct Radio : RadioBoard, Interfaces {
    explicit Radio(u8 dual_band = TRUE);
    ~Radio();

    HDEV_RADIO_CTRL &band(u32 idx) { return pAd->pHdevCfg->PhyCtrl[idx].RadioCtrl; }
    std::string entries(); // the last band-control list: "1:BSS0/0 ..."
    std::string run();     // lets the chip's thread work; what the firmware was told

    // --- the firmware's side
    std::string known(); // what it holds: nothing while nothing is open or linked
    std::set<u32> own_macs, stations;
    std::map<u32, u32> bsses; // and the own-MAC of each
    std::string told, refused;
    DBDC_BAND_CTRL band_ctrl{};
};
