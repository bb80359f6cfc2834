#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_host.h"
#include "ql_wifi/mac/mib.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/mac/tmr.h"
#include "ql_wifi/mac/wtbl.h"
#include "tests/fixtures/one_card.h"

#include "platform/chip/mac_tables.h"

#include <gtest/gtest.h>

// Tests functions that read the MAC's tables and counters from the chip model.
struct MacRegisters : testing::Test {
    OneCard card;
    VSMP_ADAPTER *pAd = card.pAd;
    chip::MacTables &mac = *card.qchip.mac;
    std::size_t countLogged(const char *text) { return card.kernel.countLogged(text); }
};

TEST_F(MacRegisters, AirtimeIsCompleteDespiteOtherCounterReaders)
{
    pAd->pHdevCfg->BandNum = 2;
    pAd->MibBucket.Enabled = 1;
    pAd->OneSecMibBucket.Enabled[0] = pAd->OneSecMibBucket.Enabled[1] = 1;
    restart_mib_counters(pAd);
    Update_Mib_Bucket_500Ms(pAd);
    Update_Mib_Bucket_One_Sec(pAd);
    EXPECT_EQ(0u, pAd->OneSecMibBucket.ChannelBusyTime[0]) << "the chip's counters began with other numbers";
    EXPECT_EQ(0u, pAd->OneSecMibBucket.OBSSAirtime[1]);
    EXPECT_EQ(0u, pAd->OneSecMibBucket.PdCount[1]);

    card.qchip.poke(0x215D8, 30), card.qchip.poke(0x215DC, 40); // airtime of other networks, by band
    mac.addToMibCounter(0, 0x48, 300);
    mac.addToMibCounter(0, 0x98, 100);
    Update_Mib_Bucket_500Ms(pAd);
    mac.addToMibCounter(0, 0x48, 50);
    update_ch_busy_total(pAd, 0); // other commands and functions read the same counters in between
    mac.addToMibCounter(0, 0x48, 20);
    dump_dmac_mib_info(pAd, "0");
    mac.addToMibCounter(0, 0x98, 7);
    Update_Mib_Bucket_500Ms(pAd);
    Update_Mib_Bucket_One_Sec(pAd);
    EXPECT_EQ(370u, pAd->OneSecMibBucket.ChannelBusyTime[0]);
    EXPECT_EQ(107u, pAd->OneSecMibBucket.MyTxAirtime[0]);
    EXPECT_EQ(30u, pAd->OneSecMibBucket.OBSSAirtime[0]);
    EXPECT_EQ(40u, pAd->OneSecMibBucket.OBSSAirtime[1]) << "one write restarts the counters of both bands";

    pAd->MibBucket.Enabled = 0;
    mac.addToMibCounter(0, 0x98, 1000);
    Update_Mib_Bucket_500Ms(pAd);
    Update_Mib_Bucket_One_Sec(pAd);
    EXPECT_EQ(107u, pAd->OneSecMibBucket.MyTxAirtime[0]);
}

TEST_F(MacRegisters, FrameCountersAccumulateForAllReaders)
{
    restart_mib_counters(pAd);
    mac.addToMibCounter(0, 0x14, 4);
    mac.addToMibCounter(0, 0x40, 10);
    mac.addToMibCounter(0, 0x44, 7);
    mac.addToMibCounter(0, 0xAC, 5 << 16 | 2);
    NICUpdateRawCounters(pAd);
    mac.addToMibCounter(0, 0x44, 3); // more successes than frames: the two registers are not read at the same moment
    NICUpdateRawCounters(pAd);
    EXPECT_EQ(8u, pAd->OneSecRxFcsErrCnt);
    EXPECT_EQ(4u, pAd->RealFcsErrCount);
    EXPECT_EQ(10u, pAd->Ampdu[0].Success);
    EXPECT_EQ(3u, pAd->Ampdu[0].Fail);
    EXPECT_EQ(2u, pAd->Ampdu[0].Range[2]);
    EXPECT_EQ(5u, pAd->Ampdu[0].Range[3]);

    mac.addToMibCounter(0, 0x14, 2);
    dump_dmac_mib_info(pAd, "0");
    EXPECT_EQ(1u, countLogged("RxFCSErrCnt=0x2"));
    EXPECT_EQ(6u, pAd->RealFcsErrCount) << "whoever reads them";
    card.kernel.log.clear();
    dump_dmac_mib_info(pAd, "1");
    EXPECT_EQ(0u, countLogged("Band 0 MIB"));
    dump_dmac_mib_info(pAd, nullptr);
    EXPECT_EQ(2u, countLogged("Band 1 MIB"));
}

// After each start of the firmware, the chip's counters begin with arbitrary values.
TEST_F(MacRegisters, CountersStartAtZeroWithEachOpen)
{
    constexpr u32 FCS_ERRORS = 0x24814;
    for (u32 open = 1; open <= 2; open++) {
        card.qchip.poke(FCS_ERRORS, 0x4321);
        ASSERT_EQ(0, card.open("vn0"));
        card.kernel.run(3'000'000);
        EXPECT_GT(100u, pAd->RealFcsErrCount) << "open " << open;
        card.close("vn0");
    }
}

// On a card with one band, the background scan uses the second band's registers to measure how busy other channels are.
// Each read clears the register of the busy time, so the periodic update must not read it.
TEST_F(MacRegisters, PeriodicUpdateKeepsBusyTimeForBackgroundScan)
{
    constexpr u32 SECOND_BAND_BUSY = 0x24A48;
    pAd->MibBucket.Enabled = 1;
    card.qchip.poke(SECOND_BAND_BUSY, 5000);
    Update_Mib_Bucket_500Ms(pAd);
    NICUpdateRawCounters(pAd);
    EXPECT_EQ(5000u, card.qchip.peek(SECOND_BAND_BUSY));
}

TEST_F(MacRegisters, StationTableEntriesAreDecodedAndPrinted)
{
    pAd->mac_ctrl = {};
    WTBL_ENTRY entry;
    EXPECT_EQ(0, ql_wtbl_get_entry234(pAd, 1, &entry));
    ql_hw_tb_init(pAd, 1);
    EXPECT_EQ(1, ql_wtbl_get_entry234(pAd, 200, &entry));
    EXPECT_EQ(0x37F00u, entry.wtbl_addr);

    mac.wtbl(5, 0) = 0x6655 | 3 << 16;
    mac.wtbl(5, 1) = 0x44332211;
    mac.wtbl(5, 6) = 0x04B | 0x1F << 24; // the third rate, 0xC1F, is split over two words
    mac.wtbl(5, 7) = 0xC;
    mac.wtbl(5, 8) = 0x319u << 20;
    dump_wtbl_info(pAd, 5);
    EXPECT_EQ(1u, countLogged("Addr: 11:22:33:44:55:66("));
    EXPECT_EQ(1u, countLogged("MUAR_Idx(D0[B16~21]):3"));
    EXPECT_EQ(1u, countLogged("Rate1(0x4b):TxMode=1(OFDM), TxRate=11(6M), Nsts=1, STBC=0"));
    EXPECT_EQ(1u, countLogged("Rate3(0xc1f):"));
    EXPECT_EQ(1u, countLogged("Rate8(0x319):TxMode=4(VHT), TxRate=25(MCS), Nsts=2, STBC=0"));
    dump_wtbl_info(pAd, 128);
    EXPECT_EQ(1u, countLogged("Invalid WTBL index(128)"));
    dump_wtbl_info(pAd, 255);
    EXPECT_EQ(129u, countLogged("Dump WTBL SW Entry["));
}

TEST_F(MacRegisters, TimingReportIsLoggedOnceForEachArrival)
{
    TMR_REPORT report{.sn = 9, .tod_low = 1000, .toa_low = 400};
    TmrReportParser(pAd, &report, 0);
    EXPECT_EQ(0u, countLogged("TMR RAW data")) << "it is off";

    pAd->archOps.archSetTmrCR = [](VSMP_ADAPTER *, u8, u8) { return STATUS_OK; }; // no firmware runs in this test
    EXPECT_EQ(0, TmrCtrl(pAd, TMR_INITIATOR));
    EXPECT_EQ(0, TmrCtrl(pAd, TMR_RESPONDER));
    EXPECT_EQ(TMR_RESPONDER, pAd->pTmrCtrlStruct->role);
    TmrReportParser(pAd, &report, 0);
    TmrReportParser(pAd, &report, 0); // the same time of arrival again, which is not reported
    EXPECT_EQ(2u, countLogged("TMR RAW data"));
    EXPECT_EQ(1u, countLogged("TMR Report: ir = 0, delta_high = 0, delta_low = -600"));

    report.head = 1u << 28;
    TmrReportParser(pAd, &report, 0);
    EXPECT_EQ(1u, countLogged("TMR Report: ir = 1, delta_high = 0, delta_low = 600"));
    ignore_failure(TmrCtrl(pAd, TMR_DISABLE));
    EXPECT_EQ(nullptr, pAd->pTmrCtrlStruct);
}

TEST_F(MacRegisters, PseDumpEndsWithTheLastLinkedFrame)
{
    card.qchip.poke(0xC028, 0x123); // the next frame in the list, which is also the last frame
    card.qchip.onRead(0xC028, [left = 1](u32 stored) mutable { return left-- > 0 ? stored : stored | 0xFFF; });
    dump_dmac_pse_data(pAd, 7, 5);
    EXPECT_EQ(1u, countLogged("FID:0x7"));
    EXPECT_LE(countLogged("FID:0x"), 2u);
    dump_dmac_pse_info(pAd);
    EXPECT_EQ(1u, countLogged("Free page counter(0x82068100)"));
}
