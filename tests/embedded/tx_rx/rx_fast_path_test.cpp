// Compares the fast path, which handles almost all received frames, with the slow path: both must give the same result.
#include "tests/fixtures/testbed.h"

#include "ql_wifi/embedded/tx_rx/rx_fast_path.h"
#include "ql_wifi/os/linux/log.h"

#include "platform/air/passphrase.h"
#include "platform/chip/data_path.h"

#include <gtest/gtest.h>

#include <random>

namespace {

using air::Bytes;
using Frames = std::vector<Bytes>;

struct RxResult {
    Frames up, across;        // frames to the network stack, and frames to the laptop
    std::vector<u64> counted; // the driver's counters and block-ack state for received frames
    Texts logged;
    bool operator==(const RxResult &) const = default;
};

struct Network {
    std::string profile;
    bool passphrase = true;
    Bytes wep_key;
    std::string laptop_ssid = "ci";
};
const Network kNetworks[] = {
    {"SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n"},
    {"SSID=ci\nAuthMode=WPAPSK\nEncrypType=TKIP\nWPAPSK=open sesame\n"},
    {"SSID=ci\nEncrypType=WEP\nKey1Type=1\nKey1Str=12345\nDefaultKeyID=1\n", false, {'1', '2', '3', '4', '5'}},
    {"SSID=ci\nNoForwarding=1\nIgmpSnEnable=1\n", false},
    {"BssidNum=2\nSSID1=ci\nSSID2=guests\nAuthMode=WPA2PSK;WPA2PSK\nEncrypType=AES;AES\n"
     "WPAPSK1=open sesame\nWPAPSK2=open sesame\n",
     true,
     {},
     "guests"},
};

struct FastPathTestbed : Testbed {
    FastPathTestbed(u32 seed, const Network &network) : Testbed(network.profile), dice(seed)
    {
        EXPECT_EQ(0, open("vn0"));
        if (network.laptop_ssid != "ci") {
            EXPECT_EQ(0, open("vn1"));
        }
        phone.behaviour.wep_key = laptop.behaviour.wep_key = network.wep_key;
        for (Station *who : {&phone, &laptop}) {
            if (network.passphrase)
                who->supplicant = std::make_unique<air::Passphrase>("open sesame");
            EXPECT_TRUE(who->join(who == &laptop ? network.laptop_ssid : "ci"));
            wait(500);
            for (const u8 tid : {0, 5})
                who->sendAddbaRequest(tid), wait(20);
        }
        lan.takeReceivedFrames(), phone.takeReceivedFrames(), laptop.takeReceivedFrames();
    }
    bool rarely() { return dice() % 12 == 0; }
    template <class T>
    T sometimes(T other, T usual)
    {
        return rarely() ? other : usual;
    }

    // Injects a data frame from the phone. Each of its properties is unusual in about one of twelve frames.
    void injectRandomFrame(u32 count)
    {
        const u8 tid = std::array<u8, 4>{0, 0, 5, 3}[dice() % 4]; // TID 3 has no block-ack session
        u16 &number = phone.numbers[tid];
        const u16 its = sometimes(u16(number - 1 + dice() % 4), number) & 0xFFF;
        number = (its + 1) & 0xFFF;

        constexpr air::Address wired_host{2, 0, 0, 0, 9, 9};
        const air::Address to =
            sometimes(laptop.address(), sometimes(air::BROADCAST_ADDRESS, sometimes(wired_host, lan.address())));
        const air::Address source = sometimes(laptop.address(), phone.address());
        const bool qos = !rarely(), throughput = qos && rarely(); // throughput: the frame has an HT control field
        const u8 flags = u8((throughput ? air::ORDER : 0) | air::TO_DS | (rarely() ? air::RETRY : 0) |
                            (rarely() ? air::POWER_MANAGEMENT : 0));
        Bytes frame = air::header(qos ? air::QOS_DATA : air::DATA, flags, {phone.accessPoint(), source, to},
                                  u16(its << 4 | sometimes(1, 0)));
        if (qos)
            air::add16(frame, tid);
        if (throughput)
            frame.insert(frame.end(), 4, 0);
        const air::Bytes body = air::toSnapBody(air::buildEthernetFrame(to, source, std::to_string(count)));
        frame.insert(frame.end(), body.begin(), body.end());

        const air::Key key = phone.pairwise;
        chip::Radio radio{
            .mode = 2, .mcs = u8(dice() % 8), .key = sometimes<const air::Key *>(nullptr, key ? &key : nullptr)};
        radio.fcs_error = rarely();
        if (rarely()) // the descriptor reports an error: cipher, ICV, MIC, length or A-MSDU
            radio.errors = 1u << (18 + dice() % 6);
        if (radio.key)
            frame[1] |= air::PROTECTED;
        qchip.data->receiveFromAir(1, frame, radio);
    }

    RxResult collectRxResult()
    {
        RxResult all{.up = lan.takeReceivedFrames(), .across = laptop.takeReceivedFrames()};
        const MAC_TABLE_ENTRY &from = pAd->MacTab.Content[1];
        const NET_COUNTERS &bss = pAd->ApCfg.MBSSID[0].counters;
        all.counted = {pAd->RxFrameCnt,
                       pAd->RxErrorCnt,
                       from.RxPackets,
                       from.RxBytes,
                       rates,
                       from.IdleSeconds,
                       pAd->FrameDuplicateCount,
                       pAd->ReceivedFragmentCount,
                       bss.RxCount,
                       bss.ReceivedByteCount,
                       bss.RxErrorCount,
                       pAd->MPDUInReceivedAMPDUCount,
                       pAd->RxAMSDUCount};
        for (const BARecEntry &ba : pAd->BATable.BARecEntry)
            for (const u32 value : {u32(ba.LastIndSeq), u32(ba.NewestSN), u32(ba.LastCheck), ba.DropCount})
                all.counted.push_back(value);
        for (const s32 number : pAd->MacTab.tr_entry[1].cacheSn)
            all.counted.push_back(u64(number));
        for (const kern::LogLine &line : kernel.log)
            // leaves out lines with pointers, which differ in each run
            if (line.category == LOG_RX && line.text.find("0x") == std::string::npos)
                all.logged.push_back(line.text);
        return all;
    }

    std::mt19937 dice;
    // sum of the phone's receive rates, read at many moments. Both paths must store the same rates, although some
    // frames contain no rate
    u64 rates = 0;
    Station &phone = station("phone"), &laptop = station("laptop");
    Stack lan = stack("vn0");
};

enum class RxPathChoice { Fast, Slow, Both };

RxResult receiveRandomFrames(u32 seed, const Network &network, RxPathChoice way)
{
    FastPathTestbed testbed(seed, network);
    DebugLevel = LOG_TRACE;
    testbed.kernel.log.clear();
    for (u32 count = 0; count < 600; count++) {
        // While a client link is up, the frames of all interfaces take the slow path.
        testbed.pAd->ApCfg.ApCliUpCount = way == RxPathChoice::Both ? count / 7 % 2 : way == RxPathChoice::Slow;
        EXPECT_NE(testbed.pAd->ApCfg.ApCliUpCount, is_rx_fast_path_on(testbed.pAd));
        // as during TKIP countermeasures: no station may join, and the driver drops data from stations
        if (count % 100 == 60)
            testbed.pAd->ApCfg.CmAssocBlocked = TRUE;
        if (count % 100 == 70)
            testbed.pAd->ApCfg.CmAssocBlocked = FALSE;
        if (count == 400)
            testbed.phone.deauthenticate();
        if (count == 430) {
            EXPECT_TRUE(testbed.phone.join("ci"));
            testbed.wait(500);
        }
        testbed.injectRandomFrame(count);
        if (count % 9 == 0)
            testbed.laptop.sendMessage(testbed.lan.address(), "of the laptop");
        if (testbed.dice() % 4 == 0) {
            testbed.kernel.run(2000);
            testbed.rates += testbed.pAd->MacTab.Content[1].LastRxRateWords[0];
        }
    }
    testbed.wait(500);
    testbed.pAd->ApCfg.ApCliUpCount = 0;
    testbed.air.watcher.violations.clear();
    return testbed.collectRxResult();
}

} // namespace

TEST(RxFastPath, FastAndSlowPathGiveTheSameResult)
{
    u32 seed = 1;
    for (const Network &network : kNetworks) {
        SCOPED_TRACE(network.profile);
        const RxResult slow = receiveRandomFrames(++seed, network, RxPathChoice::Slow);
        EXPECT_LT(50u, slow.up.size());
        for (const RxPathChoice path : {RxPathChoice::Fast, RxPathChoice::Both}) {
            const RxResult result = receiveRandomFrames(seed, network, path);
            EXPECT_EQ(slow.up, result.up);
            EXPECT_EQ(slow.across, result.across);
            EXPECT_EQ(slow.counted, result.counted);
            EXPECT_EQ(slow.logged, result.logged);
        }
    }
}
