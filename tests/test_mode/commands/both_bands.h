// A card with an interface on each band, whose commands are typed.
#pragma once

#include "tests/test_mode/factory.h"

struct BothBands : Factory {
    BothBands()
        : Factory("BssidNum=2\nSSID1=ci\nSSID2=ac\nDBDC_MODE=1\nWirelessMode=9;14\nChannel=6;36\nCountryRegion=1\n"
                  "CountryRegionABand=7\n",
                  {"vn0", "vn1"})
    {
    }
    bool type(u8 band, const std::string &commands) { return set(band ? "vn1" : "vn0", commands) == 0; }
};
