#include "ql_wifi/chip/ql5290_bf_cap.h"

#include "ql_wifi/os/linux/log.h"

namespace {

enum : u32 { BF_OFF = 0, BF_BEAMFORMER = 2, BF_BEAMFORMEE = 3 }; // values of ETxBfEnCond; any other value: both

// Writes a value into "width" bits of a capabilities field. first: number of the lowest bit.
constexpr void set_cap_bits(u32 *field, u32 first, u32 width, u32 value)
{
    const u32 mask = ((1u << width) - 1) << first;
    *field = (*field & ~mask) | (value << first & mask);
}

} // namespace

void ql5290_setETxBFCap(VSMP_ADAPTER *, const TXBF_CAP_CFG *cfg)
{
    le32 *field = reinterpret_cast<le32 *>(cfg->pHtTxBFCap);
    if (cfg->ETxBfEnCond == BF_OFF) {
        *field = 0;
        return;
    }
    const u32 paths = cfg->RxPathNum;
    u32 cap = *field;
    set_cap_bits(&cap, 2, 1, 0);                                 // can't send staggered sounding frames
    set_cap_bits(&cap, 3, 1, cfg->ETxBfEnCond != BF_BEAMFORMER); // can receive NDPs; 0 for BF_BEAMFORMER
    // can send NDPs; 0 for BF_BEAMFORMEE, and with a single path
    set_cap_bits(&cap, 4, 1, cfg->ETxBfEnCond != BF_BEAMFORMEE && paths >= 2);
    set_cap_bits(&cap, 9, 1, 0);          // can't apply non-compressed steering
    set_cap_bits(&cap, 10, 1, 1);         // can apply compressed steering
    set_cap_bits(&cap, 13, 2, 0);         // sends no non-compressed feedback
    set_cap_bits(&cap, 15, 2, 2);         // sends compressed feedback at once
    set_cap_bits(&cap, 17, 2, 3);         // supports groups of 1, 2 and 4 subcarriers
    set_cap_bits(&cap, 21, 2, 0);         // non-compressed steering: 1 beamformer antenna
    set_cap_bits(&cap, 23, 2, 3);         // compressed steering: 4 beamformer antennas
    set_cap_bits(&cap, 27, 2, paths - 1); // streams for channel estimation, minus 1
    *field = cap;
}

void ql5290_setVHTETxBFCap(VSMP_ADAPTER *pAd, const TXBF_CAP_CFG *cfg)
{
    le32 *field = reinterpret_cast<le32 *>(cfg->pVhtCapInfo);
    u32 cap = *field;
    if (cfg->ETxBfEnCond == BF_OFF) {
        set_cap_bits(&cap, 11, 10, 0);
        *field = cap;
        return;
    }

    const u32 paths = cfg->TxPathNum;
    const bool beamformer = cfg->ETxBfEnCond != BF_BEAMFORMEE && paths >= 2;
    const bool beamformee = cfg->ETxBfEnCond != BF_BEAMFORMER;
    const u32 sts = pAd->CommonCfg.vht_bw < VHT_BW_160M ? 3 : 1;
    set_cap_bits(&cap, 11, 1, beamformer);
    set_cap_bits(&cap, 12, 1, beamformee);
    set_cap_bits(&cap, 13, 3, beamformee ? sts : 0);
    set_cap_bits(&cap, 16, 3, paths - 1); // number of sounding dimensions, minus 1

    const u32 mu = pAd->CommonCfg.MUTxRxEnable; // MU-MIMO; bit 0: beamformer, bit 1: beamformee
    if (mu <= 3) {
        set_cap_bits(&cap, 19, 1, beamformer && mu & 1);
        set_cap_bits(&cap, 20, 1, beamformee && mu & 2);
    } else {
        LOG(LOG_ANY, LOG_ERROR, "%s: set wrong parameters", __func__);
    }
    *field = cap;
}
