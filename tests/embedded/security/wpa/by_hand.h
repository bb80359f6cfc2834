// Joins a station while the access point can't do it by itself.
#pragma once

#include "platform/air/passphrase.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/wpa/rsn_ie.h"
#include "ql_wifi/embedded/security/wpa/wpa_keys.h"
#include "ql_wifi/hw_ctrl/links/wifi_sys.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/assoc_req.h"
#include "tests/fixtures/house.h"
#include <gtest/gtest.h>

struct Ghost : air::Listener {
    bool listens(u8) const override { return false; }
    bool is(const air::Address &) const override { return false; }
    void hear(const air::Frame &) override {}
    bool isWatched() const override { return false; }
};

inline MAC_TABLE_ENTRY *join_by_hand(House &house, Station &phone, u32 bss_idx = 0)
{
    VSMP_ADAPTER *pAd = house.pAd;
    MBSS_ENTRY &bss = pAd->ApCfg.MBSSID[bss_idx];
    const u8 channel = bss.wdev.channel;
    Ghost ghost;
    house.air.join(ghost);
    air::Address ap;
    std::copy_n(bss.wdev.bssid, 6, ap.begin());
    const auto say = [&](u8 kind, air::Bytes body) {
        air::Frame f{.bytes = {kind, 0, 0, 0}, .channel = channel};
        air::add(f.bytes, phone.address());
        air::add(f.bytes, ap);
        air::add(f.bytes, ap);
        air::add16(f.bytes, 0);
        air::add(f.bytes, body);
        house.air.send(ghost, f);
        house.kernel.run(1000);
    };
    phone.habits.channels = {channel};
    phone.seek(std::string(bss.Ssid, bss.SsidLen));
    house.kernel.run(1000);
    air::Bytes probe(12);
    air::addElement(probe, 0, {reinterpret_cast<const u8 *>(bss.Ssid), bss.SsidLen});
    for (u32 i = 0; i < 2; i++)
        if (bss.wdev.SecConfig.RSNE_Type[i])
            air::addElement(probe, bss.wdev.SecConfig.RSNE_EID[i],
                            {bss.wdev.SecConfig.RSNE_Content[i], bss.wdev.SecConfig.RSNE_Len[i]});
    if (phone.state() == Station::State::Seeking)
        say(air::PROBE_RESPONSE, probe);
    say(air::AUTHENTICATION, {0, 0, 2, 0, 0, 0});

    const air::Bytes element = phone.supplicant ? phone.supplicant->elements(phone) : air::Bytes{};
    MAC_TABLE_ENTRY *entry = MacTableLookup(pAd, phone.address().data());
    if (entry)
        MacTableDeleteEntry(pAd, entry->wcid, entry->Addr);
    entry = MacTableInsertEntry(pAd, phone.address().data(), &bss.wdev, ENTRY_TYPE_STA_CLIENT, OPMODE_AP, TRUE);
    SEC_CONFIG &sec = entry->SecConfig;
    EXPECT_EQ(0, WPAValidateRSNIE(&bss.wdev.SecConfig, &sec, element.data(), u32(element.size())));
    std::copy(element.begin(), element.end(), entry->RsnIe);
    entry->RsnIeLen = u8(element.size());
    entry->Sst = SST_ASSOC;
    pAd->MacTab.tr_entry[entry->wcid].PortSecured = PORT_NOT_SECURED;
    const bool psk = sec.AuthMode & AKM_KIND_PSK;
    sec.Handshake.WpaState = psk ? WPA_STATE_PMK_READY : WPA_STATE_REAUTH;
    const ASSOC_REQ_INFO assoc{};
    WifiSysApPeerLinkUp(pAd, entry, &assoc);
    std::copy_n(bss.wdev.bssid, 6, sec.Handshake.AAddr);
    std::copy_n(entry->Addr, 6, sec.Handshake.SAddr);
    if (psk)
        std::copy_n(bss.wdev.SecConfig.PMK, 32, sec.PMK);
    say(air::ASSOCIATION_RESPONSE, {1, 4, 0, 0, u8(entry->Aid), 0xC0});
    VSMPModTimer(&sec.Start4WayTimer, 100);
    bss.wdev.ForbidTx &= ~u32(FORBID_TX_NOT_READY);
    house.air.leave(ghost);
    return entry;
}
