// Tests the receive path of data frames: from the air to the network stack, and from station to station.
#include "tests/fixtures/one_card.h"
#include "tests/fixtures/station.h"

#include "ql_wifi/embedded/common/tasks/state_machine.h"
#include "ql_wifi/embedded/tx_rx/rx_defrag.h"

#include "platform/air/frame.h"
#include "platform/chip/data_path.h"

#include <gtest/gtest.h>

#include <cstring>

using Bytes = std::vector<u8>;

static Bytes operator+(Bytes a, const Bytes &b)
{
    a.insert(a.end(), b.begin(), b.end());
    return a;
}
static Bytes address_filled_with(u8 byte) { return Bytes(6, byte); }
static const Bytes SNAP = {0xAA, 0xAA, 3, 0, 0, 0}, TUNNEL = {0xAA, 0xAA, 3, 0, 0, 0xF8};
static const Bytes IP = {8, 0}, IPX = {0x81, 0x37}, EAPOL = {0x88, 0x8E};

static u32 handshakes; // EAPOL frames that reached the WPA state machine
static void count_eapol_message(VSMP_ADAPTER *, MLME_QUEUE_ELEM *) { handshakes++; }

struct Form {
    int tid = -1; // -1: no QoS
    u8 flags = 0; // second byte of frame control
    int sequence = -1;
    u8 fragment = 0, control = 0; // control: bits of the QoS control field besides the TID
    u8 from = STATION_BYTE, to = 8;
};

using Frames = std::vector<Bytes>;

struct RxData : testing::Test {
    static constexpr u8 WCID = 1, OTHER_WCID = 2, OTHER = 6, OUTSIDE = 8;

    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    MBSS_ENTRY &bss = pAd->ApCfg.MBSSID[0];
    TR_ENTRY &tr = pAd->MacTab.tr_entry[WCID];
    MAC_TABLE_ENTRY *station = nullptr;
    u16 number = 100;

    void SetUp() override
    {
        ASSERT_EQ(0, card.open("vn0"));
        station = &add_test_station(pAd, WCID);
        station->ConnectSeconds = 1;
        bss.wdev.PortSecured = PORT_SECURED;
        bss.wdev.tr_tb_idx = 120;
        handshakes = 0;
        StateMachineInit(&pAd->Mlme.WpaMachine, pAd->Mlme.WpaFunc, 1, WPA_MSG_NUM, count_eapol_message, 0, 0);
        card.kernel.run(1000);
    }
    void TearDown() override { EXPECT_EQ(0, card.close("vn0")); }

    Bytes buildDataFrame(const Bytes &body, const Form &form = {})
    {
        const u16 sequence = u16((form.sequence < 0 ? number++ : u16(form.sequence)) << 4 | form.fragment);
        air::Address bssid, from, to;
        std::copy_n(bss.wdev.bssid, bssid.size(), bssid.begin());
        from.fill(form.from), to.fill(form.to);
        const u8 kind = form.tid < 0 ? air::DATA : air::QOS_DATA;
        Bytes bytes = air::header(kind, air::TO_DS | form.flags, {bssid, from, to}, sequence);
        if (form.tid >= 0)
            bytes = bytes + Bytes{u8(form.tid | form.control), 0};
        return bytes + body;
    }
    std::vector<Bytes> injectFrame(const Bytes &bytes, const chip::Radio &radio = {})
    {
        card.qchip.data->receiveFromAir(1, bytes, radio);
        card.kernel.run(2000);
        return card.kernel.takeReceivedFrames("vn0");
    }
    // Injects a frame that the chip has translated to 802.3. flags: bits of RX descriptor word 2. part: for a subframe
    // of an A-MSDU, 3 (first), 2 (middle) or 1 (last); otherwise 0. fc and seq: fields of the original 802.11 header.
    std::vector<Bytes> injectTranslatedFrame(const Bytes &ethernet, u32 flags = 0, u32 part = 0, u16 fc = 0x0108,
                                             u16 seq = 0, u8 from = STATION_BYTE)
    {
        const u32 length = u32(32 + ethernet.size());
        const u32 words[4] = {length | 8u << 25 | 2u << 29, 1u << 1 | 1u << 23 | part << 24,
                              (from == OTHER ? OTHER_WCID : WCID) | flags, 0};
        Bytes buffer(16);
        std::memcpy(buffer.data(), words, 16);
        buffer = buffer + Bytes{u8(fc), u8(fc >> 8)} + Bytes(6) + Bytes{u8(seq), u8(seq >> 8)} + Bytes(6) + ethernet;
        card.qchip.sendToHost(chip::Up::Rx0, buffer, true);
        card.kernel.run(2000);
        return card.kernel.takeReceivedFrames("vn0");
    }
    std::size_t takeSentFrameCount()
    {
        const std::size_t count = card.qchip.data->sent.size();
        card.qchip.data->sent.clear();
        return count;
    }
};

TEST_F(RxData, OnlyValidFramesReachTheStackAsEthernet)
{
    const Bytes ends = address_filled_with(OUTSIDE) + address_filled_with(STATION_BYTE), payload(40, 0x11), none;
    const Bytes part = address_filled_with(OUTSIDE) + address_filled_with(STATION_BYTE),
                forged = address_filled_with(OUTSIDE) + address_filled_with(OTHER);
    const Bytes length48 = {0, 48}, length40 = {0, 40};
    constexpr u8 order = 0x80, amsdu = 0x80;
    const chip::Radio ht{.mode = 2};
    const struct {
        const char *what;
        Bytes received;
        std::vector<Bytes> up;
        chip::Radio radio = {};
    } cases[] = {
        {"an IP packet", buildDataFrame(SNAP + IP + payload), {ends + IP + payload}},
        {"with QoS", buildDataFrame(SNAP + IP + payload, {.tid = 5}), {ends + IP + payload}},
        {"with HT control",
         buildDataFrame(Bytes(4) + SNAP + IP + payload, {.tid = 5, .flags = order}),
         {ends + IP + payload},
         ht},
        {"strictly ordered", buildDataFrame(SNAP + IP + payload, {.flags = order}), {ends + IP + payload}},
        {"IPX keeps its LLC", buildDataFrame(SNAP + IPX + payload), {ends + length48 + SNAP + IPX + payload}},
        {"but not in a tunnel", buildDataFrame(TUNNEL + IPX + payload), {ends + IPX + payload}},
        {"no LLC", buildDataFrame(payload), {ends + length40 + payload}},
        {"the longest", buildDataFrame(SNAP + IP + Bytes(1520)), {ends + IP + Bytes(1520)}},
        {"longer", buildDataFrame(SNAP + IP + Bytes(1521)), {}},
        {"HT control that isn't there", buildDataFrame({1, 2}, {.tid = 5, .flags = order}), {}, ht},
        {"two in one",
         buildDataFrame(part + length48 + SNAP + IP + payload + Bytes(2) + part + length40 + payload,
                        {.tid = 0, .control = amsdu}),
         {ends + IP + payload, ends + length40 + payload}},
        {"a part in another's name",
         buildDataFrame(forged + length48 + SNAP + IP + payload + Bytes(2) + part + length40 + payload,
                        {.tid = 0, .control = amsdu}),
         {ends + length40 + payload}},
        {"a part that ends behind the frame",
         buildDataFrame(part + Bytes{1, 0} + payload, {.tid = 0, .control = amsdu}),
         {}},
        {"from a stranger", buildDataFrame(SNAP + IP + payload, {.from = OTHER}), {}},
        {"from an access point", buildDataFrame(SNAP + IP + payload, {.flags = 2}), {}},
    };
    for (const auto &c : cases)
        EXPECT_EQ(c.up, injectFrame(c.received, c.radio)) << c.what;

    bss.VLAN_VID = 5, bss.VLAN_Priority = 3;
    const Bytes tag = {0x81, 0, 0x60, 5};
    EXPECT_EQ(Frames{ends + tag + IP + payload}, injectFrame(buildDataFrame(SNAP + IP + payload)));
    const auto parts = injectFrame(
        buildDataFrame(part + length40 + payload + Bytes(2) + part + length40 + payload, {.tid = 0, .control = amsdu}));
    EXPECT_EQ((Frames{ends + tag + length40 + payload, ends + tag + length40 + payload}), parts)
        << "the second one's tag must not hit the first one's end";
}

TEST_F(RxData, DuplicateFrameIsDropped)
{
    constexpr u8 retry = 0x08;
    const Bytes body = SNAP + IP + Bytes(40);
    const struct {
        int tid, sequence;
        u8 flags;
        std::size_t up;
    } cases[] = {
        {-1, 7, 0, 1},    {-1, 7, retry, 0}, {-1, 7, 0, 1},    {-1, 8, retry, 1}, {-1, 8, retry, 0},
        {5, 8, retry, 1}, {5, 8, retry, 0},  {6, 8, retry, 1}, {-1, 8, retry, 0},
    };
    for (const auto &c : cases)
        EXPECT_EQ(c.up,
                  injectFrame(buildDataFrame(body, {.tid = c.tid, .flags = c.flags, .sequence = c.sequence})).size())
            << c.tid << ' ' << c.sequence;

    // The subframes of an A-MSDU have the same sequence number. For the first subframe, "place" is 3, for a middle one
    // 2, and for the last one 1.
    const Bytes ethernet = address_filled_with(OUTSIDE) + address_filled_with(STATION_BYTE) + IP + Bytes(40);
    const auto part = [&](u32 place, u16 fc, u16 sequence) {
        return injectTranslatedFrame(ethernet, 3 << 8, place, fc, u16(sequence << 4)).size();
    };
    constexpr u16 first_time = 0x0188, again = 0x0988;
    for (const u32 place : {3, 2, 1})
        EXPECT_EQ(1u, part(place, again, 20)) << "heard for the first time, whatever the station thinks";
    for (const u32 place : {3, 2, 1})
        EXPECT_EQ(0u, part(place, again, 20)) << place;
    EXPECT_EQ(1u, part(3, first_time, 21));
    EXPECT_EQ(0u, part(3, again, 21)) << "its end was lost, but not this part";
    EXPECT_EQ(1u, part(3, again, 22));
}

// An attacker between station and access point has set the A-MSDU bit of a normal packet. At the same time, a real
// A-MSDU arrives on the other band.
TEST_F(RxData, ForgedAmsduSubframesAreDropped)
{
    add_test_station(pAd, OTHER_WCID, OTHER);
    const Bytes rest = IP + Bytes(40), llc = Bytes{0xAA, 0xAA, 3, 0, 0, 0} + address_filled_with(STATION_BYTE) + rest;
    const auto part = [&](const Bytes &ethernet, u32 place, u8 from) {
        return injectTranslatedFrame(ethernet, 0, place, 0x0188, 30 << 4, from).size();
    };
    EXPECT_EQ(0u, part(llc, 3, STATION_BYTE));
    EXPECT_EQ(1u, part(address_filled_with(OUTSIDE) + address_filled_with(OTHER) + rest, 3, OTHER));
    EXPECT_EQ(0u, part(address_filled_with(OUTSIDE) + address_filled_with(STATION_BYTE) + rest, 1, STATION_BYTE));
    EXPECT_EQ(1u, part(address_filled_with(OUTSIDE) + address_filled_with(OTHER) + rest, 1, OTHER));
    EXPECT_EQ(0u, part(address_filled_with(OUTSIDE) + address_filled_with(OTHER) + rest, 3, STATION_BYTE))
        << "real, but in another's name";
}

// The chip still has the station entry of a peer that the driver has already removed.
TEST_F(RxData, FrameFromAFreeStationEntryIsDropped)
{
    MAC_TABLE_ENTRY &left = add_test_station(pAd, OTHER_WCID, OTHER);
    left.EntryType = ENTRY_TYPE_FREE;
    std::fill_n(left.Addr, ADDR_LEN, u8(0));
    EXPECT_EQ(Frames{}, injectTranslatedFrame(address_filled_with(OUTSIDE) + address_filled_with(0) + IP + Bytes(40), 0,
                                              0, 0x0108, 0, OTHER));
}

TEST_F(RxData, OnlyMatchingFragmentsAreReassembled)
{
    constexpr u8 more = 0x04, is_protected = 0x40;
    add_test_station(pAd, OTHER_WCID, OTHER);
    const Bytes a = SNAP + IP + Bytes(1000, 1), b(1000, 2), c(300, 3);
    const Bytes whole = address_filled_with(OUTSIDE) + address_filled_with(STATION_BYTE) + IP + Bytes(1000, 1) + b + c;
    const auto send = [&](const Bytes &body, u8 place, u8 flags, u8 from = STATION_BYTE, int tid = -1) {
        return injectFrame(
            buildDataFrame(body, {.tid = tid, .flags = flags, .sequence = 50, .fragment = place, .from = from}));
    };
    // Between these fragments, other fragments arrive that must not be added to the frame: without encryption, from
    // another station, from an unassociated device, and with another TID.
    send(a, 0, more | is_protected);
    for (const auto &[flags, from, tid] : {std::tuple{u8(more), u8(2), -1},
                                           {u8(more | is_protected), u8(OTHER), -1},
                                           {u8(more | is_protected), u8(0x10), -1},
                                           {u8(more | is_protected), u8(2), 4}})
        EXPECT_EQ(0u, send(Bytes(1000, 9), 1, flags, from, tid).size());
    EXPECT_EQ(0u, send(b, 1, more | is_protected).size());
    EXPECT_EQ(0u, send(b, 1, more | is_protected | 0x08).size()) << "heard twice";
    EXPECT_EQ(Frames{}, send(c, 2, is_protected)) << "1520 bytes are the most for the network stack";

    const Bytes short_whole = address_filled_with(OUTSIDE) + address_filled_with(STATION_BYTE) + IP + Bytes(200, 1) + c;
    const auto pair = [&] {
        send(SNAP + IP + Bytes(200, 1), 0, more);
        return send(c, 1, 0);
    };
    EXPECT_EQ(Frames{short_whole}, pair());
    send(SNAP + IP + Bytes(200, 1), 0, more);
    discard_station_fragments(pAd, WCID);
    EXPECT_EQ(0u, send(c, 1, 0).size()) << "the station went in between";
    send(SNAP + IP + Bytes(200, 1), 0, more);
    EXPECT_EQ(0u, send(SNAP + c, 1, 0).size()) << "another frame's beginning";
    EXPECT_EQ(0u, send(Bytes(2200), 1, more).size()) << "too long";
    EXPECT_EQ(Frames{short_whole}, pair());

    // The chip has translated the first fragment to 802.3, and the second one arrives as an 802.11 frame.
    injectTranslatedFrame(address_filled_with(OUTSIDE) + address_filled_with(STATION_BYTE) + IP + Bytes(200, 1),
                          1 << 27, 0, 0x0508, 60 << 4);
    EXPECT_EQ(Frames{short_whole}, injectFrame(buildDataFrame(c, {.sequence = 60, .fragment = 1})));

    const MAC_TABLE_ENTRY &station = pAd->MacTab.Content[WCID];
    EXPECT_LT(0u, station.OneSecRxBytes);
    EXPECT_EQ(station.RxBytes, station.OneSecRxBytes) << "reassembled frames count as traffic of this second, too";
}

// While a station's port is closed, the driver accepts only EAPOL frames from the station. It drops other data in both
// formats: 802.11 frames, and frames that the chip has translated to 802.3. EAPOL frames go only to the authenticator.
// Otherwise a bridge would learn the sender's address, which may be forged.
TEST_F(RxData, UnauthorizedPortPassesOnlyEapol)
{
    const Bytes ethernet = address_filled_with(OUTSIDE) + address_filled_with(STATION_BYTE) + IP + Bytes(40),
                key = SNAP + EAPOL + Bytes{2, 3, 0, 4, 0, 0, 0, 0};
    const auto passes = [&](const Bytes &body) { return injectFrame(buildDataFrame(body)).size(); };
    EXPECT_EQ(1u, injectTranslatedFrame(ethernet).size());
    EXPECT_EQ(0u, injectTranslatedFrame(ethernet, 1 << 18).size()) << "clear, but the station has a key";

    tr.PortSecured = PORT_NOT_SECURED;
    EXPECT_EQ(0u, injectTranslatedFrame(ethernet).size());
    EXPECT_EQ(0u, passes(SNAP + IP + Bytes(40)));
    EXPECT_EQ(0u, handshakes);
    EXPECT_EQ(Frames{}, injectFrame(buildDataFrame(key, {.tid = 7})));
    EXPECT_EQ(1u, handshakes);

    station->SecConfig.AuthMode = AKM_WPA2; // 802.1X: EAPOL frames go to the daemon on the host
    station->PMKIDCacheIdx = PMKID_CACHE_NONE;
    EXPECT_EQ(0u, passes(key)) << "Addr3 names another";
    const Bytes own(bss.wdev.bssid, bss.wdev.bssid + 6), authenticator{0x01, 0x80, 0xC2, 0, 0, 3};
    for (const Bytes &to : {own, authenticator}) {
        Bytes asked = buildDataFrame(key);
        std::copy(to.begin(), to.end(), &asked[16]);
        EXPECT_EQ(Frames{to + address_filled_with(STATION_BYTE) + Bytes(key.begin() + 6, key.end())},
                  injectFrame(asked));
    }
    EXPECT_EQ(1u, handshakes);

    tr.PortSecured = PORT_SECURED;
    station->SecConfig.AuthMode = AKM_OPEN;
    EXPECT_EQ(1u, passes(key)) << "not for us alone";
}

TEST_F(RxData, ForwardingDependsOnPortStateIsolationAndRadar)
{
    add_test_station(pAd, OTHER_WCID, OTHER);
    pAd->MacTab.Size = bss.StaCount = 2;
    TR_ENTRY &other = pAd->MacTab.tr_entry[OTHER_WCID];
    const auto sends = [&](u8 to) {
        const std::size_t up = injectFrame(buildDataFrame(SNAP + IP + Bytes(40), {.to = to})).size();
        return std::pair{up, takeSentFrameCount()};
    };
    using Result = std::pair<std::size_t, std::size_t>; // frames to the stack, frames sent on the air
    EXPECT_EQ(Result(1, 0), sends(OUTSIDE));
    EXPECT_EQ(Result(0, 1), sends(OTHER));
    EXPECT_EQ(Result(1, 1), sends(0xFF));
    other.PortSecured = PORT_NOT_SECURED;
    EXPECT_EQ(Result(1, 0), sends(OTHER)) << "on the wire there may be a real one";
    other.PortSecured = PORT_SECURED;
    pAd->Dot11_H.RDMode = RD_SWITCHING_MODE;
    bss.wdev.channel = 100;
    EXPECT_EQ(Result(0, 0), sends(OTHER)) << "there was radar";
    pAd->Dot11_H.RDMode = RD_NORMAL_MODE;
    bss.NoForwarding = TRUE;
    EXPECT_EQ(Result(0, 0), sends(OTHER));
    EXPECT_EQ(Result(1, 0), sends(0xFF)) << "isolated from group frames too";
    bss.StaCount = 1;
    bss.NoForwarding = FALSE;
    EXPECT_EQ(Result(1, 0), sends(0xFF)) << "nobody else is there";
}

// A station uses the MAC address of the router's bridge, which each host of the network knows. Frames to the router
// must not go to this station. The PC can still join, although the router's WAN port has a copy of its MAC address.
TEST(Forwarding, StationWithAddressOfBridgeGetsNoFramesToRouter)
{
    constexpr air::Address router{0x00, 0x0C, 0x43, 0x77, 0x77, 0x01};
    for (const char *network : {"ci", "guests"}) {
        Testbed testbed("BssidNum=2\nSSID1=ci\nSSID2=guests\nNoForwardingBTNBSSID=1\n");
        Station &pc = testbed.station("pc"), &thief = testbed.station("thief");
        NetDevice *wan = testbed.kernel.addDevice("eth1"), *bridge = testbed.kernel.addDevice("br0");
        std::ranges::copy(pc.address(), wan->dev_addr);
        std::ranges::copy(router, bridge->dev_addr);
        bridge->priv_flags = kern::IFF_EBRIDGE_;
        ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
        thief.changeMacAddress(router);
        thief.join(network);
        ASSERT_TRUE(pc.join("ci"));
        pc.sendMessage(router, "hello");
        EXPECT_EQ(Texts{"hello"}, testbed.stack("vn0").receivedMessages()) << network;
        EXPECT_EQ(Texts{}, thief.receivedMessages()) << network;
    }
}

// A frame to a station of another BSS reaches the stack, which bridges it, only if both BSSs have the same VLAN ID and
// NoForwardingBTNBSSID is off.
TEST(Forwarding, GuestReachesOtherBssOnlyIfSettingsAllowIt)
{
    Testbed testbed("BssidNum=2\nSSID1=ci\nSSID2=guests\n");
    ASSERT_EQ(0, testbed.open("vn0") | testbed.open("vn1"));
    Station &phone = testbed.station("phone"), &guest = testbed.station("guest");
    ASSERT_TRUE(phone.join("ci") && guest.join("guests"));
    for (const auto &[setting, reaches] : {std::pair{"VLANID=0", true},
                                           {"NoForwardingBTNBSSID=1", false},
                                           {"NoForwardingBTNBSSID=0", true},
                                           {"VLANID=5", false}}) {
        ASSERT_EQ(0, testbed.set("vn1", setting));
        guest.sendMessage(phone.address(), "hello");
        testbed.wait(5);
        EXPECT_EQ(reaches ? Texts{"hello"} : Texts{}, testbed.stack("vn1").receivedMessages()) << setting;
    }
}
