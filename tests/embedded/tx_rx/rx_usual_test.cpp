// Almost all received frames go up by a shorter way than the others. Nobody must be able to tell.
#include "tests/fixtures/house.h"

#include "ql_wifi/embedded/tx_rx/rx_usual.h"

#include "platform/air/passphrase.h"
#include "platform/chip/data_path.h"

#include <gtest/gtest.h>

#include <random>

namespace {

using air::Bytes;
using Frames = std::vector<Bytes>;

struct Outcome {
    Frames up, across;        // to the network stack, and to the other station
    std::vector<u64> counted; // whatever the driver counts and remembers of received frames
    bool operator==(const Outcome &) const = default;
};

struct Street : House {
    explicit Street(u32 seed) : House("SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n"), dice(seed)
    {
        EXPECT_EQ(0, open("vn0"));
        for (Station *who : {&phone, &laptop}) {
            who->supplicant = std::make_unique<air::Passphrase>("open sesame");
            EXPECT_TRUE(who->join("ci"));
            wait(500);
            for (const u8 tid : {0, 5})
                who->proposeAgreement(tid), wait(20);
        }
        lan.received(), phone.received(), laptop.received();
    }
    bool rarely() { return dice() % 12 == 0; }
    template <class T>
    T sometimes(T other, T usual)
    {
        return rarely() ? other : usual;
    }

    // Data of the phone, and now and then something about it is not as usual.
    void frame(u32 count)
    {
        const u8 tid = std::array<u8, 4>{0, 0, 5, 3}[dice() % 4]; // the last one has no agreement
        u16 &number = phone.numbers[tid];
        const u16 its = sometimes(u16(number - 1 + dice() % 4), number) & 0xFFF;
        number = (its + 1) & 0xFFF;

        constexpr air::Address wired_host{2, 0, 0, 0, 9, 9};
        const air::Address to =
            sometimes(laptop.address(), sometimes(air::EVERYONE, sometimes(wired_host, lan.address())));
        const air::Address source = sometimes(laptop.address(), phone.address());
        Bytes frame = {air::QOS_DATA, u8(air::TO_DS | (rarely() ? air::RETRY : 0) | (rarely() ? air::DOZES : 0)), 0, 0};
        for (const air::Address &address : {phone.accessPoint(), source, to})
            air::add(frame, address);
        air::add16(frame, u16(its << 4 | sometimes(1, 0)));
        air::add16(frame, tid);
        const air::Bytes body = air::bodyOf(air::ethernet(to, source, std::to_string(count)));
        frame.insert(frame.end(), body.begin(), body.end());

        const air::Key key = phone.pairwise;
        chip::Radio radio{.mode = 2, .mcs = u8(dice() % 8), .key = sometimes<const air::Key *>(nullptr, &key)};
        radio.fcs_error = rarely();
        if (radio.key)
            frame[1] |= air::PROTECTED;
        qchip.data->receive(1, frame, radio);
    }

    Outcome outcome()
    {
        Outcome all{.up = lan.received(), .across = laptop.received()};
        const MAC_TABLE_ENTRY &from = pAd->MacTab.Content[1];
        const NET_COUNTERS &bss = pAd->ApCfg.MBSSID[0].counters;
        all.counted = {pAd->RxByteCnt,
                       pAd->RxFrameCnt,
                       pAd->RxErrorCnt,
                       from.RxPackets,
                       from.RxBytes,
                       from.LastRxRateWords[0],
                       from.IdleSeconds,
                       pAd->FrameDuplicateCount,
                       pAd->ReceivedFragmentCount,
                       bss.RxCount,
                       bss.ReceivedByteCount,
                       bss.RxErrorCount,
                       pAd->MPDUInReceivedAMPDUCount,
                       pAd->RxAMSDUCount};
        for (const BARecEntry &ba : pAd->BATable.BARecEntry)
            for (const u32 value : {u32(ba.LastIndSeq), u32(ba.PrevSN), u32(ba.LastCheck), ba.DropCount})
                all.counted.push_back(value);
        return all;
    }

    std::mt19937 dice;
    Station &phone = station("phone"), &laptop = station("laptop");
    Stack lan = stack("vn0");
};

Outcome play(u32 seed, bool with_client_link)
{
    Street street(seed);
    street.pAd->ApCfg.ApCliUpCount = with_client_link; // its frames take the way of all cases, and everybody else's
    EXPECT_NE(with_client_link, usual_frames_flow(street.pAd));
    for (u32 count = 0; count < 600; count++) {
        if (count % 100 == 60) // nobody is let in for a while
            street.pAd->ApCfg.CmAssocBlocked = TRUE;
        if (count % 100 == 70)
            street.pAd->ApCfg.CmAssocBlocked = FALSE;
        street.frame(count);
        if (street.dice() % 4 == 0)
            street.kernel.run(2000);
    }
    street.wait(500);
    Outcome outcome = street.outcome();
    street.pAd->ApCfg.ApCliUpCount = 0;
    street.air.watcher.complaints.clear();
    return outcome;
}

} // namespace

TEST(UsualFrames, AreTreatedLikeAllOthers)
{
    for (u32 seed = 1; seed <= 4; seed++) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        const Outcome usual = play(seed, false), others = play(seed, true);
        EXPECT_LT(250u, usual.up.size());
        EXPECT_LT(5u, usual.across.size());
        EXPECT_EQ(others.up, usual.up);
        EXPECT_EQ(others.across, usual.across);
        EXPECT_EQ(others.counted, usual.counted);
    }
}
