#include "ql_wifi/embedded/tx_rx/rx_dispatch.h"
#include "ql_wifi/hw_ctrl/resources/rx_tracking.h"
#include "ql_wifi/os/linux/packet.h"
#include "tests/fixtures/bare_adapter.h"

#include <gtest/gtest.h>

// Builds RX buffers as the chip fills them, and checks how the driver parses them.
struct RxDispatch : testing::Test {
    BareAdapter card;
    VSMP_ADAPTER *pAd = card.pAd;
    RX_BLK block{};
    NDIS_PACKET *pkt = VsmpOSNetPktAlloc(pAd, 4000);
    WDEV wdev{};
    HDEV_CFG hdev{.WcidCtrl = {.MaxUcastEntryNum = STATION + 1}};

    static constexpr u8 STATION = 3;

    RxDispatch()
    {
        pAd->pHdevCfg = &hdev;
        pAd->MacTab.tr_entry[STATION].wdev = &wdev;
        const u8 bssid[] = {2, 0, 0, 0, 0, 0xB5}, own[] = {2, 0, 0, 0, 0, 0x01};
        std::copy_n(bssid, 6, wdev.bssid);
        std::copy_n(own, 6, wdev.if_addr);
    }
    ~RxDispatch() override { VSMPFreeNdisPacket(pAd, pkt); }

    u16 processRxBuffer(const std::vector<u8> &buffer)
    {
        VsmpOsPktInit(pkt, nullptr, pkt->head, u32(buffer.size()));
        std::copy(buffer.begin(), buffer.end(), pkt->data);
        block = {};
        return QLFillRxBlkAndPacketProcess(pAd, &block, pkt);
    }

    static void put32(std::vector<u8> &to, u32 value)
    {
        for (u32 i = 0; i < 4; i++)
            to.push_back(u8(value >> 8 * i));
    }

    // Fills each group of the RX descriptor with the group's number, so that a wrong order is noticed.
    static std::vector<u8> buildRxBuffer(u32 groups, u32 word1, u32 word2, const std::vector<u8> &payload, u32 type = 2)
    {
        constexpr u32 order[] = {4, 1, 2, 3}, size[] = {0, 16, 8, 24, 16};
        std::vector<u8> all;
        put32(all, 0);
        put32(all, word1);
        put32(all, word2);
        put32(all, 0);
        for (const u32 group : order)
            if (groups >> (group - 1) & 1)
                all.insert(all.end(), size[group], u8(group));
        if (word1 >> 22 & 1)
            all.insert(all.end(), 2, 0xEE);
        all.insert(all.end(), payload.begin(), payload.end());
        const u32 word0 = u32(all.size()) | groups << 25 | type << 29;
        for (u32 i = 0; i < 4; i++)
            all[i] = u8(word0 >> 8 * i);
        return all;
    }
};

static const std::vector<u8> DATA = {0x08, 0x00, 0x34, 0x12, 1, 1, 1, 1, 1, 1,    2,    2,    2,
                                     2,    2,    2,    3,    3, 3, 3, 3, 3, 0xA7, 0x5B, 0xDA, 0x7A};

TEST_F(RxDispatch, FrameIsFoundBehindEveryDescriptorLayout)
{
    constexpr u32 lengths[] = {16, 32, 24, 40, 40, 56, 48, 64, 32, 48, 40, 56, 56, 72, 64, 80};
    for (const u32 pad : {0, 2})
        for (u32 groups = 0; groups < 16; groups++) {
            EXPECT_EQ(lengths[groups] + pad,
                      processRxBuffer(buildRxBuffer(groups, pad ? 1 << 22 : 0, 255, DATA, pad ? 3 : 2)));
            EXPECT_EQ(DATA, std::vector<u8>(block.pData, block.pData + block.DataSize)) << groups;
            EXPECT_EQ(pkt->data, block.pData);
            EXPECT_EQ(DATA.size(), pkt->len);
        }
    EXPECT_EQ(0x1234, block.Duration);
    EXPECT_EQ(7, block.FN);
    EXPECT_EQ(0x5BA, block.SN);
    EXPECT_EQ(3, *block.Addr3);
    EXPECT_EQ(nullptr, block.Addr4);
}

TEST_F(RxDispatch, RxBlkIsFilledFromDescriptorAndVector)
{
    std::vector<u8> auth = DATA;
    auth[0] = 0xB0;
    // RX descriptor: HT control, unicast, key 2, BSS 5; station 3, TID 6, cipher 4, ICV error, A-MPDU.
    std::vector<u8> buffer =
        buildRxBuffer(4, 1 | 1 << 1 | 2 << 6 | 5 << 26, STATION | 6 << 8 | 4 << 12 | 1 << 20, auth);
    // Receive vector: VHT MCS 9 with two streams, 80 MHz, short GI, LDPC; signal of -40, -50, -60 and -80 dBm.
    const u8 vector[] = {9, 0x42, 0x09, 0, 0, 0, 0, 0x08, 0, 0, 0, 0, 140, 120, 100, 60};
    std::copy(std::begin(vector), std::end(vector), buffer.begin() + 16);
    EXPECT_EQ(40, processRxBuffer(buffer));

    const RX_INFO &info = *block.pRxInfo;
    EXPECT_TRUE(info.DATA && info.U2M && info.MyBss && info.HTC && info.AMPDU && info.Decrypted);
    EXPECT_FALSE(info.Mcast || info.Bcast || info.Crc || info.FRAG || info.NULLDATA || info.L2PAD);
    EXPECT_EQ(1u, info.CipherErr);
    EXPECT_EQ(STATION, block.wcid);
    EXPECT_EQ(5, block.bss_idx);
    EXPECT_EQ(2, block.key_idx);
    EXPECT_EQ(6, block.TID);
    EXPECT_EQ((std::vector<int>{-40, -50, -60, -80, 0, 0}), std::vector<int>(block.rx_signal, block.rx_signal + 6));
    EXPECT_EQ(rate_bits({.MCS = 0x19, .ldpc = 1, .BW = BW_80, .ShortGI = 1, .MODE = MODE_VHT}), block.rx_rate);

    processRxBuffer(buildRxBuffer(4, 15u << 26, 255, DATA));
    EXPECT_FALSE(block.pRxInfo->MyBss);
    EXPECT_EQ(0, block.rx_signal[0]) << "data frames bring no signal";
}

TEST_F(RxDispatch, HeaderTranslatedFramesKeepTheirAddresses)
{
    const std::vector<u8> ethernet = {0xD, 0xD, 0xD, 0xD, 0xD, 0xD, 0x5, 0x5, 0x5, 0x5, 0x5, 0x5, 8, 0, 0x45};
    constexpr u8 D = 0x0D, S = 0x05, B = 0xB5, OWN = 0x01, TA = 0x77; // the last byte of each address
    const struct {
        u8 ds;
        int addr[4];
    } cases[] = {{0, {D, S, B, -1}}, {2, {D, B, S, -1}}, {1, {B, S, D, -1}}, {3, {OWN, TA, D, S}}};
    for (const auto &c : cases) {
        std::vector<u8> buffer = buildRxBuffer(0xC, 1 << 23, STATION, ethernet);
        const u8 header[] = {0x88, c.ds, 0x77, 0x77, 0x77, 0x77, 0x77, 0x77, 0x12, 0x34};
        std::copy(std::begin(header), std::end(header), buffer.begin() + 16);
        EXPECT_EQ(56, processRxBuffer(buffer));
        EXPECT_TRUE(block.Flags & fRX_HDR_TRANS);
        EXPECT_EQ(0x341, block.SN);
        const u8 *addr[] = {block.Addr1, block.Addr2, block.Addr3, block.Addr4};
        for (u32 i = 0; i < 4; i++)
            EXPECT_EQ(c.addr[i], addr[i] ? int(addr[i][5]) : -1) << int(c.ds) << " address " << i + 1;
    }
}

// These buffers have a wrong length or wrong flags. The driver must drop them without parsing them further.
TEST_F(RxDispatch, MalformedBuffersAreDropped)
{
    const auto cut = [](std::vector<u8> buffer, std::size_t len) {
        buffer.resize(len);
        return buffer;
    };
    const auto header = [](std::initializer_list<u8> control, std::size_t len) {
        std::vector<u8> bytes = control;
        bytes.resize(len);
        return buildRxBuffer(0, 0, 255, bytes);
    };
    const std::vector<u8> whole = buildRxBuffer(4, 0, 255, DATA);
    std::vector<u8> short_count = whole;
    short_count[0] = 39;
    const std::vector<u8> wrong[] = {
        cut(whole, 0),
        cut(whole, 3),
        cut(whole, 15),
        cut(whole, 41), // the buffer is shorter than the length in its descriptor
        short_count,    // the length in the descriptor is shorter than the descriptor itself
        buildRxBuffer(0, 0, 255, {}),
        header({0x08, 0x00}, 23),
        header({0x08, 0x03}, 29),
        header({0x88, 0x00}, 25),
        header({0x84, 0x00}, 19),
        header({0x85, 0x00}, 19), // control frame with another protocol version
        header({0xA4, 0x00}, 15),
        header({0xD4, 0x00}, 9),
        buildRxBuffer(0xC, 1 << 23, STATION, std::vector<u8>(13)),
        // the frame is translated to 802.3, but the descriptor lacks the group that contains the 802.11 header
        buildRxBuffer(0x4, 1 << 23, STATION, DATA),
        buildRxBuffer(0xC, 1 << 23, 100, DATA), // neither the station nor the BSS is known
        buildRxBuffer(0, 0, 0, DATA, 5),
    };
    for (const std::vector<u8> &buffer : wrong) {
        EXPECT_EQ(0, processRxBuffer(buffer)) << buffer.size();
        EXPECT_TRUE(block.NoFrame && block.DataSize == 0);
    }
    for (const auto &[first, len] : {std::pair<u8, u32>{0x84, 20}, {0xA4, 16}, {0xD4, 10}})
        EXPECT_NE(0, processRxBuffer(header({first, 0}, len))) << "long enough";
}

TEST_F(RxDispatch, TxStatusAndRxVectorsAreParsedOnlyWithValidLength)
{
    const auto report = [](u32 type, u32 num, u32 len, std::size_t size) {
        std::vector<u8> bytes;
        put32(bytes, len | num << 16 | type << 29);
        bytes.resize(size);
        return bytes;
    };
    std::vector<u8> status = report(0, 2, 60, 60);
    processRxBuffer(status);
    EXPECT_FALSE(card.kernel.logged("Previous received TxS has error"));
    status[4 + 28 + 2] = 1 << 5; // the second report has an error bit: its station is in power save
    processRxBuffer(status);
    EXPECT_TRUE(card.kernel.logged("Previous received TxS has error"));

    // The rate and the condition number follow the first two words of each vector.
    std::vector<u8> vectors = report(1, 3, 136, 136);
    vectors[4 + 2 * 44 + 8] = 7, vectors[4 + 2 * 44 + 9] = 0x20;
    vectors[4 + 2 * 44 + 15] = 1 << 3;
    vectors[4 + 2 * 44 + 39] = 0x40;
    processRxBuffer(vectors);
    EXPECT_EQ(rate_bits({.MCS = 7, .MODE = MODE_HTMIX}), block.rx_rate);
    EXPECT_EQ(1, pAd->ConditionNumberCount);
    EXPECT_EQ(0x100, pAd->ConditionNumber[0]);

    const struct {
        std::vector<u8> bytes;
        const char *text;
    } wrong[] = {{report(1, 3, 140, 140), "not equal rxv_entry"},
                 {report(1, 3, 136, 100), "not equal rxv_entry"},
                 {report(0, 2, 59, 60), "not equal txs_entry"}};
    for (const auto &w : wrong) {
        const std::size_t before = card.kernel.countLogged(w.text);
        processRxBuffer(w.bytes);
        EXPECT_EQ(before + 1, card.kernel.countLogged(w.text));
    }
    EXPECT_EQ(1, pAd->ConditionNumberCount);
}

TEST_F(RxDispatch, FirmwareEventReachesItsHandler)
{
    static std::vector<u8> seen;
    pAd->chipOps.RxEventHandler = [](VSMP_ADAPTER *, const u8 *event, NDIS_PACKET *pkt) {
        seen = {event, static_cast<const u8 *>(pkt->data + pkt->len)};
    };
    std::vector<u8> event = buildRxBuffer(0, 0, 0, {1, 2, 3}, 7);
    processRxBuffer(event);
    EXPECT_EQ((std::vector<u8>{1, 2, 3}), seen);
    EXPECT_TRUE(block.Flags & fRX_EVENT_TAKEN);
    event.resize(16);
    seen.clear();
    processRxBuffer(event);
    EXPECT_TRUE(seen.empty()) << "no header at all";
}

// For each band, the chip has a register with a transmitter address and a TID, and compares received frames with them.
TEST_F(RxDispatch, ClientLinkReportsNewTransmitterOfATidToTheChip)
{
    constexpr u8 PLAIN_DATA = 0x08, QOS_DATA = 0x88, BLOCK_ACK_REQUEST = 0x84;
    hdev.Hdev[1].HdevIdx = 1;
    HDEV_OBJ on_band1{.pHdev = &hdev.Hdev[1]};
    wdev.wdev_type = WDEV_TYPE_APCLI;
    wdev.pHObj = &on_band1;
    RxTrackingInit(&wdev);
    for (const u8 wcid : {1, 2}) {
        pAd->MacTab.tr_entry[wcid].wdev = &wdev;
        std::fill_n(pAd->MacTab.tr_entry[wcid].Addr, 6, wcid);
    }
    const struct {
        u8 kind, wcid, tid;
        const char *written;
    } frames[] = {
        {QOS_DATA, 1, 6, ""},
        {QOS_DATA, 2, 6, "21310=2020202 21314=460202 "}, // another transmitter
        {QOS_DATA, 2, 6, ""},
        {QOS_DATA, 1, 5, ""}, // another TID
        {BLOCK_ACK_REQUEST, 2, 5, "21310=2020202 21314=450202 "},
        {QOS_DATA, 2, 0, ""},
        {PLAIN_DATA, 1, 0, ""}, // a frame without QoS has no TID, although its descriptor has TID 0
    };
    for (const auto &f : frames) {
        std::vector<u8> frame = DATA;
        frame[0] = f.kind;
        frame[17] = u8(f.tid << 4); // a BlockAckReq has its TID here, and not in the descriptor
        card.card.writes.clear();
        processRxBuffer(buildRxBuffer(0, 1 << 1, f.wcid | (f.kind == QOS_DATA ? f.tid << 8 : 0), frame));
        EXPECT_EQ(f.written, card.card.writes) << &f - frames;
    }
}
