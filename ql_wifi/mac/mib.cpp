#include "ql_wifi/mac/mib.h"

#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_host.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/records/ate.h"
#include "ql_wifi/test_mode/ate_rx.h"

namespace {

// A register that exists for each band. offset: register of band 0, stride: distance to the register of band 1.
struct BandRegister {
    u32 offset, stride;
    u32 read(const VSMP_ADAPTER *pAd, u32 band) const { return reg_read(pAd, offset + band * stride); }
};
constexpr u32 MIB_STRIDE = 0x200;
constexpr BandRegister FCS_ERR{0x24814, MIB_STRIDE}, FIFO_FULL{0x24818, MIB_STRIDE}, MDRDY{0x24830, MIB_STRIDE};
constexpr BandRegister AMPDU_MPDUS{0x24840, MIB_STRIDE}, AMPDU_SUCCESS{0x24844, MIB_STRIDE};
constexpr BandRegister AGG_RANGE_LOW{0x248A8, MIB_STRIDE}, AGG_RANGE_HIGH{0x248AC, MIB_STRIDE};
constexpr BandRegister SENT_BEACONS{0x24810, MIB_STRIDE};
constexpr BandRegister kRaw[] = {FCS_ERR,       FIFO_FULL,     MDRDY,          AMPDU_MPDUS,
                                 AMPDU_SUCCESS, AGG_RANGE_LOW, AGG_RANGE_HIGH, SENT_BEACONS};

// A MIB counter: its fields in the buckets for 500 ms and 1 s, and its register. kBusy has no register here, because
// only update_ch_busy_total() may read the busy time: each read clears the register.
struct Sample {
    u32 (MIB_HALF_BUCKET::*half)[HDEV_BAND_NUM][2];
    u32 (MIB_SECOND_BUCKET::*second)[HDEV_BAND_NUM];
    BandRegister reg;
};
constexpr Sample kBusy{&MIB_HALF_BUCKET::ChannelBusyTime, &MIB_SECOND_BUCKET::ChannelBusyTime};
constexpr Sample kAirtimes[] = {
    {&MIB_HALF_BUCKET::OBSSAirtime, &MIB_SECOND_BUCKET::OBSSAirtime, {0x215D8, 4}},
    {&MIB_HALF_BUCKET::MyTxAirtime, &MIB_SECOND_BUCKET::MyTxAirtime, {0x24898, MIB_STRIDE}},
    {&MIB_HALF_BUCKET::MyRxAirtime, &MIB_SECOND_BUCKET::MyRxAirtime, {0x2489C, MIB_STRIDE}},
    {&MIB_HALF_BUCKET::EDCCAtime, &MIB_SECOND_BUCKET::EDCCAtime, {0x24850, MIB_STRIDE}},
};
constexpr Sample kPreambles[] = {
    {&MIB_HALF_BUCKET::PdCount, &MIB_SECOND_BUCKET::PdCount, {0x1020C, 0x200}},
    {&MIB_HALF_BUCKET::MdrdyCount, &MIB_SECOND_BUCKET::MdrdyCount, {0x10220, 0x200}},
};

// Writing these registers restarts the counters for the airtime of other networks and for preambles.
constexpr u32 REG_OBSS_CTRL = 0x215C4, OBSS_RESTART = 0xC0000000;
constexpr BandRegister PHY_COUNT_CTRL{0x10614, 0x200};
constexpr u32 PHY_COUNT_MASK = 0x00700000, PHY_COUNT_RESTART = 0x00500000;

void sample_busy_time(VSMP_ADAPTER *pAd, u32 band)
{
    MIB_HALF_BUCKET &bucket = pAd->MibBucket;
    const u32 busy = update_ch_busy_total(pAd, u8(band));
    (bucket.*kBusy.half)[band][bucket.CurrIdx] = busy - pAd->MibLastBusyTotal[band];
    pAd->MibLastBusyTotal[band] = busy;
}

// Restarts the counters for the airtime of other networks. One write restarts them for both bands, so this is done
// after both bands were read.
void restart_obss_airtime(VSMP_ADAPTER *pAd) { reg_update(pAd, REG_OBSS_CTRL, OBSS_RESTART, OBSS_RESTART); }
void restart_preamble_counters(VSMP_ADAPTER *pAd, u32 band)
{
    reg_update(pAd, PHY_COUNT_CTRL.offset + band * PHY_COUNT_CTRL.stride, PHY_COUNT_MASK, PHY_COUNT_RESTART);
}

template <std::size_t N>
void sample_mib_counters(VSMP_ADAPTER *pAd, const Sample (&samples)[N], u32 band)
{
    MIB_HALF_BUCKET &bucket = pAd->MibBucket;
    for (const Sample &sample : samples)
        (bucket.*sample.half)[band][bucket.CurrIdx] = sample.reg.read(pAd, band);
}

void accumulate_ampdu_counters(MIB_AMPDU_COUNTERS *count, const MIB_RAW &raw)
{
    constexpr u32 mask = 0xFFFFFF;
    const u32 mpdus = raw.AmpduMpdus & mask, success = raw.AmpduSuccess & mask;
    count->Success += success;
    if (mpdus > success) // success may be higher, because the two registers are read one after the other
        count->Fail += mpdus - success;

    const u32 low = raw.AggRangeLow, high = raw.AggRangeHigh;
    const u32 ranges[] = {low & 0xFFFF, low >> 16, high & 0xFFFF, high >> 16};
    for (u32 i = 0; i < std::size(ranges); i++)
        count->Range[i] += ranges[i];
}

} // namespace

void restart_mib_counters(VSMP_ADAPTER *pAd)
{
    for (u32 band = 0; band < HDEV_BAND_NUM; band++) {
        pAd->MibLastBusyTotal[band] = update_ch_busy_total(pAd, u8(band));
        for (const BandRegister &reg : kRaw)
            reg.read(pAd, band);
        for (const Sample &sample : kAirtimes)
            sample.reg.read(pAd, band);
        restart_preamble_counters(pAd, band);
    }
    restart_obss_airtime(pAd);
}

void Update_Mib_Bucket_500Ms(VSMP_ADAPTER *pAd)
{
    MIB_HALF_BUCKET &bucket = pAd->MibBucket;
    bucket.CurrIdx = !bucket.CurrIdx;
    if (bucket.Enabled != 1)
        return;
    const u32 bands = HcGetAmountOfBand(pAd);
    for (u32 band = 0; band < bands; band++) {
        sample_busy_time(pAd, band);
        sample_mib_counters(pAd, kAirtimes, band);
    }
    restart_obss_airtime(pAd);
    for (u32 band = 0; band < bands; band++) {
        sample_mib_counters(pAd, kPreambles, band);
        const u32 detected = bucket.PdCount[band][bucket.CurrIdx];
        pAd->CckPreambles[band] += detected & 0xFFFF;
        pAd->OfdmPreambles[band] += detected >> 16;
        restart_preamble_counters(pAd, band);
    }
}

void Update_Mib_Bucket_One_Sec(VSMP_ADAPTER *pAd)
{
    MIB_SECOND_BUCKET &second = pAd->OneSecMibBucket;
    const MIB_HALF_BUCKET &bucket = pAd->MibBucket;
    for (u32 band = 0; band < HcGetAmountOfBand(pAd); band++) {
        if (second.Enabled[band] != 1)
            continue;
        const auto add_up = [&](const Sample &sample) {
            const u32(&halves)[2] = (bucket.*sample.half)[band];
            (second.*sample.second)[band] = halves[0] + halves[1];
        };
        add_up(kBusy);
        for (const Sample &sample : kAirtimes)
            add_up(sample);
        for (const Sample &sample : kPreambles)
            add_up(sample);
    }
}

MIB_RAW collect_raw_mib_counters(VSMP_ADAPTER *pAd, u32 band, bool all)
{
    constexpr u32 mdrdy_mask = 0x3FFFFFF;
    // Reading clears these registers. The error counters of band 1 are read only if needed, because QlAsicGetRxStat()
    // reports them in test mode.
    const bool is_first = band == 0;
    const bool testing = is_first && ate_running(pAd);
    const MIB_RAW raw{.FcsErr = all || is_first || pAd->RxvStatOn ? FCS_ERR.read(pAd, band) : 0,
                      .FifoFull = all || is_first ? FIFO_FULL.read(pAd, band) : 0,
                      .Mdrdy = all || testing || pAd->RxvStatOn ? MDRDY.read(pAd, band) & mdrdy_mask : 0,
                      .AmpduMpdus = AMPDU_MPDUS.read(pAd, band),
                      .AmpduSuccess = AMPDU_SUCCESS.read(pAd, band),
                      .AggRangeLow = AGG_RANGE_LOW.read(pAd, band),
                      .AggRangeHigh = AGG_RANGE_HIGH.read(pAd, band)};
    const u32 errors = raw.FcsErr & 0xFFFF;
    if (is_first) {
        pAd->OneSecRxFcsErrCnt += 2 * errors; // each error counts twice in the channel quality
        pAd->RxWithCrc += errors;
        pAd->RealFcsErrCount += errors;
        pAd->RxNoResource += raw.FifoFull & 0xFFFF;
    }
    if (pAd->RxvStatOn) {
        pAd->RxvFcsErr[band] += errors;
        pAd->RxvMdrdy[band] += raw.Mdrdy;
    }
    if (testing) {
        const ATE_MAC_STATISTIC statistic{.RxMacCount = raw.Mdrdy};
        QL_ATEUpdateRxStatistic(pAd, ATE_RX_STAT_MAC, &statistic);
    }
    accumulate_ampdu_counters(&pAd->Ampdu[band], raw);
    return raw;
}

u32 update_sent_beacon_total(VSMP_ADAPTER *pAd, u32 band)
{
    BhOff guard; // a thread and the periodic timer both update the total
    return pAd->BcnWatch[band].SentCount += u16(SENT_BEACONS.read(pAd, band));
}

void NICUpdateRawCounters(VSMP_ADAPTER *pAd)
{
    if (IsStopingPdma(&pAd->SerCurStat))
        return;
    for (u32 band = 0; band < HDEV_BAND_NUM; band++)
        collect_raw_mib_counters(pAd, band, false);
}
