// A card with two BSSs on each band, for private commands of the test mode.
#pragma once

#include "tests/test_mode/ate_testbed.h"

struct AteDualBandTestbed : AteTestbed {
    AteDualBandTestbed()
        : AteTestbed("BssidNum=4\nSSID1=ci\nSSID2=ac\nSSID3=guests\nSSID4=office\nDBDC_MODE=1\nWirelessMode=9;14;9;14\n"
                     "Channel=6;36;6;36\nCountryRegion=1\nCountryRegionABand=7\n",
                     {"vn0", "vn1", "vn2", "vn3"})
    {
    }
    bool runCommands(u8 band, const std::string &commands) { return set(band ? "vn1" : "vn0", commands) == 0; }
    void expectStationsCanJoin()
    {
        for (const char *network : {"ci", "ac", "guests", "office"})
            EXPECT_TRUE(station("phone").join(network)) << network;
    }
};
