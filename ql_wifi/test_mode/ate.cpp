#include "ql_wifi/test_mode/ate.h"

#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/tasks/task_queue.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/test_mode/ate_frame.h"
#include "ql_wifi/test_mode/ate_log.h"
#include "ql_wifi/test_mode/ate_start.h"
#include "ql_wifi/test_mode/ate_tx.h"
#include "ql_wifi/test_mode/loopback.h"

// --- open and close of the card ------------------------------------------------------------------------------------
static void set_band_defaults(ATE_BAND_INFO *band)
{
    static constexpr u8 nobody[ADDR_LEN] = {0x00, 0x11, 0x22, 0xAA, 0xBB, 0xCC};
    band->TxCount = 0xFFFFFFFF;
    band->FixedPayload = 1;
    band->TxMode = MODE_OFDM;
    band->Channel = 1;
    band->TxAntennaSel = 1;
    band->IPG = 200;
    band->TxLength = 1058;
    band->Mcs = 7;
    band->Payload[0] = 0xAA;
    for (u8 *addr : {band->Addr1, band->Addr2, band->Addr3})
        os_move_mem(addr, nobody, ADDR_LEN);
}

void vsmp_ate_init(VSMP_ADAPTER *pAd)
{
    ATE_CTRL &ate = pAd->ATECtrl;
    os_zero_mem(&ate, sizeof ate);
    os_zero_mem(pAd->TestSkuOn, sizeof pAd->TestSkuOn);
    mark_test_mode_off(pAd);
    set_band_defaults(&ate.Band[0]);
    for (ATE_BAND_INFO &band : ate.Band)
        os_move_mem(band.Header, TemplateFrame, ATE_HEADER_LEN);
    completion_init(ate.CmdDone);
}

void ATEExit(VSMP_ADAPTER *pAd)
{
    LoopBack_Exit(pAd);
    if (ate_running(pAd))
        ignore_failure(ate_clean_up_test(pAd)); // the card closes even if this fails
    mark_test_mode_off(pAd);
    QL_ATEReleaseLogDump(pAd); // log buffers and frame sequences may exist although no test runs
    for (u8 band = 0; band < HDEV_BAND_NUM; band++)
        end_and_free_mps_sequence(pAd, band);
}

// --- bands and interfaces ------------------------------------------------------------------------------------------
u8 ate_band_count(const VSMP_ADAPTER *pAd) { return pAd->CommonCfg.dbdc_mode ? 2 : 1; }

ATE_BAND_INFO *find_ate_band(VSMP_ADAPTER *pAd, s32 band)
{
    return band >= 0 && band < ate_band_count(pAd) ? &pAd->ATECtrl.Band[band] : nullptr;
}

WDEV *ate_wdev_of_band(VSMP_ADAPTER *pAd, u8 band)
{
    const ATE_BAND_INFO &info = pAd->ATECtrl.Band[band];
    return info.TestBuf ? wdev_at(pAd, info.wdev_idx) : nullptr;
}

ATE_BAND_INFO *ate_band_of_request(VSMP_ADAPTER *pAd) { return find_ate_band(pAd, QL_ATEGetBandIdxByIf(pAd)); }

ATE_PEER *ate_peer_or_first(VSMP_ADAPTER *pAd, u32 wcid)
{
    return &pAd->ATECtrl.Peer[wcid >= 1 && wcid < ATE_PEER_NUM ? wcid : 1];
}

WDEV *QL_ATEGetWDev(VSMP_ADAPTER *pAd)
{
    constexpr u32 known = IOCTL_IF_TYPE_MAIN | IOCTL_IF_TYPE_MBSS | IOCTL_IF_TYPE_APCLI;
    const u32 type = pAd->OS_Handle->ioctl_if_type;
    if (type & known)
        return wdev_of_request(pAd);
    LOG(LOG_BF, LOG_ERROR, "%s, interface type %x is not supported in ATE\n", __func__, type);
    return nullptr;
}

s8 QL_ATEGetBandIdxByIf(VSMP_ADAPTER *pAd)
{
    const WDEV *wdev = QL_ATEGetWDev(pAd);
    return wdev && wdev->if_dev ? s8(HcGetBandByChannel(pAd, wdev->channel)) : s8(-1);
}

s32 QL_ATEGetWDevIdxByBand(VSMP_ADAPTER *pAd, s8 band)
{
    if (band == -1) {
        if (const WDEV *wdev = QL_ATEGetWDev(pAd))
            return wdev->wdev_idx;
    } else {
        for (const WDEV *wdev : pAd->wdev_list)
            if (wdev && HcGetBandByChannel(pAd, wdev->channel) == u8(band))
                return wdev->wdev_idx;
    }
    LOG(LOG_BF, LOG_ERROR, "%s, cannot find wdev\n", __func__);
    return -1;
}

// --- settings of a band --------------------------------------------------------------------------------------------
template <class Field, class Value>
static Status set_band_field(VSMP_ADAPTER *pAd, u8 band, Field ATE_BAND_INFO::*field, Value value)
{
    ATE_BAND_INFO *info = find_ate_band(pAd, band);
    if (!info)
        return STATUS_FAIL;
    info->*field = Field(value);
    return STATUS_OK;
}

Status QL_ATESetBW(VSMP_ADAPTER *pAd, u32 bw, u8 band)
{
    LOG(LOG_BF, LOG_TRACE, "%s: BW = %d\n", __func__, bw);
    return set_band_field(pAd, band, &ATE_BAND_INFO::BW, bw);
}

Status QL_ATESetTxAntenna(VSMP_ADAPTER *pAd, s32 selection, u8 band)
{
    LOG(LOG_BF, LOG_TRACE, "%s: Ant = 0x%x, band_idx = %d \n", __func__, selection, band);
    return set_band_field(pAd, band, &ATE_BAND_INFO::TxAntennaSel, selection);
}

Status ql_ate_set_duty_cycle(VSMP_ADAPTER *pAd, u32 percent, u8 band)
{
    LOG(LOG_BF, LOG_TRACE, "%s: Duty cycle=%d%%\n", __func__, percent);
    return set_band_field(pAd, band, &ATE_BAND_INFO::DutyCycle, percent);
}

Status ql_ate_set_pkt_tx_time(VSMP_ADAPTER *pAd, u32 us, u8 band)
{
    LOG(LOG_BF, LOG_TRACE, "%s: Pkt Tx time=%dus\n", __func__, us);
    return set_band_field(pAd, band, &ATE_BAND_INFO::PktTxTime, us);
}

// --- bandwidth codes -----------------------------------------------------------------------------------------------
bool ate_decode_bandwidth(u32 code, u8 *bw)
{
    constexpr u8 codes[] = {BW_20, BW_40, BW_80, BW_10, BW_5, BW_160, BW_8080};
    *bw = code < std::size(codes) ? codes[code] : u8(code);
    return code < std::size(codes);
}

u8 ate_channel_to_frame_bw(u8 bw) { return bw == BW_8080 ? u8(BW_160) : bw; }

void ate_set_bandwidths(ATE_BAND_INFO *band, const char *command, u32 code, u32 frame_code)
{
    const bool known = ate_decode_bandwidth(code, &band->BW);
    const bool frames_known = ate_decode_bandwidth(frame_code, &band->PerPktBW);
    if (!known || !frames_known)
        LOG(LOG_BF, LOG_WARN, "%s: Cannot find BW with param.sys_bw:%x\n", command, code);
    band->PerPktBW = ate_channel_to_frame_bw(frames_known ? band->PerPktBW : band->BW);
}
