#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_host.h"

#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/private_commands.h"

namespace {

enum : u32 { // bits of REG_DMA_GLO_CFG
    GLO_TX_DMA_EN = 1 << 0,
    GLO_TX_DMA_BUSY = 1 << 1,
    GLO_RX_DMA_EN = 1 << 2,
    GLO_RX_DMA_BUSY = 1 << 3,
    GLO_BURST_SIZE = 3 << 4,
    GLO_WITH_TX = 1 << 6,
    GLO_PATH_MODE = 3 << 10, // 3 after DMA was enabled, 2 after it was disabled
    GLO_RESET_PREFETCH = 1 << 24,
    GLO_RESET_INDEX = 1 << 30,

    // further bits that chip revision E3 needs when TX and RX are both enabled
    GLO_E3_MASK = 1 << 9 | 3 << 22 | 1 << 26,
    GLO_E3_VALUE = 1 << 9 | 1 << 22 | 1 << 26,
};

struct RxStat {
    u32 reg, mask;
    u32 also[3]; // Registers that are read as well, because reading clears them. Their values are ignored.
};
constexpr RxStat kRxStats[] = {
    {}, // unused, because types start at 1
    {0x24814, 0xFFFF},
    {0x24830, 0x3FFFFFF},
    {0x10220, 0xFFFFFFFF},
    {0x1021C, 0xFFFFFFFF},
    {0x1020C, 0xFFFFFFFF},
    {0x10210, 0xFFFFFFFF},
    {0x10214, 0xFFFFFFFF},
    {0x121A8, 0xFFFFFFFF},
    {0x1021C, 0xFFFFFFFF, {0x10220}},
    {0x24A30, 0xFFFFFFFF, {0x24814, 0x24830, 0x24A14}},
    {0x129A8, 0xFFFFFFFF},
    {0x121B0, 0xFFFFFFFF},
    {0x129B0, 0xFFFFFFFF},
    {0x24A14, 0xFFFFFFFF},
    {0x24A30, 0xFFFFFFFF},
    {0x24834, 0xFFFF},
    {0x24A34, 0xFFFFFFFF},
    {0x24818, 0xFFFF0000},
    {0x24A18, 0xFFFF0000},
    {0x10420, 0xFFFFFFFF},
    {0x1041C, 0xFFFFFFFF},
    {0x1040C, 0xFFFFFFFF},
    {0x10410, 0xFFFFFFFF},
    {0x10414, 0xFFFFFFFF},
};
static_assert(std::size(kRxStats) == 25);

constexpr u32 REG_CH_BUSY[HDEV_BAND_NUM] = {0x24848, 0x24A48};
constexpr u32 CH_BUSY_MASK = 0xFFFFFF;

constexpr u32 WF_STRIDE = 0x1000; // distance between the registers of WF path 0 and those of path 1
constexpr u8 WF_BOTH = 2;

constexpr u32 FID_NONE = 0xFFF;
constexpr u32 FID_DUMP_NUM = 6;

} // namespace

void PciResetPDMAToMakeSurePreFetchIndexCorrect(VSMP_ADAPTER *pAd)
{
    if (!is_ql5290(pAd))
        return;

    reg_update(pAd, REG_DMA_GLO_CFG, GLO_RESET_INDEX, GLO_RESET_INDEX);
    reg_update(pAd, REG_DMA_GLO_CFG, GLO_RESET_PREFETCH, GLO_RESET_PREFETCH);
    os_msec_delay(1);
    pAd->bPdmaReset = 1;
    pAd->RxDropCount = 0;
}

void EnhancedPDMAInit(VSMP_ADAPTER *pAd)
{
    constexpr u32 settings[][2] = {
        {0x4500, 1}, {0x4510, 0x000F0000}, {0x4520, 0x0F7F0000}, {0x4530, 0x04000026}, {0x4534, 0x18811881},
    };
    for (const auto &[reg, value] : settings)
        reg_write(pAd, reg, value);
}

void QlAsicSetWPDMA(VSMP_ADAPTER *pAd, u32 path, u8 enable, u8 burst_size)
{
    constexpr u32 engines[] = {GLO_TX_DMA_EN, GLO_RX_DMA_EN, GLO_TX_DMA_EN | GLO_RX_DMA_EN};
    if (path >= std::size(engines)) {
        LOG(LOG_HW, LOG_ERROR, "%s: Unknown path (%d", __func__, path);
        return;
    }

    u32 cfg = reg_read(pAd, REG_DMA_GLO_CFG);
    if (enable == 1) {
        cfg |= engines[path];
        if (path != PDMA_RX)
            cfg |= GLO_WITH_TX;
        cfg = word_with_field(cfg, GLO_BURST_SIZE, burst_size);
        cfg = word_with_field(cfg, GLO_PATH_MODE, 3);
        if (path == PDMA_TX_RX && is_e3(pAd))
            cfg = (cfg & ~GLO_E3_MASK) | GLO_E3_VALUE;
    } else {
        cfg &= ~engines[path];
        cfg = word_with_field(cfg, GLO_PATH_MODE, 2);
    }
    reg_write(pAd, REG_DMA_GLO_CFG, cfg);
    if (enable == 1)
        reg_update(pAd, 0x7158, 1 << 16, 1 << 16);
    reg_update(pAd, 0x7000, 1 << 23, 0);
}

bool QlAsicWaitPDMAIdle(VSMP_ADAPTER *pAd, int rounds, int delay_us)
{
    u32 cfg = 0;
    for (int round = 0; round < rounds; round++) {
        cfg = reg_read(pAd, REG_DMA_GLO_CFG);
        if (!(cfg & (GLO_TX_DMA_BUSY | GLO_RX_DMA_BUSY))) {
            LOG(LOG_HW, LOG_TRACE, "==>  DMAIdle, GloCfg=0x%x", cfg);
            return true;
        }
        if (flags_any(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST))
            return false;
        os_usec_delay(delay_us);
    }
    LOG(LOG_HW, LOG_TRACE, "==>  DMABusy, GloCfg=0x%x", cfg);
    return false;
}

bool QlAsicCheckDMAIdle(VSMP_ADAPTER *pAd)
{
    return !(reg_read(pAd, REG_DMA_GLO_CFG) & (GLO_TX_DMA_BUSY | GLO_RX_DMA_BUSY));
}

void QlAsicGetMacInfo(VSMP_ADAPTER *pAd, u32 *chip_id, u32 *hw_version, u32 *fw_version)
{
    *chip_id = reg_read(pAd, REG_CHIP_ID);
    *hw_version = reg_read(pAd, REG_HW_VERSION);
    *fw_version = reg_read(pAd, REG_FW_VERSION);
}

u32 QlAsicGetFwSyncValue(VSMP_ADAPTER *pAd)
{
    const u32 value = reg_read(pAd, REG_TOP_MISC2);
    LOG(LOG_HW, LOG_INFO, "%s: Current TOP_MISC2(0x%x)", __func__, value);
    return value;
}

// Switches the chip's reports of RX vectors on or off, if the path is MAC_PATH_RXV. Leaves the transmit queues as they
// are: the access point also sends frames while these reports are off.
void QlAsicSetMacTxRx(VSMP_ADAPTER *pAd, int path, u8 enable, u8 band)
{
    if (path != MAC_PATH_RXV)
        return;
    const u32 off = band ? 0xC00 : 0x300, on = band ? 0x1910000 : 0x191;
    reg_update(pAd, 0x20C80, off, enable ? 0 : off);
    reg_update(pAd, 0x20C70, on, enable ? on : 0);
}

bool set_get_fid(VSMP_ADAPTER *pAd, char *queue)
{
    const u32 q_idx = queue ? os_str_tol(queue, nullptr, 10) : 0;
    reg_write(pAd, 0x8024, q_idx << 16 | 0x400000);
    u32 fid = reg_read(pAd, 0x8024) & FID_NONE;
    if (fid == FID_NONE)
        LOG(LOG_CFG, LOG_ERROR, "%s, q_idx:%d empty!!", __func__, q_idx);

    for (u32 pkt = 0; fid != FID_NONE && pkt < FID_DUMP_NUM; pkt++) {
        for (u32 dw = 0; dw < 8; dw++)
            LOG(LOG_CFG, LOG_ERROR, "pkt:%d, fid:%x, dw_idx = %d, dw_content = 0x%x", pkt, fid, dw,
                reg_read(pAd, 0x40000 + 128 * fid + 4 * dw));
        reg_write(pAd, 0x8028, fid << 16);
        fid = reg_read(pAd, 0x8028) & FID_NONE;
    }
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {{"get_fid", set_get_fid}};
const COMMAND_FILE chip_cmds{.set = kSet};

u32 update_ch_busy_total(VSMP_ADAPTER *pAd, u8 band)
{
    BhOff guard; // a thread and the periodic timer both update the total
    pAd->ChBusyTotal[band] += reg_read(pAd, REG_CH_BUSY[band]) & CH_BUSY_MASK;
    return u32(pAd->ChBusyTotal[band]);
}

u32 QlAsicGetChBusyCnt(VSMP_ADAPTER *pAd, u8 wanted)
{
    const u8 band = pAd->CommonCfg.dbdc_mode && wanted == 1;
    LOG(LOG_HW, LOG_TRACE, "%s----------------->", __func__);
    if (pAd->CommonCfg.dbdc_mode)
        LOG(LOG_HW, LOG_TRACE, "%s: DBDC Band%d", __func__, band);
    else
        LOG(LOG_HW, LOG_TRACE, "%s: SB Band0", __func__);
    const u32 total = update_ch_busy_total(pAd, band);
    LOG(LOG_HW, LOG_TRACE, "%s<-----------------", __func__);
    return total;
}

u32 QlAsicGetCrcErrCnt(VSMP_ADAPTER *) { return 0; }
u32 QlAsicGetCCACnt(VSMP_ADAPTER *) { return 0; }

u32 QlAsicGetRxStat(VSMP_ADAPTER *pAd, u32 type)
{
    u32 value = 0;
    if (type > 0 && type < std::size(kRxStats)) {
        const RxStat &stat = kRxStats[type];
        for (const u32 reg : stat.also) {
            if (reg)
                reg_read(pAd, reg);
        }
        value = field_get(reg_read(pAd, stat.reg), stat.mask);
    }
    LOG(LOG_HW, LOG_TRACE, "%s, Type(%d):%x", __func__, type, value);
    return value;
}

void QlAsicSetTSSI(VSMP_ADAPTER *pAd, u8 on, u8 wf_select)
{
    for (u32 wf = 0; wf < 2; wf++) {
        if (wf_select != wf && wf_select != WF_BOTH)
            continue;
        LOG(LOG_HW, LOG_TRACE, "%s: WF%d", __func__, wf);
        reg_write(pAd, 0x10D04 + wf * WF_STRIDE, on ? 0xE1010800 : 0xE3F3F800);
        if (!on)
            reg_write(pAd, 0x10D18 + wf * WF_STRIDE, 0);
    }
}

void QlAsicSetDPD(VSMP_ADAPTER *pAd, u8 on, u8 wf_select)
{
    for (u32 wf = 0; wf < 2; wf++) {
        if (wf_select == wf || wf_select == WF_BOTH)
            reg_update(pAd, 0x10A08 + wf * WF_STRIDE, 0xF0000000, on ? 0 : 0xF0000000);
    }
    LOG(LOG_HW, LOG_TRACE, on ? "%s, Set WFSelect: %d DPD on" : "%s, Set WFSelect: %d DPD off", __func__, wf_select);
}

void log_unsupported_by_hif_ql(const char *caller, int line, u32 level)
{
    LOG(LOG_HW, level, "%s(%d): Not support for HIF_QL yet!", caller, line);
}

void QlAsicSendCommandToMcu(VSMP_ADAPTER *, u8, u8, u8, u8)
{
    log_unsupported_by_hif_ql(__func__, __LINE__, LOG_TRACE);
}
void QlAsicSetTxPreamble(VSMP_ADAPTER *, u32) { log_unsupported_by_hif_ql(__func__, __LINE__, LOG_OFF); }
void QlAsicSetVesnorBurstMode(VSMP_ADAPTER *, u32) { log_unsupported_by_hif_ql(__func__, __LINE__, LOG_OFF); }
void QlAsicUpdateWCIDIVEIV(VSMP_ADAPTER *, u8, u32, u32) { log_unsupported_by_hif_ql(__func__, __LINE__, LOG_INFO); }

void QlAsicUpdateWcidAttributeEntry(VSMP_ADAPTER *, u8 bss, u8 key_idx, u32, u8 wcid, u8)
{
    LOG(LOG_HW, LOG_INFO, "%s(%d): Not support for HIF_QL yet!, Wcid=%d, BssIdx=%d, KeyIdx=%d", __func__, __LINE__,
        wcid, bss, key_idx);
}

void QlAsicSetMbssMode(VSMP_ADAPTER *, u8)
{
    LOG(LOG_HW, LOG_OFF, "%s(%d): No Function for HIF_QL!", __func__, __LINE__);
}

void QlAsicAddPairwiseKeyEntry(VSMP_ADAPTER *, u8, const void *)
{
    log_unsupported_by_hif_ql(__func__, __LINE__, LOG_OFF);
}
void QlAsicRemovePairwiseKeyEntry(VSMP_ADAPTER *pAd, u8 wcid) { QlAsicUpdateWcidAttributeEntry(pAd, 0, 0, 0, wcid, 0); }

void QlAsicReadAggCnt(VSMP_ADAPTER *, u32 *counts, u32 num)
{
    os_zero_mem(counts, num * sizeof(u32));
    log_unsupported_by_hif_ql(__func__, __LINE__, LOG_OFF);
}
