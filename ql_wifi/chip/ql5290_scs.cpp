#include "ql_wifi/chip/ql5290_scs.h"

#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/os/linux/log.h"

namespace {

constexpr s32 CCK_DEFAULT = 146, OFDM_DEFAULT = 316; // -110 dBm and -98 dBm
constexpr u32 TRAFFIC_THRESHOLD_MIN = 501;

constexpr SMART_CARRIER_SENSE_CTRL kDefaults{
    .TrafficThreshold = 250000,
    .CckPdBlkTh = CCK_DEFAULT,
    .OfdmPdBlkTh = OFDM_DEFAULT,
    .MinRssiTolerance = 10,
    .ThTolerance = 10,
    .OfdmSupport = 1,
    .CckUpBoundary = 500,
    .CckLowBoundary = 50,
    .OfdmUpBoundary = 500,
    .OfdmLowBoundary = 50,
    .FixedCckBoundary = 184,
    .FixedOfdmBoundary = 368,
};

void write_cck_cs_threshold(VSMP_ADAPTER *pAd, s32 threshold)
{
    reg_update(pAd, 0x12310, 0x1FE, u32(threshold) << 1);
    reg_update(pAd, 0x12314, 0xFF000000, u32(threshold) << 24);
}

void write_ofdm_cs_threshold(VSMP_ADAPTER *pAd, s32 threshold)
{
    reg_update(pAd, 0x1229C, 0x1FF00000, u32(threshold) << 20);
}

void restore_default_cs_thresholds(VSMP_ADAPTER *pAd, SMART_CARRIER_SENSE_CTRL *ctrl)
{
    if (ctrl->CckPdBlkTh != CCK_DEFAULT) {
        ctrl->CckPdBlkTh = CCK_DEFAULT;
        write_cck_cs_threshold(pAd, CCK_DEFAULT);
    }
    if (ctrl->OfdmPdBlkTh != OFDM_DEFAULT) {
        ctrl->OfdmPdBlkTh = OFDM_DEFAULT;
        write_ofdm_cs_threshold(pAd, OFDM_DEFAULT);
    }
}

// Stores the RTS counters of the hardware BSS that had the most RTS retries.
void update_rts_counts(VSMP_ADAPTER *pAd, SMART_CARRIER_SENSE_CTRL *ctrl)
{
    ctrl->RtsCount = ctrl->RtsRtyCount = 0;
    for (u32 reg = 0x24900; reg <= 0x24930; reg += 0x10) {
        const u32 counts = reg_read(pAd, reg);
        if (counts >> 16 > ctrl->RtsRtyCount) {
            ctrl->RtsRtyCount = counts >> 16;
            ctrl->RtsCount = u16(counts);
        }
    }
}

// Returns the number of detections that were not followed by a packet. The two counters are read one after the other,
// so the number of packets may be higher. The result is then 0.
constexpr u32 false_alarms(u16 detected, u16 packets) { return detected > packets ? detected - packets : 0; }

// Settings and counters for the carrier-sense threshold of one receiver (CCK or OFDM). Many false alarms raise this
// threshold in steps of 2. The first step, from "lowest", goes directly to "jump" if "bound" is higher than "jump".
struct Receiver {
    s32 lowest; // default threshold. The threshold is lower only if "bound" is lower
    s32 jump;
    bool continues_after_jump; // true: a further step of 2 follows the jump at once
    u32 alarms, up, low;
    s32 bound; // highest threshold: a fixed maximum, or less if the weakest station would not be received otherwise
};

s32 raised_cs_threshold(const Receiver &rx, s32 now)
{
    if (now == rx.lowest && rx.bound > rx.jump) {
        now = rx.jump;
        if (!rx.continues_after_jump)
            return now;
    }
    if (now + 2 <= rx.bound)
        return now + 2;
    return rx.bound < now ? rx.bound : now;
}

s32 lowered_cs_threshold(const Receiver &rx, s32 now)
{
    if (now - 2 < rx.lowest)
        return now;
    return rx.bound < now - 2 ? rx.bound : now - 2;
}

s32 adjusted_cs_threshold(const Receiver &rx, const SMART_CARRIER_SENSE_CTRL &ctrl, s32 now)
{
    if (rx.alarms > rx.up)
        return ctrl.RtsCount > ctrl.RtsRtyCount + ctrl.RtsRtyCount / 2 ? raised_cs_threshold(rx, now) : now;
    if (rx.alarms < rx.low || ctrl.RtsRtyCount > ctrl.RtsCount + ctrl.RtsCount / 2)
        return lowered_cs_threshold(rx, now);
    return rx.bound < now ? rx.bound : now;
}

constexpr s32 smaller(s32 a, s32 b) { return a < b ? a : b; }

} // namespace

void ql5290_scs_set_defaults(VSMP_ADAPTER *pAd)
{
    for (SMART_CARRIER_SENSE_CTRL &ctrl : pAd->SCSCtrl)
        ctrl = kDefaults;
    pAd->SCSCtrl[0].SCSEnable = 1;
}

void ql5290_scs_write_thresholds(VSMP_ADAPTER *pAd)
{
    write_cck_cs_threshold(pAd, pAd->SCSCtrl[0].CckPdBlkTh);
    write_ofdm_cs_threshold(pAd, pAd->SCSCtrl[0].OfdmPdBlkTh);
}

void ql5290_SmartCarrierSense(VSMP_ADAPTER *pAd)
{
    SMART_CARRIER_SENSE_CTRL &ctrl = pAd->SCSCtrl[0];
    const MIB_HALF_BUCKET &bucket = pAd->MibBucket;
    const u32 detected = bucket.PdCount[0][bucket.CurrIdx & 1], packets = bucket.MdrdyCount[0][bucket.CurrIdx & 1];
    update_rts_counts(pAd, &ctrl);
    ctrl.CckFalseCcaCount = false_alarms(u16(detected), u16(packets));
    ctrl.OfdmFalseCcaCount = false_alarms(u16(detected >> 16), u16(packets >> 16));

    if (ctrl.SCSEnable > 1)
        return;
    if (!ctrl.SCSEnable) {
        restore_default_cs_thresholds(pAd, &ctrl);
        return;
    }
    const bool traffic = ctrl.RtsCount || ctrl.RtsRtyCount;
    const bool rx_only = 9 * ctrl.OneSecTxCount < ctrl.OneSecRxCount;
    if (!traffic || rx_only) {
        if (ctrl.CckPdBlkTh != CCK_DEFAULT)
            LOG(LOG_HW, LOG_TRACE, "Disable SCS due to RtsCount=%d RxOnly=%d", ctrl.RtsCount, rx_only);
        restore_default_cs_thresholds(pAd, &ctrl);
        return;
    }

    const s32 weakest = ctrl.SCSMinRssi - ctrl.MinRssiTolerance + 256;
    const Receiver cck{.lowest = CCK_DEFAULT,
                       .jump = 166,
                       .alarms = ctrl.CckFalseCcaCount,
                       .up = ctrl.CckUpBoundary,
                       .low = ctrl.CckLowBoundary,
                       .bound = smaller(ctrl.FixedCckBoundary, weakest)};
    const s32 cck_threshold = adjusted_cs_threshold(cck, ctrl, ctrl.CckPdBlkTh);
    if (cck_threshold != ctrl.CckPdBlkTh) {
        ctrl.CckPdBlkTh = cck_threshold;
        write_cck_cs_threshold(pAd, cck_threshold);
    }

    const Receiver ofdm{.lowest = OFDM_DEFAULT,
                        .jump = 332,
                        .continues_after_jump = true,
                        .alarms = ctrl.OfdmFalseCcaCount,
                        .up = ctrl.OfdmUpBoundary,
                        .low = ctrl.OfdmLowBoundary,
                        .bound = smaller(ctrl.FixedOfdmBoundary, 2 * weakest)};
    const s32 ofdm_threshold = adjusted_cs_threshold(ofdm, ctrl, ctrl.OfdmPdBlkTh);
    if (ofdm_threshold != ctrl.OfdmPdBlkTh) {
        ctrl.OfdmPdBlkTh = ofdm_threshold;
        write_ofdm_cs_threshold(pAd, ofdm_threshold);
    }
}

void ql5290_SetSCS(VSMP_ADAPTER *pAd, u8 band, u32 value)
{
    LOG(LOG_ANY, LOG_OFF, "%s()  BandIdx=%d, SCSEnable=%d ", __func__, band, value);
    if (band >= HDEV_BAND_NUM)
        return;
    SMART_CARRIER_SENSE_CTRL &ctrl = pAd->SCSCtrl[band];
    if (value >= TRAFFIC_THRESHOLD_MIN) {
        ctrl.TrafficThreshold = value;
    } else if (value == 1) {
        ctrl.SCSEnable = 1;
    } else if (value == 0) {
        ctrl.SCSEnable = ctrl.SCSStatus = 0;
        if (band == 0) { // the thresholds of band 1 are never changed
            write_cck_cs_threshold(pAd, CCK_DEFAULT);
            write_ofdm_cs_threshold(pAd, OFDM_DEFAULT);
        }
    }
}
