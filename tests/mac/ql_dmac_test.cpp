#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/mac/tx_status.h"
#include "ql_wifi/os/linux/packet.h"
#include "tests/fixtures/bare_adapter.h"

#include <gtest/gtest.h>

#include <cstring>

// The bytes of a descriptor, as the chip reads them.
using Bytes = std::array<u8, TXD_LEN>;

static Bytes descriptorBytes(const TMAC_TXD &txd)
{
    Bytes all;
    std::memcpy(all.data(), &txd, all.size());
    return all;
}

struct TxDescriptor : testing::Test {
    BareAdapter card;
    VSMP_ADAPTER *pAd = card.pAd;
    WDEV wdev{};
    TMAC_TXD txd{};
    NDIS_PACKET *pkt = VsmpOSNetPktAlloc(pAd, 100);
    MAC_TABLE_ENTRY &station = pAd->MacTab.Content[7];

    TxDescriptor()
    {
        EXPECT_EQ(STATUS_OK, HcCfgInit(pAd));
        HcSetMaxStaNum(pAd);
        wdev.OmacIdx = 2;
        station.EntryType = ENTRY_TYPE_STA_CLIENT;
        station.InUse = 1;
        station.wcid = 7;
        station.wdev = &wdev;
        station.MmpsMode = 3;
        pAd->CommonCfg.HtMimoPs = 1;
    }
    ~TxDescriptor() override
    {
        VSMPFreeNdisPacket(pAd, pkt);
        HcCfgExit(pAd);
    }

    TX_BLK block;
    TX_BLK *resetDataBlock()
    {
        block = {};
        block.cur_pkt = pkt;
        block.pMacEntry = &station;
        block.frame_type = 2;
        return &block;
    }
};

TEST_F(TxDescriptor, ManagementAndBeaconDescriptorsMatchHardwareLayout)
{
    const TX_RATE_WORD ofdm{.MODE = MODE_OFDM}, cck{.MODE = MODE_CCK};
    const MGMT_TX_INFO probe_response{.wcid = 5,
                                      .ack_req = 1,
                                      .length = 100,
                                      .hdr_len = 24,
                                      .q_idx = QID_BE,
                                      .preamble = 1,
                                      .sub_type = 5,
                                      .omac_idx = 3,
                                      .wmm_set = 2};
    EXPECT_EQ(0, write_tmac_info(pAd, &txd, &probe_response, ofdm));
    EXPECT_EQ((Bytes{0x84, 0, 0, 0x24, 5, 0xCC, 0, 0x0C, 0, 0, 0,    0xA0, 0, 0x38, 0, 0,
                     0,    0, 0, 0,    0, 0,    0, 0,    4, 0, 0x4B, 0,    0, 0,    5, 0}),
              descriptorBytes(txd));

    pAd->chipCap.bcn_offload = 1;
    ql_write_tmac_info_beacon(pAd, &wdev, &txd, cck, 200);
    EXPECT_EQ((Bytes{0xE8, 0, 0, 0x48, 0, 0xCC, 0, 0x0B, 8, 4, 0, 0xA0, 1, 0xF8, 0, 0,
                     0,    0, 0, 0,    0, 0,    0, 0,    4, 0, 0, 0,    0, 0,    0, 0}),
              descriptorBytes(txd));
}

TEST_F(TxDescriptor, DataDescriptorHoldsTheHeaderFormat)
{
    TX_BLK *block = resetDataBlock();
    packet_control_block(pkt).kind = PKT_KIND_VLAN;
    packet_control_block(pkt).ether_type[1] = 8;
    block->QueIdx = QID_VO;
    block->WMM_Set = 1;
    block->frame_subtype = 8;
    block->SrcBufLen = 1514;
    block->blk_flags = TXBLK_F_HDR_TRANS | TXBLK_F_MORE_DATA | TXBLK_F_NEED_ACK;
    EXPECT_EQ(0, write_tmac_info_Data(pAd, &txd, block));
    EXPECT_EQ((Bytes{0x0A, 6, 0, 0x1C, 7, 0x9D, 0, 8, 0, 0, 0, 0, 2, 0x38, 0,    0,
                     0,    0, 0, 0,    0, 0x20, 0, 0, 0, 0, 0, 0, 0, 0,    0x28, 0}),
              descriptorBytes(txd));

    packet_control_block(pkt).kind = PKT_KIND_LLC_SNAP;
    EXPECT_EQ(0, write_tmac_info_Data(pAd, &txd, block));
    EXPECT_EQ(HDR_INFO_MRD | HDR_INFO_RMVL, field_get(txd.word, txd::HdrInfo)) << "a length stands before the type";

    const TX_RATE_WORD vht{.MCS = 0x19, .ldpc = 1, .BW = BW_80, .ShortGI = 1, .MODE = MODE_VHT};
    block = resetDataBlock();
    block->QueIdx = QID_BK;
    block->pTxRate = &vht;
    block->MpduHeaderLen = 34;
    block->wifi_hdr_len = 26;
    block->HdrPadLen = 2;
    block->SrcBufLen = 100;
    block->UserPriority = 5;
    block->frag_pos = FRAG_FIRST;
    block->blk_cipher = CIPHER_NONE;
    block->blk_flags = TXBLK_F_FIXED_RATE;
    EXPECT_EQ(0, write_tmac_info_Data(pAd, &txd, block));
    EXPECT_EQ((Bytes{0xA8, 0, 0, 0, 7, 0xCD, 0xA2, 8, 0, 0x40, 0,    0x80, 1, 0x38, 0,    0,
                     0,    0, 0, 0, 0, 0x20, 0,    0, 6, 0,    0x19, 0x63, 0, 0,    0x20, 0}),
              descriptorBytes(txd));
}

TEST_F(TxDescriptor, CutThroughFrameChangesOnlyItsOwnDescriptorFields)
{
    std::memset(&txd, 0xFF, sizeof txd);
    TX_BLK *block = resetDataBlock();
    block->SrcBufLen = 60;
    write_tmac_info_ct(pAd, &txd, block);
    Bytes expected;
    expected.fill(0xFF);
    const u8 changed[] = {92, 0, 0xFF, 0x03, 0xFF, 0x80, 0xFE, 0xFC};
    std::copy(std::begin(changed), std::end(changed), expected.begin());
    EXPECT_EQ(expected, descriptorBytes(txd));
}

TEST_F(TxDescriptor, TestFramesHaveAShortAndALongFormat)
{
    TEST_TX_INFO info{.PktLen = 50,
                      .WifiHdrLen = 24,
                      .QueIdx = QID_VI,
                      .WmmSet = 3,
                      .Wcid = 1,
                      .AntPri = 2,
                      .PowerOffset = 0xFF,
                      .Mcs = 7,
                      .PhyMode = MODE_OFDM,
                      .FixRate = 1,
                      .Type = 2,
                      .SubType = 0};
    EXPECT_EQ(0, QlWriteTMacInfo(pAd, &txd, &info));
    EXPECT_EQ((Bytes{62, 0, 0, 0x38, 1, 0x4C, 0, 0, 0, 0x10, 0x20}), descriptorBytes(txd)) << "three words";

    txd = {};
    info.LongFmt = 1;
    info.QueIdx = 18;
    EXPECT_EQ(0, QlWriteTMacInfo(pAd, &txd, &info));
    EXPECT_EQ((Bytes{82,   0, 0,    0x48, 1, 0xCC, 0,    0,
                     0x20, 0, 0,    0x9F, 1, 0,    0,    0, // PowerOffset is cut to the 5 bits of its field
                     0,    0, 0,    0,    0, 0x20, 0,    0,
                     0x24, 0, 0x4C, 0,    0, 0x10, 0x20, 0}),
              descriptorBytes(txd));
}

TEST_F(TxDescriptor, StationInStaticSmPowerSaveGetsOneStream)
{
    const struct {
        u16 mode, mcs;
        u8 mmps, setting;
        u32 code;
    } cases[] = {{MODE_HTMIX, 15, 0, 1, 0x087},
                 {MODE_VHT, 0x19, 0, 1, 0x109},
                 {MODE_OFDM, 7, 0, 1, 0x04C},
                 {MODE_HTMIX, 15, 3, 1, 0x08F},
                 {MODE_HTMIX, 15, 0, 0, 0x08F}};
    for (const auto &c : cases) {
        station.MmpsMode = c.mmps;
        pAd->CommonCfg.HtMimoPs = c.setting;
        station.HTPhyMode.MODE = c.mode;
        const MGMT_TX_INFO info{.wcid = 7};
        EXPECT_EQ(0, write_tmac_info(pAd, &txd, &info, TX_RATE_WORD{.MCS = c.mcs, .MODE = c.mode}));
        EXPECT_EQ(c.code, field_get(txd.word, txd::tx_rate)) << c.mode << " " << c.mcs;
    }
}

TEST_F(TxDescriptor, InvalidWcidIsRefused)
{
    std::memset(&txd, 0x55, sizeof txd);
    const Bytes before = descriptorBytes(txd);
    const MGMT_TX_INFO mgmt{.wcid = 128};
    const TEST_TX_INFO test{.Wcid = 128};
    TX_BLK *data = resetDataBlock();
    data->pMacEntry = nullptr;
    data->WCID = 128;
    EXPECT_EQ(1, write_tmac_info(pAd, &txd, &mgmt, {}));
    EXPECT_EQ(1, write_tmac_info_Data(pAd, &txd, data));
    EXPECT_EQ(1, QlWriteTMacInfo(pAd, &txd, &test));

    // A protected group management frame uses the key entry of its BSS. This BSS has none yet.
    wdev.bss_info_argument.BcMcWlanIdx = 255;
    const MGMT_TX_INFO group{.wcid = 7, .prot = PROT_GROUP_MGMT};
    EXPECT_EQ(1, write_tmac_info(pAd, &txd, &group, {}));
    EXPECT_EQ(before, descriptorBytes(txd));
    EXPECT_EQ(4u, card.kernel.countLogged("wrong wlan index"));
    EXPECT_EQ(4u, pAd->WrongWlanIdxNum);
}

TEST_F(TxDescriptor, TxStatusIsRequestedForRegisteredFrameTypes)
{
    InitTxSTypeTable(pAd);
    const auto handler = [](VSMP_ADAPTER *, const TXS_ENTRY *, u32) { return 0; };
    EXPECT_TRUE(AddTxSTypePerPktType(pAd, 2, 3, 1, handler));
    EXPECT_TRUE(AddTxSTypePerPktType(pAd, 2, 11, 1, handler)) << "the same list, another subtype";
    EXPECT_FALSE(AddTxSTypePerPktType(pAd, 2, 11, 1, handler));
    EXPECT_FALSE(TxSTypeCtlPerPktType(pAd, 2, 11, 7, 0, 0, 1, 0, 0)) << "another format";
    EXPECT_TRUE(TxSTypeCtlPerPktType(pAd, 2, 11, 7, 1, 0, 1, 0, 0));

    const auto word5 = [&](u8 type, u8 subtype, u8 pid) {
        TX_BLK *block = resetDataBlock();
        block->frame_type = type, block->frame_subtype = subtype, block->txs_pid = pid;
        ignore_failure(write_tmac_info_Data(pAd, &txd, block));
        return u32(txd.word[5]);
    };
    EXPECT_EQ(0x2500u, word5(2, 11, 0)) << "record 0, to the host, format 1";
    EXPECT_EQ(0x2501u, word5(2, 11, 0)) << "record 1";
    EXPECT_EQ(0x2000u, word5(2, 3, 0));
    EXPECT_EQ(0x2000u, word5(3, 11, 0)) << "no such type";
    EXPECT_EQ(0x2028u, word5(2, 11, 40)) << "no such control bit";

    for (u32 i = 2; i < TXS_STATUS_NUM; i++)
        EXPECT_EQ(i, AddTxSStatus(pAd, TXS_PER_PKT, 0, 0, 0, 0, i));
    EXPECT_EQ(TXS_PID_DEFAULT, AddTxSStatus(pAd, TXS_PER_PKT, 0, 0, 0, 0, 0));
    EXPECT_EQ(1u, pAd->TxSNoPidCnt);
    EXPECT_EQ(5u, RemoveTxSStatus(pAd, 5).priv);
    EXPECT_EQ(5, AddTxSStatus(pAd, TXS_PER_PKT, 0, 0, 0, 0, 0));

    EXPECT_TRUE(RemoveTxSTypePerPktType(pAd, 2, 3, 1));
    EXPECT_FALSE(RemoveTxSTypePerPktType(pAd, 2, 3, 1));
    ExitTxSTypeTable(pAd);
}
