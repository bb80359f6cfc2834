// Changes the settings of `kSettings` on each band, and then restores them. Beacons and radio must be as before the
// change, both at once and after a restart of the band.
#include "tests/fixtures/testbed.h"

#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"

#include "platform/chip/firmware.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

namespace {

constexpr const char *kDevices[] = {"vn0", "vn1", "vn2", "vn3"}; // the first two are on 2.4 GHz, the others on 5 GHz
constexpr const char *kNames[] = {"a", "b", "c", "d"};

enum Visible : u8 { // the bands on which `joinAndReadVisibleState` sees that the setting has changed
    BOTH_BANDS,
    ONLY_2G,
    ONLY_5G,
    // `joinAndReadVisibleState` doesn't show the setting: the row fails only if a command is refused or changes
    // something else
    NOWHERE,
};

struct Setting {
    // `there`: the value that the test sets first. `back`: the value that it sets afterwards, which must restore the
    // state before
    const char *command, *there, *back;
    Visible visible = BOTH_BANDS;
    const char *back_on_5g = nullptr, *there_on_5g = nullptr; // null: the same value as on 2.4 GHz

    bool isVisibleOn(u32 band) const { return visible == BOTH_BANDS || visible == (band ? ONLY_5G : ONLY_2G); }
    const char *changedValue(u32 band) const { return band && there_on_5g ? there_on_5g : there; }
    const char *originalValue(u32 band) const { return band && back_on_5g ? back_on_5g : back; }
};

const Setting kSettings[] = {
    {"WirelessMode", "4", "9", BOTH_BANDS, "14"},
    {"WirelessMode", "6", "9", BOTH_BANDS, "14"},
    {"HtBw", "0", "1"},
    {"VhtBw", "0", "1", ONLY_5G},
    {"HtGi", "0", "1"},
    {"HtStbc", "0", "1"},
    {"VhtStbc", "0", "1", ONLY_5G},
    {"HtProtect", "0", "1"},
    {"HtTxStream", "1", "2"},
    {"HtRxStream", "1", "2"},
    {"HtMcs", "3", "33"},
    {"FixedTxMode", "OFDM", "HT", NOWHERE},
    {"HtOpMode", "1", "0"},
    {"HtAmsdu", "1", "0"},
    {"HtAutoBa", "1", "0", NOWHERE},
    {"HtBaWinSize", "8", "64", NOWHERE},
    {"HtRdg", "1", "0", NOWHERE},
    {"HtBssCoex", "1", "0"},
    {"HtMpduDensity", "7", "0", NOWHERE},
    {"HtDisallowTKIP", "0", "1", NOWHERE},
    {"VhtDisallowNonVHT", "1", "0", NOWHERE},
    {"VhtBwSignal", "1", "0", NOWHERE},
    {"GreenAP", "1", "0", NOWHERE},
    {"BADecline", "1", "0", NOWHERE},
    {"SCSEnable", "0", "1", NOWHERE},
    {"ShortSlot", "1", "0"},
    {"BGProtection", "1", "0"},
    {"TxPreamble", "0", "1"},
    {"TxBurst", "0", "1", NOWHERE},
    {"PktAggregate", "1", "0"},
    {"RTSThreshold", "500", "2347"},
    {"FragThreshold", "500", "2346", NOWHERE},
    {"TxPower", "50", "100"},
    {"RadioOn", "0", "1"},
    {"Channel", "11", "6", BOTH_BANDS, "36", "40"},
    {"HideSSID", "1", "0"},
    {"SSID", "other", "a", BOTH_BANDS, "c"},
    {"DtimPeriod", "3", "1"},
    {"BeaconPeriod", "200", "100"},
    {"BasicRate", "3", "15", ONLY_2G},
    {"DisableOLBC", "1", "0", NOWHERE},
    {"WmmCapable", "0", "1"},
    {"UAPSDCapable", "1", "0"},
    {"NoForwarding", "1", "0", NOWHERE},
    {"IEEE80211H", "1", "0"},
    {"AuthMode", "WPA2PSK", "OPEN", NOWHERE},
    {"WscConfMode", "0", "7"},
    {"WscV2Support", "0", "1"},
    {"AccessPolicy", "1", "0"},
    {"McastPhyMode", "3", "1", BOTH_BANDS, "2"},
    {"EDCCACtrl", "0", "1", NOWHERE},
    {"IgmpSnEnable", "1", "0", NOWHERE},
    {"PMFMFPC", "1", "0", NOWHERE},
    {"Lp", "1", "0"},
    {"CountryRegion", "0", "1"},
    {"CountryRegionABand", "0", "7"},
    {"MACRepeaterEn", "1", "0", NOWHERE},
    {"PMFMFPR", "1", "0", NOWHERE},
    {"PMFSHA256", "1", "0", NOWHERE},
    {"MBSSWirelessMode", "4", "9", BOTH_BANDS, "14"},
    {"EncrypType", "AES", "NONE", NOWHERE},
    {"VLANTag", "1", "0", NOWHERE},
    {"VLANID", "5", "0", NOWHERE},
    {"MbssMaxStaNum", "5", "0", NOWHERE},
    {"ETxBfIncapable", "1", "0", NOWHERE},
    {"HtTxBASize", "16", "7", NOWHERE},
    {"LongRetry", "3", "7", NOWHERE},
    {"CountryCode", "US", "DE"},
    {"IEEE8021X", "1", "0", NOWHERE},
    {"PreAuth", "1", "0", NOWHERE},
    {"BurstMode", "1", "0", NOWHERE},
    {"SKUCtrl", "1", "0", NOWHERE},
    {"PercentageCtrl", "1", "0", NOWHERE},
    {"BFBackoffCtrl", "1", "0", NOWHERE},
    {"AssocReqRssiThres", "-50", "0", NOWHERE},
    {"KickStaRssiLow", "-90", "0", NOWHERE},
    {"HtMimoPs", "0", "1", NOWHERE},
    {"HtMIMOPS", "1", "3"},
    {"HtLinkAdapt", "1", "0", NOWHERE},
    {"ForceGF", "1", "0", NOWHERE},
    {"ForceShortGI", "1", "0", NOWHERE},
    {"AutoFallBack", "0", "1", NOWHERE},
    {"vow_set_red_en", "0", "1", NOWHERE},
    {"TpcEn", "1", "0", NOWHERE},
    {"MUTxPower", "1", "0", NOWHERE},
    {"TimEnable", "0", "1", NOWHERE},
    {"ETxBfNoncompress", "1", "0", NOWHERE},
    {"NoForwardingBTNBSSID", "1", "0", NOWHERE},
    {"WscSetupLock", "1", "0"},
    {"WscSecurityMode", "1", "3", NOWHERE},
    {"HtBssCoexApCntThr", "3", "0", NOWHERE},
    {"DefaultKeyID", "2", "1", NOWHERE},
};

struct SettingsTestbed : Testbed {
    SettingsTestbed()
        : Testbed("BssidNum=4\nDBDC_MODE=1\nWirelessMode=9;9;14;14\nChannel=6;6;36;36\nSSID1=a\nSSID2=b\nSSID3=c\n"
                  "SSID4=d\nHT_BW=1\nVHT_BW=1\nHT_BSSCoexistence=0\nIEEE80211H=0\nWmmCapable=1;1;1;1\n"
                  "WscConfMode=7;7;7;7\nCountryRegion=1\nCountryRegionABand=7\nCountryCode=DE\n"
                  "TxPreamble=1\n")
    {
        for (const char *device : kDevices)
            EXPECT_EQ(0, open(device));
        wait(2500);
    }

    bool setAndWait(const char *device, const char *command, const char *value)
    {
        const bool taken = set(device, std::string(command) + "=" + value) == 0;
        wait(2500);
        return taken;
    }

    // Returns what can be seen of the settings: the radios, the beacons, and the rates of stations that join now. A
    // station must be able to join on each band, unless `may_refuse` is set.
    std::vector<std::string> joinAndReadVisibleState(bool may_refuse = false)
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
            all.push_back(std::string(kDevices[i]) + " says " + describeElements(beacon.frame));
        }
        for (const u32 network : {0u, 2u}) { // one station joins on each band
            Station &phone = station(kDevices[network]);
            EXPECT_TRUE(phone.join(kNames[network]) || may_refuse) << kDevices[network];
            const MAC_TABLE_ENTRY *entry =
                MacTableLookup2(pAd, phone.address().data(), &pAd->ApCfg.MBSSID[network].wdev);
            if (entry)
                all.push_back("phone on " + std::string(kDevices[network]) + ": best rate " +
                              std::to_string(rate_bits(entry->MaxHTPhyMode)) + " told " +
                              hex(qchip.firmware->asked.stations[entry->wcid].rates));
            phone.deauthenticate();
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
    static std::string describeElements(std::span<const u8> frame)
    {
        // the capability field follows the descriptor, the 802.11 header, the timestamp and the beacon interval
        constexpr std::size_t capability = 32 + 24 + 10, first = capability + 2;
        constexpr u8 tim = 5, load = 11; // these elements change without a command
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

std::string describeDifference(const std::vector<std::string> &before, const std::vector<std::string> &after)
{
    std::string text;
    for (std::size_t i = 0; i < before.size(); i++)
        if (i >= after.size() || before[i] != after[i])
            text += "\n- " + before[i] + "\n+ " + (i < after.size() ? after[i] : "");
    return text;
}

} // namespace

TEST(SettingRestore, RestoringValueRestoresBeaconsAndRadio)
{
    SettingsTestbed testbed;
    for (const Setting &s : kSettings) {
        for (const u32 band : {0u, 1u}) {
            const char *device = kDevices[2 * band], *neighbour = kDevices[2 * band + 1];
            SCOPED_TRACE(std::string(device) + ' ' + s.command + '=' + s.changedValue(band));
            // a new SSID restarts the band
            const auto restart = [&] { testbed.setAndWait(neighbour, "SSID", kNames[2 * band + 1]); };
            restart();
            const auto before = testbed.joinAndReadVisibleState();
            EXPECT_TRUE(testbed.setAndWait(device, s.command, s.changedValue(band)));
            EXPECT_EQ(s.isVisibleOn(band), !describeDifference(before, testbed.joinAndReadVisibleState(true)).empty());
            if (s.command == std::string_view("HideSSID")) { // a hidden SSID has switched WPS off
                EXPECT_EQ(0, testbed.set(device, "WscConfMode=7"));
            }
            EXPECT_TRUE(testbed.setAndWait(device, s.command, s.originalValue(band)));
            EXPECT_EQ("", describeDifference(before, testbed.joinAndReadVisibleState()));
            restart();
            EXPECT_EQ("", describeDifference(before, testbed.joinAndReadVisibleState())) << "after a restart";
        }
    }
}
