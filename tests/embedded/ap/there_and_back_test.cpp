// Whatever an owner tries and takes back, on either band: nothing of it stays, neither at once nor when the band
// restarts.
#include "tests/fixtures/house.h"

#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

namespace {

constexpr const char *kDevices[] = {"vn0", "vn1", "vn2", "vn3"}; // two on 2.4 GHz, two on 5 GHz
constexpr const char *kNames[] = {"a", "b", "c", "d"};

struct Setting {
    const char *command, *there, *back; // both bands' network starts with the last one
    const char *back_on_5g = nullptr;   // where it differs
};

const Setting kSettings[] = {
    {"WirelessMode", "4", "9", "14"},
    {"WirelessMode", "6", "9", "14"},
    {"HtBw", "0", "1"},
    {"VhtBw", "0", "1"},
    {"HtGi", "0", "1"},
    {"HtStbc", "0", "1"},
    {"VhtStbc", "0", "1"},
    {"HtProtect", "0", "1"},
    {"HtTxStream", "1", "2"},
    {"HtRxStream", "1", "2"},
    {"HtMcs", "3", "33"},
    {"FixedTxMode", "OFDM", "HT"},
    {"HtOpMode", "1", "0"},
    {"HtAmsdu", "1", "0"},
    {"HtAutoBa", "1", "0"},
    {"HtBaWinSize", "8", "64"},
    {"HtRdg", "1", "0"},
    {"HtBssCoex", "1", "0"},
    {"HtMpduDensity", "7", "0"},
    {"HtDisallowTKIP", "0", "1"},
    {"VhtDisallowNonVHT", "1", "0"},
    {"VhtBwSignal", "1", "0"},
    {"GreenAP", "1", "0"},
    {"BADecline", "1", "0"},
    {"SCSEnable", "0", "1"},
    {"ShortSlot", "1", "0"},
    {"BGProtection", "1", "0"},
    {"TxPreamble", "0", "1"},
    {"TxBurst", "0", "1"},
    {"PktAggregate", "1", "0"},
    {"RTSThreshold", "500", "2347"},
    {"FragThreshold", "500", "2346"},
    {"TxPower", "50", "100"},
    {"RadioOn", "0", "1"},
    {"Channel", "11", "6", "36"},
    {"HideSSID", "1", "0"},
    {"SSID", "other", "a", "c"},
    {"DtimPeriod", "3", "1"},
    {"BeaconPeriod", "200", "100"},
    {"BasicRate", "3", "15"},
    {"DisableOLBC", "1", "0"},
    {"WmmCapable", "0", "1"},
    {"UAPSDCapable", "1", "0"},
    {"NoForwarding", "1", "0"},
    {"IEEE80211H", "1", "0"},
    {"AuthMode", "WPA2PSK", "OPEN"},
    {"WscConfMode", "0", "7"},
    {"WscV2Support", "0", "1"},
    {"AccessPolicy", "1", "0"},
    {"McastPhyMode", "3", "1", "2"},
    {"EDCCACtrl", "0", "1"},
    {"IgmpSnEnable", "1", "0"},
    {"PMFMFPC", "1", "0"},
    {"Lp", "1", "0"},
    {"CountryRegion", "0", "1"},
    {"CountryRegionABand", "0", "7"},
    {"MACRepeaterEn", "1", "0"},
    {"PMFMFPR", "1", "0"},
    {"PMFSHA256", "1", "0"},
    {"MBSSWirelessMode", "4", "9", "14"},
    {"EncrypType", "AES", "NONE"},
    {"VLANTag", "1", "0"},
    {"VLANID", "5", "0"},
    {"MbssMaxStaNum", "5", "0"},
    {"ETxBfIncapable", "1", "0"},
    {"HtTxBASize", "16", "7"},
    {"LongRetry", "3", "7"},
    {"CountryCode", "US", "DE"},
    {"IEEE8021X", "1", "0"},
    {"PreAuth", "1", "0"},
    {"BurstMode", "1", "0"},
    {"SKUCtrl", "1", "0"},
    {"PercentageCtrl", "1", "0"},
    {"BFBackoffCtrl", "1", "0"},
    {"AssocReqRssiThres", "-50", "0"},
    {"KickStaRssiLow", "-90", "0"},
    {"HtMimoPs", "0", "1"},
    {"HtMIMOPS", "1", "3"},
    {"HtLinkAdapt", "1", "0"},
    {"ForceGF", "1", "0"},
    {"ForceShortGI", "1", "0"},
    {"AutoFallBack", "0", "1"},
    {"vow_set_red_en", "0", "1"},
    {"TpcEn", "1", "0"},
    {"MUTxPower", "1", "0"},
    {"TimEnable", "0", "1"},
    {"ETxBfNoncompress", "1", "0"},
    {"NoForwardingBTNBSSID", "1", "0"},
    {"WscSetupLock", "1", "0"},
    {"WscSecurityMode", "1", "3"},
    {"HtBssCoexApCntThr", "3", "0"},
    {"DefaultKeyID", "2", "1"},
};

struct Tries : House {
    Tries()
        : House("BssidNum=4\nDBDC_MODE=1\nWirelessMode=9;9;14;14\nChannel=6;6;36;36\nSSID1=a\nSSID2=b\nSSID3=c\n"
                "SSID4=d\nHT_BW=1\nVHT_BW=1\nHT_BSSCoexistence=0\nIEEE80211H=0\nWmmCapable=1;1;1;1\n"
                "WscConfMode=7;7;7;7\nCountryRegion=1\nCountryRegionABand=7\nCountryCode=DE\n"
                "TxPreamble=1\n")
    {
        for (const char *device : kDevices)
            EXPECT_EQ(0, open(device));
        wait(2500);
    }

    bool type(const char *device, const char *command, const char *value)
    {
        const bool taken = set(device, std::string(command) + "=" + value) == 0;
        wait(2500);
        return taken;
    }

    // What stations see, and what the chip was told.
    std::vector<std::string> look()
    {
        std::vector<std::string> all;
        for (u32 band = 0; band < 2; band++) {
            const chip::Band &radio = qchip.state.bands[band];
            const chip::Asked::Band &asked = qchip.firmware->asked.bands[band];
            std::ostringstream line;
            line << "band " << band << ": on " << radio.on << " channel " << +radio.control_channel << " centre "
                 << +radio.central_channel << " width " << +radio.bandwidth << " streams " << +radio.tx_streams << '/'
                 << +radio.rx_streams << " slot " << +asked.slot_time << " drop " << +asked.channel.power_drop
                 << " paths " << +asked.path.rx_path << " protection " << hex(asked.protection) << " rts "
                 << hex(asked.rts);
            all.push_back(line.str());
        }
        for (u32 i = 0; i < std::size(kDevices); i++) {
            const WDEV &wdev = pAd->ApCfg.MBSSID[i].wdev;
            const auto &beacon = qchip.firmware->asked.beacons[wdev.OmacIdx];
            const auto &bss = qchip.firmware->asked.bsses[wdev.bss_info_argument.BssIndex];
            std::ostringstream line;
            line << kDevices[i] << ": beacons " << beacon.enabled << " interval " << bss.beacon_interval << " dtim "
                 << +bss.dtim_period << " cipher " << +bss.cipher << " channel " << +bss.channel << " centre "
                 << +bss.centre << " width " << +bss.width << " groups " << bss.broadcast_rate << '/'
                 << bss.multicast_rate << " short " << bss.short_preamble;
            all.push_back(line.str());
            all.push_back(std::string(kDevices[i]) + " says " + elements(beacon.frame));
        }
        for (const u32 network : {0u, 2u}) { // somebody who comes now
            Station &phone = station(kDevices[network]);
            EXPECT_TRUE(phone.join(kNames[network])) << kDevices[network];
            const MAC_TABLE_ENTRY *entry =
                MacTableLookup2(pAd, phone.address().data(), &pAd->ApCfg.MBSSID[network].wdev);
            if (entry)
                all.push_back("phone on " + std::string(kDevices[network]) + ": best rate " +
                              std::to_string(rate_bits(entry->MaxHTPhyMode)) + " told " +
                              hex(qchip.firmware->asked.stations[entry->wcid].rates));
            phone.quit();
            wait(100);
        }
        return all;
    }

  private:
    static std::string hex(std::span<const u8> bytes)
    {
        std::ostringstream text;
        for (const u8 byte : bytes)
            text << std::hex << byte / 16 << byte % 16;
        return text.str();
    }
    static std::string elements(std::span<const u8> frame)
    {
        constexpr std::size_t capability = 32 + 24 + 10, first = capability + 2; // behind descriptor, header and times
        constexpr u8 tim = 5, load = 11;                                         // they change by themselves
        if (frame.size() < first)
            return "";
        std::string text = hex(frame.subspan(capability, 2));
        for (std::size_t at = first; at + 2 <= frame.size(); at += 2 + frame[at + 1])
            if (frame[at] != tim && frame[at] != load)
                text += " " + std::to_string(frame[at]) + ":" +
                        hex(frame.subspan(at + 2, std::min<std::size_t>(frame[at + 1], frame.size() - at - 2)));
        return text;
    }
};

std::string difference(const std::vector<std::string> &before, const std::vector<std::string> &after)
{
    std::string text;
    for (std::size_t i = 0; i < before.size(); i++)
        if (i >= after.size() || before[i] != after[i])
            text += "\n- " + before[i] + "\n+ " + (i < after.size() ? after[i] : "");
    return text;
}

} // namespace

TEST(Settings, ThereAndBackIsNothing)
{
    Tries house;
    for (const Setting &s : kSettings) {
        bool taken = false; // "VhtBw" has nothing to say on 2.4 GHz
        for (const u32 network : {0u, 2u}) {
            const char *device = kDevices[network], *neighbour = kDevices[network + 1];
            const auto restart = [&] { house.type(neighbour, "SSID", kNames[network + 1]); }; // of the band
            restart();
            const auto before = house.look();
            taken |= house.type(device, s.command, s.there) &&
                     house.type(device, s.command, network && s.back_on_5g ? s.back_on_5g : s.back);
            EXPECT_EQ("", difference(before, house.look())) << device << ' ' << s.command << '=' << s.there;
            restart();
            EXPECT_EQ("", difference(before, house.look()))
                << device << ' ' << s.command << '=' << s.there << ", after a restart";
        }
        EXPECT_TRUE(taken) << s.command;
    }
}
