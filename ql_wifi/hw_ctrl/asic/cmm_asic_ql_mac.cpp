#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_mac.h"

#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_host.h"
#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/mac/tx_rate.h"
#include "ql_wifi/mcu/cmd_mac.h"
#include "ql_wifi/os/linux/log.h"

namespace {

// Hardware queue of each WMM set and access category. The index is 4 * set + category. In sets 0 to 3, the hardware has
// BK before BE.
constexpr u8 wmm_aci_2_hw_ac_queue[] = {1,  0,  2,  3,  5,  4,  6,  7,  9,  8,  10, 11,
                                        13, 12, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23};

constexpr u32 RIFS = 2, EIFS = 360;

constexpr u32 REG_MAC_BW = 0x20A78;
struct RtsRegs {
    u32 control, threshold, signal_ta;
};
constexpr RtsRegs kRtsRegs[HDEV_BAND_NUM] = {{0x210B4, 0x20A5C, 0x21000}, {0x210BC, 0x20B5C, 0x21008}};

} // namespace

Status QlAsicSetEdcaParm(VSMP_ADAPTER *pAd, const EDCA_SET *edca)
{
    CMD_EDCA cmd{};
    if (edca && edca->bValid) {
        cmd.count = WMM_QUE_NUM;
        for (u32 ac = 0; ac < WMM_QUE_NUM; ac++)
            cmd.entry[ac] = {.queue = wmm_aci_2_hw_ac_queue[4 * (edca->WmmSet % WMM_SET_NUM) + ac],
                             .valid = EDCA_ALL,
                             .aifsn = edca->Aifsn[ac],
                             .cwmin = edca->Cwmin[ac],
                             .cwmax = edca->Cwmax[ac],
                             .txop = edca->Txop[ac]};
    }
    return QlCmdEdcaParameterSet(pAd, cmd);
}

Status QlAsicSetWmmParam(VSMP_ADAPTER *pAd, u8 wmm_set, u32 hw_ac, u32 type, u32 value)
{
    EdcaEntry entry{.queue = u8(4 * wmm_set + hw_ac)};
    switch (type) {
    case WMM_PARAM_TXOP:
        entry.valid = EDCA_TXOP;
        entry.txop = value;
        break;
    case WMM_PARAM_AIFSN:
        entry.valid = EDCA_AIFSN;
        entry.aifsn = value;
        break;
    case WMM_PARAM_CWMIN:
        entry.valid = EDCA_CWMIN;
        entry.cwmin = value;
        break;
    case WMM_PARAM_CWMAX:
        entry.valid = EDCA_CWMAX;
        entry.cwmax = value;
        break;
    default:
        LOG(LOG_HW, LOG_OFF, "%s(%d): Error type=%d", __func__, __LINE__, type);
    }
    return QlCmdEdcaParameterSet(pAd, CMD_EDCA{.count = 1, .entry = {entry}});
}

u32 QlAsicGetWmmParam(VSMP_ADAPTER *pAd, u32 hw_queue, u32)
{
    CMD_EDCA query{.count = 1, .entry = {{.queue = u8(hw_queue)}}};
    ignore_failure(QlCmdGetEdca(pAd, &query)); // without a response, the TXOP stays 0, which means no burst
    return query.entry[0].txop;
}

Status QlAsicSetSlotTime(VSMP_ADAPTER *pAd, u8 slot, u8 sifs, u8 band)
{
    return QlCmdSlotTimeSet(pAd, slot, sifs, RIFS, EIFS, band);
}

Status QlAsicRxHeaderTransCtl(VSMP_ADAPTER *pAd, u8 enable, u8 bssid, u8 sta, u8 rm_vlan, u8 swap)
{
    const Status status = CmdRxHdrTransUpdate(pAd, enable, bssid, sta, rm_vlan, swap);
    if (status == STATUS_OK)
        pAd->RxHdrTrans = enable;
    return status;
}

Status QlAsicRxHeaderTaranBLCtl(VSMP_ADAPTER *pAd, u32 index, u8 enable, u32 ether_type)
{
    return CmdRxHdrTransBLUpdate(pAd, index, enable, ether_type);
}

void QlAsicAutoFallbackInit(VSMP_ADAPTER *pAd)
{
    reg_write(pAd, 0x20A18, (reg_read(pAd, 0x20A18) & 0x88888888) | 0x11112222);
    reg_write(pAd, 0x20A1C, reg_read(pAd, 0x20A1C) & 0x88888888);
    reg_write(pAd, 0x20A10, (reg_read(pAd, 0x20A10) & 0xFF8CE0FF) | 0x004A0003);
    reg_write(pAd, 0x20A14, tx_rate_to_tmi_rate(MODE_HTMIX, 1, 1, 0, 1));
}

void QlAsicSetBW(VSMP_ADAPTER *pAd, int bw, u8 band) { bbp_set_bw(pAd, bw, band); }

void ql_mac_set_bw(VSMP_ADAPTER *pAd, int bw, u8 band)
{
    constexpr s8 codes[] = {0, 1, 2, 3, -1, -1, 3}; // register values by BW_*; -1: not supported
    s8 code = bw >= 0 && bw < int(std::size(codes)) ? codes[bw] : -1;
    if (code < 0) {
        LOG(LOG_HW, LOG_OFF, "%s():Invalid BW(%d)!", __func__, bw);
        code = 0;
    }
    const u32 shift = band == 1 ? 18 : 2;
    reg_update(pAd, REG_MAC_BW, 3 << shift, code << shift);
}

Status QlAsicRTSOnOff(VSMP_ADAPTER *pAd, u8 band, u32 pkt_thld, u32 len_thld, u8 enable)
{
    const RtsRegs &regs = kRtsRegs[band == 1];
    reg_write(pAd, regs.control, enable == 1 ? 0x400 : 0x4B);
    reg_write(pAd, regs.threshold, pkt_thld << 25 | (len_thld & 0xFFFFF));
    return STATUS_OK;
}

void QlAsicSetRtsSignalTA(VSMP_ADAPTER *pAd, u8 band, u8 enable)
{
    reg_update(pAd, kRtsRegs[band == 1].signal_ta, 1 << 14, enable ? 1 << 14 : 0);
}

Status QlAsicAMPDUEfficiencyAdjust(VSMP_ADAPTER *pAd, u32 wmm_set, u8 value)
{
    reg_update(pAd, 0x20DA4 + 16 * wmm_set, 0xFF, value);
    return STATUS_OK;
}

void QlSetTmrCal(VSMP_ADAPTER *pAd, u8 on) { reg_update(pAd, 0x210C0, 1 << 16, on ? 0 : 1 << 16); }

void QlSetTmrCR(VSMP_ADAPTER *pAd, u8 role)
{
    struct Role {
        u32 mask, value;
    };
    constexpr Role roles[] = {{0xC0000000, 0}, {0xC0000000, 0x80000000}, {0xC000003F, 0xC0000034}};
    if (role < std::size(roles))
        reg_update(pAd, 0x2123C, roles[role].mask, roles[role].value);
}

const char *get_bw_str(u32 bw)
{
    constexpr const char *names[] = {"20M", "40M", "80M", "160M", "10M", "5M", "80+80"};
    return bw < std::size(names) ? names[bw] : "N/A";
}

void QlAsicSetRetryLimit(VSMP_ADAPTER *, u32, u32) { log_unsupported_by_hif_ql(__func__, __LINE__, LOG_OFF); }
u32 QlAsicGetRetryLimit(VSMP_ADAPTER *, u32)
{
    log_unsupported_by_hif_ql(__func__, __LINE__, LOG_OFF);
    return 0;
}
void QlAsicSetAutoFallBack(VSMP_ADAPTER *, int) { log_unsupported_by_hif_ql(__func__, __LINE__, LOG_OFF); }
void QlAsicSetPiggyBack(VSMP_ADAPTER *, int) { log_unsupported_by_hif_ql(__func__, __LINE__, LOG_OFF); }
void QlAsicSetChBusyStat(VSMP_ADAPTER *, int) { log_unsupported_by_hif_ql(__func__, __LINE__, LOG_OFF); }

void QlAsicSetMacMaxLen(VSMP_ADAPTER *) { LOG(LOG_HW, LOG_OFF, "%s(%d): Not finish Yet!", __func__, __LINE__); }
