#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"

#include "ql_wifi/embedded/ap/channel/ap_auto_channel.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_host.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_mac.h"
#include "ql_wifi/mcu/cmd_register.h"
#include "ql_wifi/os/linux/log.h"

namespace {

// checks only whether the width is known; the firmware sets the PHY's width with the channel
bool is_known_bw(VSMP_ADAPTER *, u8 bw)
{
    if (bw <= BW_160 || bw == BW_8080)
        return true;
    LOG(LOG_HW, LOG_ERROR, "unknow bw setting = %d", bw);
    return false;
}

Status QLBbpInit(VSMP_ADAPTER *pAd)
{
    LOG(LOG_HW, LOG_TRACE, "%s(): Init BBP Registers", __func__);
    if (pAd->chipOps.AsicBbpInit)
        pAd->chipOps.AsicBbpInit(pAd);
    return STATUS_OK;
}

bool QLShowPartialBBP(VSMP_ADAPTER *pAd, u32 start, u32 end)
{
    for (u32 offset = start; offset <= end; offset += 4)
        LOG(LOG_HW, LOG_OFF, "%s():0x%04x 0x%08x", __func__, offset, reg_read(pAd, offset));
    return true;
}

bool QLShowAllBBP(VSMP_ADAPTER *pAd) { return QLShowPartialBBP(pAd, 0x10000, 0x20000); }

bool QLShowPartialRF(VSMP_ADAPTER *pAd, u32 start, u32 end)
{
    const u32 tx_paths = pAd->Antenna >> 4 & 0xF;
    for (u32 path = 0; path < tx_paths; path++) {
        for (u32 offset = start; offset <= end; offset += 4) {
            u32 value;
            if (QlCmdRFRegAccessRead(pAd, path, offset, &value) != STATUS_OK)
                return false; // stops here, because about 500 further reads would also wait for a timeout
            LOG(LOG_HW, LOG_OFF, "%s():%d 0x%04x 0x%08x", __func__, path, offset, value);
        }
    }
    return true;
}

bool QLShowAllRF(VSMP_ADAPTER *pAd) { return QLShowPartialRF(pAd, 0, 4 * pAd->chipCap.rf_reg_count); }

void QLSmartCarrierSense(VSMP_ADAPTER *pAd)
{
    if (pAd->chipOps.SmartCarrierSense)
        pAd->chipOps.SmartCarrierSense(pAd);
}

constexpr PHY_OPS kPhyOps{
    .bbp_set_bw = is_known_bw,
    .bbp_init = QLBbpInit,
    .ShowPartialBBP = QLShowPartialBBP,
    .ShowAllBBP = QLShowAllBBP,
    .ShowPartialRF = QLShowPartialRF,
    .ShowAllRF = QLShowAllRF,
    .AutoCh = QLAPAutoSelectChannel,
    .Smart_Carrier_Sense = QLSmartCarrierSense,
};

} // namespace

void ql_phy_probe(VSMP_ADAPTER *pAd) { pAd->phy_op = &kPhyOps; }

Status NICInitBBP(VSMP_ADAPTER *pAd)
{
    constexpr AsicOp init{nullptr, &PHY_OPS::bbp_init, 1};
    QlAsicWaitMacTxRxIdle(pAd);
    return init(pAd);
}

void InitRFRegisters(VSMP_ADAPTER *pAd)
{
    LOG(LOG_HW, LOG_TRACE, "%s(): Init RF Registers", __func__);
    if (pAd->chipOps.AsicRfInit)
        pAd->chipOps.AsicRfInit(pAd);
}

void bbp_set_bw(VSMP_ADAPTER *pAd, u8 bw, u8 band)
{
    constexpr AsicOp record{nullptr, &PHY_OPS::bbp_set_bw};
    if (record(pAd, bw))
        LOG(LOG_HW, LOG_TRACE, "%s(): Set PhyBW as %sHz.l", __func__, get_bw_str(bw));
    ql_mac_set_bw(pAd, bw, band);
}

u8 tx_path_num_of_band(const VSMP_ADAPTER *pAd, u8 band)
{
    return pAd->CommonCfg.dbdc_mode ? pAd->DbdcTxPath[band] : pAd->Antenna >> 4 & 0xF;
}

u8 rx_path_num_of_band(const VSMP_ADAPTER *pAd, u8 band)
{
    return pAd->CommonCfg.dbdc_mode ? pAd->DbdcRxPath[band] : pAd->Antenna & 0xF;
}
