// Test frames on both bands: their rate, antenna, length, addresses and payload.
#include "tests/test_mode/ate_testbed.h"

#include "ql_wifi/test_mode/ate_frame.h"

#include <map>
#include <set>

namespace {

struct AteTx : AteTestbed, testing::Test {
    AteTx() : AteTestbed(DBDC_PROFILE, {"vn0", "vn1"}) { EXPECT_EQ(0, QL_ATEStart(pAd)); }
    ~AteTx() override { EXPECT_EQ(0, QL_ATEStop(pAd)); }

    const std::vector<Frame> &sendTestFramesOnBand(u8 idx)
    {
        sent.clear();
        EXPECT_EQ(0, QL_ATEStartTx(pAd, idx));
        wait(30);
        EXPECT_EQ(0, QL_ATEStopTx(pAd, idx));
        return sent;
    }
};

struct Case {
    u8 mode, mcs, nss, bw;
    s32 antenna;
    u32 time_us;
    u32 rate; // word 6 of the descriptor: rate code, antenna and width
    u32 length;
};

} // namespace

TEST_F(AteTx, FramesUseRateAndAntennaOfTheirBand)
{
    constexpr Case cases[] = {
        {MODE_CCK, 3, 0, BW_20, 0, 0, 0x00030004, 200},
        {MODE_CCK, 10, 0, BW_20, 1, 0, 0x00060004, 200}, // MCS 10: CCK with a short preamble
        {MODE_OFDM, 7, 0, BW_20, 2, 0, 0x004C0014, 200},
        {MODE_HTMIX, 15, 0, BW_40, 3, 0, 0x028F0005, 200},
        {MODE_VHT, 9, 2, BW_80, s32(0x80000018), 0, 0x03090186, 200}, // antenna setting with a spatial extension
        {MODE_VHT, 9, 2, BW_80, 2, 0, 0x03090016, 16000},             // the length that "ATEEBFCEHELP" recommends
        {MODE_VHT, 0, 1, BW_20, 0, 100, 0x01000004, 81},              // the length follows from the TX time
    };
    for (const Case &c : cases)
        for (u8 idx : {0, 1}) {
            ATE_BAND_INFO &info = band(idx);
            info.TxMode = c.mode, info.Mcs = c.mcs, info.Nss = c.nss, info.BW = info.PerPktBW = c.bw;
            info.TxAntennaSel = c.antenna, info.PktTxTime = c.time_us;
            info.TxCount = 3, info.TxLength = c.length;
            ASSERT_EQ(3u, sendTestFramesOnBand(idx).size()) << int(c.mode);
            EXPECT_EQ(c.rate, sent[0].how.rate) << int(c.mode) << ", " << int(c.mcs);
            EXPECT_EQ(c.length, sent[0].bytes.size());
            EXPECT_EQ(info.Payload[0], sent[0].bytes.back());
            EXPECT_EQ(idx ? 20 : 16, sent[0].how.queue);
            EXPECT_EQ(idx, sent[0].how.band);
        }
}

TEST_F(AteTx, FramesCarryConfiguredAddressesAndPayload)
{
    ATE_BAND_INFO &info = band();
    info.TxCount = 1, info.TxLength = 34;
    info.PayloadLen = 3;
    for (u8 i = 0; i < 3; i++)
        info.Payload[i] = u8(0x10 + i);
    for (u8 i = 0; i < ADDR_LEN; i++)
        info.Addr1[i] = u8(2 * i), info.Addr2[i] = u8(0x20 + i), info.Addr3[i] = u8(0x30 + i);
    constexpr u8 expected[] = {0x88, 0,    0,    0,    0,    2,    4,    6,    8,    10,   0x20, 0x21,
                               0x22, 0x23, 0x24, 0x25, 0x30, 0x31, 0x32, 0x33, 0x34, 0x35, 0,    0,
                               0x10, 0x11, 0x12, 0x10, 0x11, 0x12, 0x10, 0x11, 0x12, 0x10};
    ASSERT_EQ(1u, sendTestFramesOnBand(0).size());
    EXPECT_EQ((air::Bytes{std::begin(expected), std::end(expected)}), sent[0].bytes);
}

// Beamformed frames go to one of four peers, which have the WCIDs 1 to 4. Any other WCID, such as 7, selects peer 1.
TEST_F(AteTx, BeamformedFramesGoToSelectedPeer)
{
    ATE_BAND_INFO &info = band();
    info.TxCount = 1, info.TxLength = 34;
    info.ETxBf = 1;
    pAd->ATECtrl.Wcid = 7;
    pAd->ATECtrl.Peer[1].Addr[5] = 0x77;
    ASSERT_EQ(1u, sendTestFramesOnBand(0).size());
    EXPECT_EQ(0x77, sent[0].bytes[9]);
    EXPECT_EQ(1, pAd->ATECtrl.Wcid);
}

TEST_F(AteTx, InvalidLengthDoesNotStartTx)
{
    ATE_BAND_INFO &info = band();
    info.TxLength = 10; // too short for a header
    EXPECT_NE(0, QL_ATEStartTx(pAd, 0));
    info.TxLength = ATE_TEST_BUF_LEN;
    EXPECT_NE(0, QL_ATEStartTx(pAd, 0));
    EXPECT_EQ(ATE_MODE_BIT_START, info.Mode);
    EXPECT_EQ(0, QL_ATESetTxFreqOffset(pAd, 1)) << "the commands' way is open again";
}

TEST_F(AteTx, LongTxTimeIsFilledWithAmpdu)
{
    for (u8 idx : {0, 1}) {
        ATE_BAND_INFO &info = band(idx);
        info.TxMode = MODE_VHT, info.Mcs = 9, info.Nss = 1, info.BW = info.PerPktBW = BW_80;
        info.PktTxTime = 1000, info.TxCount = 3;
        info.Channel = 42;
        ASSERT_EQ(0, QL_ATESetChannel(pAd, idx, 0, 1));
        EXPECT_EQ(48750u, ql_ate_get_txlen_by_pkt_tx_time(info));
        EXPECT_EQ(8u, sendTestFramesOnBand(idx).size());
        EXPECT_EQ(6600u, sent[0].bytes.size());
        EXPECT_EQ(0x01090002u, sent[0].how.rate) << "as the station table has it";
        const WDEV *wdev = pAd->wdev_list[info.wdev_idx];
        const u32 window = 0x20A40 + 4 * wdev->pHObj->WmmIdx;
        EXPECT_EQ(0x08080808u, qchip.peek(window));
        info.BW = BW_160, info.PktTxTime = 4300;
        EXPECT_EQ(0, QL_ATEGenPkt(pAd, idx));
        EXPECT_LT(0x3Fu, info.AmpduCount);
        EXPECT_EQ(0x3F3F3F3Fu, qchip.peek(window)) << "the widest there is";
    }
}

// A setting that changes during transmission applies only when the next frame is built, and the driver may refuse to
// build it. If a new length applied to the current frame, the frame would contain memory behind its buffer, or be
// shorter than its descriptor announces.
TEST_F(AteTx, LengthChangeDuringTxKeepsBuiltFrame)
{
    for (const char *next : {"ATETXLEN=100", "ATEPKTTXTIME=1000", "ATETXLEN=60000", "ATETXLEN=20000,ATETXEBF=1"}) {
        set("vn0", std::string("ATETXCNT=0,ATETXLEN=1000,ATE=TXFRAME,") + next);
        wait(2);
        ASSERT_LT(0u, sent.size()) << next;
        EXPECT_EQ(1000u, sent.back().bytes.size()) << next;
        EXPECT_EQ(0, set("vn0", "ATE=TXSTOP,ATEPKTTXTIME=0,ATETXBF=0"));
        wait(2);
        sent.clear();
    }
}

// If beamforming is enabled while long frames are sent, the frames go to the beamforming peer from then on.
TEST_F(AteTx, EnablingBeamformingDuringTxChangesReceiver)
{
    air::Address receiver{};
    qchip.data->onAir = [&](const chip::Sent &, std::span<const u8> bytes) {
        std::copy_n(bytes.begin() + 4, receiver.size(), receiver.begin());
    };
    EXPECT_EQ(0, set("vn0", "ATETXMODE=4,ATETXMCS=9,ATETXBW=2,ATEVHTNSS=1,ATEPKTTXTIME=1000,ATETXCNT=0,ATE=TXFRAME"));
    EXPECT_EQ(0, set("vn0", "ATETXEBF=1"));
    wait(1);
    const u8 *built = band().TestBuf + pAd->chipCap.tx_hw_hdr_len + 4;
    EXPECT_TRUE(std::equal(receiver.begin(), receiver.end(), built));
    qchip.data->onAir = nullptr;
}

// The rate of A-MPDUs is in an entry of the chip's station table. Each band needs an entry of its own.
TEST_F(AteTx, AmpdusUseRateOfTheirBand)
{
    std::map<u8, std::set<u32>> rates;
    qchip.data->onAir = [&](const chip::Sent &how, std::span<const u8>) { rates[how.band].insert(how.rate >> 16); };
    EXPECT_EQ(0, set("vn0", "ATECHANNEL=11,ATETXMODE=2,ATETXMCS=7,ATEPKTTXTIME=5000,ATETXCNT=100"));
    EXPECT_EQ(0,
              set("vn1", "ATETXBW=2,ATECHANNEL=106:1,ATETXMODE=4,ATETXMCS=5,ATEVHTNSS=1,ATEPKTTXTIME=5000,ATETXCNT=9"));
    ASSERT_EQ(0, set("vn0", "ATE=TXFRAME,ATEMACTRX=1:0")); // ATEMACTRX=1:0 pauses transmission
    ASSERT_EQ(0, set("vn1", "ATE=TXFRAME"));
    rates.clear();
    ASSERT_EQ(0, set("vn0", "ATEMACTRX=1:1"));
    wait(10);
    EXPECT_EQ((std::map<u8, std::set<u32>>{{0, {0x0087}}, {1, {0x0105}}}), rates);
    qchip.data->onAir = nullptr;
}

// A test must not keep the beamforming and channel width that the previous test has set.
TEST_F(AteTx, SecondTestStartsWithDefaultSettings)
{
    ASSERT_EQ(0, set("vn0", "ATETXCNT=1"));
    const Frame first = sendTestFramesOnBand(0).at(0);
    ASSERT_EQ(0, set("vn0", "ATETXEBF=1,ATETXBW=2,ATE=ATESTOP,ATE=ATESTART,ATECHANNEL=11,ATETXCNT=1"));
    const Frame second = sendTestFramesOnBand(0).at(0);
    EXPECT_EQ(first.bytes, second.bytes);
    EXPECT_EQ(first.how.rate, second.how.rate);
    EXPECT_EQ(11, qchip.state.bands[0].control_channel);
}

TEST(AteTxLength, IsCalculatedFromTxTimeAndRate)
{
    struct Row {
        u8 mode, mcs, bw, gi;
        u32 us, length;
        u8 header, qos, amsdu, ampdu;
    };
    constexpr Row rows[] = {
        {MODE_CCK, 3, BW_20, 0, 1'000'000, 2304, 24, 0, 0, 0},
        {MODE_OFDM, 7, BW_20, 0, 100, 675, 24, 0, 0, 0},
        {MODE_HTMIX, 15, BW_40, 1, 100, 3611, 26, 1, 1, 0},
        {MODE_HTMIX, 31, BW_40, 0, 10'000, 65000, 26, 1, 1, 1}, // the calculation needs more than 32 bits
        {MODE_HTGREENFIELD, 0, BW_20, 0, 100, 81, 24, 0, 0, 0},
        {MODE_VHT, 9, BW_80, 0, 100, 4875, 26, 1, 0, 0},
        {MODE_VHT, 9, BW_160, 1, 1'000'000, 428800, 26, 1, 1, 1},
    };
    for (const Row &row : rows) {
        const ATE_BAND_INFO info{
            .BW = row.bw, .TxMode = row.mode, .Mcs = row.mcs, .Sgi = row.gi, .PktTxTime = row.us, .HdrLen = 24};
        const u32 length = ql_ate_get_txlen_by_pkt_tx_time(info);
        const ATE_FRAME_KIND kind = ql_ate_get_hlen_by_pkt_tx_time(info, length);
        EXPECT_EQ(row.length, length) << int(row.mode) << ", " << int(row.mcs);
        EXPECT_EQ(std::tuple(row.header, row.qos, row.amsdu, row.ampdu),
                  std::tuple(kind.HdrLen, kind.NeedQos, kind.NeedAmsdu, kind.NeedAmpdu));
    }
}

// --- sequences of frames (MPS) -------------------------------------------------------------------------------------
TEST_F(AteTx, MpsSendsItemsInOrder)
{
    const auto set = [this](u32 type, std::vector<u32> values) { return QL_MPSSetParm(pAd, type, 1, values); };
    EXPECT_NE(0, QL_MPSTxStart(pAd, 1)) << "there are no items";
    EXPECT_NE(0, set(ATE_MPS_PARAM_PKT_CNT, std::vector<u32>(ATE_MAX_MPS_ITEMS + 1)));
    EXPECT_EQ(0, set(ATE_MPS_PARAM_PHYMODE, {MODE_OFDM, MODE_OFDM, MODE_HTMIX}));
    EXPECT_EQ(0, set(ATE_MPS_PARAM_RATE, {7, 7, 1}));
    EXPECT_EQ(0, set(ATE_MPS_PARAM_PATH, {1, 1, 3}));
    EXPECT_EQ(0, set(ATE_MPS_PARAM_PAYLOAD_LEN, {10, 100, 2000})); // limited to 25 to 1496 bytes
    EXPECT_EQ(0, set(ATE_MPS_PARAM_PKT_CNT, {2, 0, 3}));
    EXPECT_EQ(0, set(ATE_MPS_PARAM_PWR, {20, 21, 22}));
    EXPECT_NE(0, set(ATE_MPS_PARAM_NSS, {1, 1, 1, 1})) << "more than there are items";

    sent.clear();
    ASSERT_EQ(0, QL_MPSTxStart(pAd, 1));
    EXPECT_NE(0, set(ATE_MPS_PARAM_RATE, {1})) << "it runs";
    wait(100);
    std::vector<std::pair<std::size_t, u32>> left;
    for (const Frame &frame : sent)
        left.emplace_back(frame.bytes.size(), frame.how.rate);
    const std::pair<std::size_t, u32> first{25, 0x004C0004}, last{1496, 0x00810004};
    EXPECT_EQ((std::vector{first, first, last, last, last}), left);
    EXPECT_EQ(ATE_MODE_BIT_START, band(1).Mode);
    EXPECT_EQ(22, pAd->ATECtrl.TxPower[0]);
    EXPECT_EQ(nullptr, band(1).Mps.mps_setting);
}

// Each item of a sequence has its own power and antenna. Power and antenna may change only when all frames of the
// previous item have left the chip. The items here have no length of their own, so ATETXLEN sets it.
TEST_F(AteTx, MpsItemsUseTheirOwnPowerAndAntenna)
{
    constexpr u8 powers = 0x11;
    constexpr u32 first_antenna = 0x810600D0, mask = 0x1F, off = 0x1B;
    ASSERT_EQ(0, set("vn0", "ATEDEQCNT=64,ATETXLEN=200,ATEMPSPHY=2:1:1,ATEMPSRATE=2:7:7,ATEMPSTXCNT=2:300:300,"
                            "ATEMPSTXPWR=2:20:21,ATEMPSPATH=2:1:2"));
    std::vector<std::size_t> gone;
    qchip.firmware->watcher = [&](const chip::Command &c) {
        if (c.cid == chip::kExtended && c.ext == powers)
            gone.push_back(sent.size());
    };
    u32 path = 0;
    qchip.data->onAir = [&, keep = qchip.data->onAir](const chip::Sent &how, std::span<const u8> bytes) {
        keep(how, bytes);
        path = qchip.peekAt(first_antenna) & mask;
    };
    ASSERT_EQ(0, set("vn0", "ATEMPSTXSTART=1"));
    wait(500);
    qchip.firmware->watcher = nullptr;
    qchip.data->onAir = nullptr;
    EXPECT_EQ((std::vector<std::size_t>{0, 300}), gone);
    EXPECT_EQ(off, path) << "the second item uses the second antenna";
    ASSERT_EQ(600u, sent.size());
    EXPECT_EQ(200u, sent.back().bytes.size());
}
