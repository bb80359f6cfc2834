// Multi-packet sequences (MPS) of test frames: each item has its own rate, power, frame length and number of frames.
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/ate_frame.h"
#include "ql_wifi/test_mode/ate_radio.h"
#include "ql_wifi/test_mode/ate_tx.h"

#include <algorithm>

namespace {

constexpr u32 MPS_PHY_MODE = 0x0F000000, MPS_PHY_PATH = 0x00FFFF00, MPS_PHY_RATE = 0x000000FF;

// Field of MPS_SETTING that a parameter sets, and the limits of its values. The index of kFields is ATE_MPS_PARAM_*.
struct MPS_FIELD {
    u32 MPS_SETTING::*word; // null: there is no such parameter
    u32 mask = ~0u;
    u32 least = 0, most = ~0u;
};
constexpr MPS_FIELD kFields[] = {
    {&MPS_SETTING::phy},
    {&MPS_SETTING::phy, MPS_PHY_MODE},
    {&MPS_SETTING::phy, MPS_PHY_PATH},
    {&MPS_SETTING::phy, MPS_PHY_RATE},
    {&MPS_SETTING::pkt_len, ~0u, 25, 1496},
    {&MPS_SETTING::pkt_cnt},
    {&MPS_SETTING::pwr},
    {nullptr},
    {&MPS_SETTING::nss},
    {&MPS_SETTING::pkt_bw},
};

Status log_mps_failure(const char *name, u8 band, u32 items, const ATE_BAND_INFO *info)
{
    LOG(LOG_BF, LOG_ERROR, "%s-fail, band_idx:%u, items:%d, Mode:%x\n", name, band, items, info ? info->Mode : 0);
    return STATUS_FAIL;
}

Status allocate_mps_items(VSMP_ADAPTER *pAd, MPS_CB *cb, u32 count)
{
    const u32 size = (count + 1) * sizeof(MPS_SETTING);
    MPS_SETTING *items;
    if (os_alloc_mem(pAd, &items, size) != STATUS_OK)
        return STATUS_FAIL;
    os_zero_mem(items, size);
    BhLock guard{cb->lock};
    cb->mps_cnt = count;
    cb->ref_idx = 1;
    cb->mps_setting = items;
    return STATUS_OK;
}

void print_mps_item(u32 idx, const MPS_SETTING &item)
{
    LOG(LOG_BF, LOG_OFF, "Item[%d], PhyMode:%x, TxPath:%x, Rate:%x, PktLen:%u, PktCount:%u, Pwr:%x Nss:%u, Bw:%u\n",
        idx, item.phy >> 24 & 0xF, item.phy >> 8 & 0xFFFF, item.phy & 0xFF, item.pkt_len, item.pkt_cnt, item.pwr,
        item.nss, item.pkt_bw);
}

// Copies the settings of an item to the band, and clears the band's frame counters. given: mask of the settings that
// commands have set for the items of the sequence. The band keeps its own value for all other settings.
void apply_mps_item(VSMP_ADAPTER *pAd, ATE_BAND_INFO *band, const MPS_SETTING &given, const MPS_SETTING &item)
{
    if (given.phy & MPS_PHY_MODE)
        band->TxMode = item.phy >> 24 & 0xF;
    if (given.phy & MPS_PHY_PATH)
        band->TxAntennaSel = s8(item.phy >> 8);
    if (given.phy & MPS_PHY_RATE)
        band->Mcs = u8(item.phy);
    if (given.pkt_bw)
        band->PerPktBW = u8(item.pkt_bw);
    if (given.pkt_len)
        band->TxLength = item.pkt_len;
    if (given.nss)
        band->Nss = u8(item.nss);
    if (given.pkt_cnt)
        band->TxCount = item.pkt_cnt;
    if (given.pwr)
        pAd->ATECtrl.TxPower[0] = s8(item.pwr);
    band->TxDoneCount = band->TxedCount = 0;
}

} // namespace

Status QL_MPSSetParm(VSMP_ADAPTER *pAd, u32 type, u8 band_idx, std::span<const u32> values)
{
    ATE_BAND_INFO *band = find_ate_band(pAd, band_idx);
    const u32 count = u32(values.size());
    if (type >= std::size(kFields) || !kFields[type].word) {
        LOG(LOG_BF, LOG_ERROR, "%s, unknown setting type\n", __func__);
        return STATUS_FAIL;
    }
    if (!band || !count || count > ATE_MAX_MPS_ITEMS || band->Mode & ATE_MODE_BIT_MPS)
        return log_mps_failure(__func__, band_idx, count, band);
    MPS_CB &cb = band->Mps;
    if (!cb.mps_setting && allocate_mps_items(pAd, &cb, count) != STATUS_OK)
        return log_mps_failure(__func__, band_idx, count, band);
    if (count > cb.mps_cnt)
        return log_mps_failure(__func__, band_idx, count, band);

    LOG(LOG_BF, LOG_TRACE, "%s, band_idx:%u, items:%d, Mode:%x, mps_cb:%p, mps_set:%p\n", __func__, band_idx, count,
        band->Mode, &cb, cb.mps_setting);
    const MPS_FIELD &field = kFields[type];
    cb.mps_setting[0].*field.word |= field.mask;
    for (u32 i = 0; i < count; i++) {
        const u32 value = std::clamp(values[i], field.least, field.most);
        u32 &word = cb.mps_setting[i + 1].*field.word;
        word = (word & ~field.mask) | (value << __builtin_ctz(field.mask) & field.mask);
    }
    return STATUS_OK;
}

Status QL_SetATEMPSDump(VSMP_ADAPTER *pAd, u8 band_idx)
{
    const ATE_BAND_INFO *band = find_ate_band(pAd, band_idx);
    LOG(LOG_BF, LOG_OFF, "%s-band[%u]::\n", __func__, band_idx);
    if (!band || !band->Mps.mps_setting)
        return STATUS_INVALID;
    for (u32 i = 1; i <= band->Mps.mps_cnt; i++)
        print_mps_item(i, band->Mps.mps_setting[i]);
    return STATUS_OK;
}

// Loads the next item of the band's multi-packet sequence into the band's settings, sets the item's power, and wakes
// the TX thread. Does nothing if an item is still being sent or no item is left. The firmware commands sleep, so they
// run without the lock. The sequence may be freed meanwhile, so they use a copy of the item.
Status QL_ATEMPSLoadSetting(VSMP_ADAPTER *pAd, u8 band_idx)
{
    ATE_BAND_INFO *band = find_ate_band(pAd, band_idx);
    if (!band)
        return STATUS_INVALID;
    MPS_CB &cb = band->Mps;
    MPS_SETTING item;
    u32 idx;
    {
        BhLock guard{cb.lock};
        if (!cb.mps_setting) {
            LOG(LOG_BF, LOG_ERROR, "%s, mps_cb/mps_setting NULL %p %p\n", __func__, &cb, cb.mps_setting);
            return STATUS_INVALID;
        }
        if (cb.running) {
            LOG(LOG_BF, LOG_INFO, "%s, item[%d] is running\n", __func__, cb.ref_idx);
            return STATUS_OK;
        }
        if (cb.mps_cnt < cb.ref_idx) {
            LOG(LOG_BF, LOG_TRACE, "%s, mps_cb->ref_idx %d mps_cnt %d\n", __func__, cb.ref_idx, cb.mps_cnt);
            return STATUS_OK;
        }
        cb.running = 1;
        idx = cb.ref_idx++;
        item = cb.mps_setting[idx];
        apply_mps_item(pAd, band, cb.mps_setting[0], item);
    }

    Status status = QL_ATESetTxPower0(
        pAd, {.Power = item.pwr, .Channel = band->Channel, .Band = band_idx, .ChannelBand = band->ChannelBand});
    if (idx != 1) { // for item 1, start_test_frames() sets the paths and builds the frame
        if (status == STATUS_OK)
            status = ate_set_tx_paths_and_mcs32(pAd, band_idx);
        if (status == STATUS_OK)
            status = QL_ATEGenPkt(pAd, band_idx);
    }
    LOG(LOG_BF, LOG_TRACE, "Item[%d], PhyMode:%x, TxPath:%x, Rate:%x, PktLen:%u, PktCount:%u, Pwr:%x\n", idx,
        item.phy >> 24 & 0xF, item.phy >> 8 & 0xFFFF, item.phy & 0xFF, item.pkt_len, item.pkt_cnt, item.pwr);
    // Wakes the TX thread, which sends the item's frames. Otherwise, only a frame that the chip returns would wake it,
    // and all frames of the previous item have returned already.
    if (status == STATUS_OK)
        QL_ATETxControl(pAd, band_idx, nullptr);
    return status;
}

// Ends the running item of the sequence when all its frames are sent, and sets *all if it was the last item. Returns
// false if no item runs, or if frames are still being sent. The next item must wait for these frames, because it may
// have a different power.
static bool finish_sent_mps_item(ATE_BAND_INFO *band, bool *all)
{
    MPS_CB &cb = band->Mps;
    BhLock guard{cb.lock};
    if (!cb.mps_setting) {
        LOG(LOG_BF, LOG_ERROR, "%s, mps_cb/mps_setting NULL %p %p\n", "QL_ATEMPSRunStatCheck", &cb, cb.mps_setting);
        return false;
    }
    if (!cb.running || std::min(band->TxedCount, band->TxDoneCount) < band->TxCount)
        return false;
    LOG(LOG_BF, LOG_TRACE, "%s, MPS Item Finished idx:%d mps_cnt:%d\n", "QL_ATEMPSRunStatCheck", cb.ref_idx - 1,
        cb.mps_cnt);
    cb.running = 0;
    *all = cb.mps_cnt < cb.ref_idx;
    return true;
}

void QL_ATEMPSRunStatCheck(VSMP_ADAPTER *pAd, u8 band_idx)
{
    ATE_BAND_INFO &band = pAd->ATECtrl.Band[band_idx];
    bool all = false;
    if (!(band.Mode & ATE_MODE_BIT_MPS) || !band.TxPending || !finish_sent_mps_item(&band, &all))
        return;
    if (all)
        LOG(LOG_BF, LOG_TRACE, "%s, MPS All Finished idx:%d mps_cnt:%d\n", __func__, band.Mps.ref_idx,
            band.Mps.mps_cnt);
    if (all || QL_ATEMPSLoadSetting(pAd, band_idx) != STATUS_OK)
        ignore_failure(QL_MPSTxStop(pAd, band_idx)); // if this fails, the next start sets the antenna paths again
}

Status QL_MPSTxStart(VSMP_ADAPTER *pAd, u8 band_idx)
{
    if (const Status refused = ate_check_start_allowed(pAd, band_idx, ATE_START_FRAMES); refused != STATUS_OK)
        return refused;
    ATE_BAND_INFO *band = &pAd->ATECtrl.Band[band_idx];
    MPS_CB &cb = band->Mps;
    LOG(LOG_BF, LOG_TRACE, "%s, band_idx:%u, items:%u\n", __func__, band_idx, cb.mps_cnt);
    if (!cb.mps_setting) {
        LOG(LOG_BF, LOG_ERROR, "%s error, mode:0x%x, mps_cnt:%x, MPS_SETTING: %p\n", __func__, band->Mode, cb.mps_cnt,
            cb.mps_setting);
        return STATUS_FAIL;
    }
    band->Mode |= ATE_MODE_BIT_MPS;
    cb.ref_idx = 1;
    ignore_failure(QL_SetATEMPSDump(pAd, band_idx)); // can't fail, because cb.mps_setting is not null
    Status status = QL_ATEMPSLoadSetting(pAd, band_idx);
    if (status == STATUS_OK)
        status = ate_start_mps_frames(pAd, band_idx);
    if (status != STATUS_OK)
        ignore_failure(QL_MPSTxStop(pAd, band_idx)); // "status" already contains an error to return
    return status;
}

Status QL_MPSTxStop(VSMP_ADAPTER *pAd, u8 band_idx)
{
    const ATE_BAND_INFO *band = find_ate_band(pAd, band_idx);
    if (!band)
        return STATUS_FAIL;
    LOG(LOG_BF, LOG_TRACE, "%s, band_idx:%u, Mode:%x, setting_addr:%p\n", __func__, band_idx, band->Mode,
        band->Mps.mps_setting);
    const Status status = ate_stop_frames_and_mps(pAd, band_idx);
    end_and_free_mps_sequence(pAd, band_idx); // also frees a sequence that was never started
    return status;
}

void end_and_free_mps_sequence(VSMP_ADAPTER *pAd, u8 band_idx)
{
    ATE_BAND_INFO &band = pAd->ATECtrl.Band[band_idx];
    MPS_SETTING *items;
    {
        BhLock guard{band.Mps.lock};
        band.Mode &= ~ATE_MODE_BIT_MPS;
        items = band.Mps.mps_setting;
        band.Mps.mps_setting = nullptr;
        band.Mps.mps_cnt = band.Mps.running = 0;
        band.Mps.ref_idx = 1;
    }
    if (!items)
        return;
    LOG(LOG_BF, LOG_TRACE, "%s, bf free mem %p\n", "QL_MPSTxStop", items);
    os_free_mem(items);
    LOG(LOG_BF, LOG_TRACE, "%s, af free mem %p\n", "QL_MPSTxStop", band.Mps.mps_setting);
}
