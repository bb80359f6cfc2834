#include "ql_wifi/mac/tmr.h"

#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_mac.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

namespace {

namespace tmr { // fields of TMR_REPORT::head
constexpr HwField ByteCnt{0, 0x0000FFFF}, NC{0, 0x00040000}, TMF{0, 0x00080000}, Type{0, 0x00300000};
constexpr HwField SubType{0, 0x03C00000}, ToaVld{0, 0x04000000}, TodVld{0, 0x08000000}, Ir{0, 0x10000000};
} // namespace tmr

constexpr u32 SUB_CATEGORY = 0x400;

// Values of the last report, to detect a repeated report. last_sn: sequence number, if the chip was the initiator.
// last_toa: low word of the time of arrival, if the chip was the responder.
u16 last_sn;
u32 last_toa;

// Stores last_sn or last_toa, and logs a report that repeats the last one. If the chip was the responder, returns false
// for such a duplicate, which the caller then ignores. If the chip was the initiator, always returns true, and also
// logs the measured frame.
bool record_timing_report(const TMR_REPORT *report)
{
    const auto get = [report](HwField field) { return field_get(&report->head, field); };
    if (!get(tmr::Ir)) {
        if (report->toa_low == last_toa) {
            LOG_SUB(LOG_TMR, SUB_CATEGORY, LOG_TRACE, "##### latest TOA is same as last time\n");
            return false;
        }
        last_toa = report->toa_low;
        return true;
    }
    if (report->sn == last_sn)
        LOG_SUB(LOG_TMR, SUB_CATEGORY, LOG_OFF, "##### latest sn is same as last time\n");
    last_sn = report->sn;
    LOG_SUB(LOG_TMR, SUB_CATEGORY, LOG_OFF, "TYPE=%x, SUB_TYPE=%x, SN=%x\n", get(tmr::Type), get(tmr::SubType),
            last_sn);
    LOG_SUB(LOG_TMR, SUB_CATEGORY, LOG_OFF, "Readable TA = %02x:%02x:%02x:%02x:%02x:%02x\n", report->ta_low[0],
            report->ta_low[1], report->ta_high[0], report->ta_high[1], report->ta_high[2], report->ta_high[3]);
    return true;
}

Status set_tmr_role(VSMP_ADAPTER *pAd, u8 role)
{
    Status status = STATUS_OK;
    for (u8 band = 0; band < HDEV_BAND_NUM; band++)
        if (const Status refused = AsicSetTmrCR(pAd, role, band); refused != STATUS_OK)
            status = refused;
    return status;
}

} // namespace

Status TmrCtrl(VSMP_ADAPTER *pAd, u8 role)
{
    if (role == TMR_DISABLE) {
        TmrCtrlExit(pAd);
        LOG_SUB(LOG_TMR, SUB_CATEGORY, LOG_OFF, "%s: disable TMR report\n", __func__);
        QlSetTmrCR(pAd, role);
        return set_tmr_role(pAd, role);
    }
    const Status status = TmrCtrlInit(pAd, role);
    if (status != STATUS_OK)
        return status;
    LOG_SUB(LOG_TMR, SUB_CATEGORY, LOG_OFF,
            role == TMR_INITIATOR ? "%s: enable TMR report, as Initialiter\n" : "%s: enable TMR report, as Responser\n",
            __func__);
    return set_tmr_role(pAd, role);
}

Status TmrCtrlInit(VSMP_ADAPTER *pAd, u8 role)
{
    if (pAd->pTmrCtrlStruct) {
        LOG_SUB(LOG_TMR, SUB_CATEGORY, LOG_ERROR, "%s(): pTmrCtrlStruct is allocated.\n", __func__);
    } else {
        pAd->pTmrCtrlStruct = os_alloc_zeroed<TMR_CTRL>(pAd);
        if (!pAd->pTmrCtrlStruct) {
            LOG_SUB(LOG_TMR, SUB_CATEGORY, LOG_ERROR, "%s(): alloc TmrCtrl fail!\n", __func__);
            return STATUS_FAIL;
        }
    }
    LOG_SUB(LOG_TMR, SUB_CATEGORY, LOG_OFF,
            role == TMR_INITIATOR ? "%s: enable TMR report, as Initialiter\n" : "%s: enable TMR report, as Responder\n",
            __func__);
    pAd->pTmrCtrlStruct->role = role;
    QlSetTmrCR(pAd, role);
    return STATUS_OK;
}

// Frees the control record. Bottom halves are disabled meanwhile, because they read this record when a report arrives.
void TmrCtrlExit(VSMP_ADAPTER *pAd)
{
    if (!pAd->pTmrCtrlStruct)
        return;
    LOG_SUB(LOG_TMR, SUB_CATEGORY, LOG_OFF, "%s: disable TMR report\n", __func__);
    BhOff guard;
    os_free_mem(pAd->pTmrCtrlStruct);
    pAd->pTmrCtrlStruct = nullptr;
}

void TmrReportParser(VSMP_ADAPTER *pAd, const TMR_REPORT *report, u32 TOAECalibrationResult)
{
    TMR_CTRL *ctrl = pAd->pTmrCtrlStruct;
    if (!ctrl || ctrl->role == TMR_DISABLE)
        return;
    ctrl->TOAECalibrationResult = TOAECalibrationResult;
    tmr_raw_dump("TMR RAW data: ", report, sizeof(*report));

    const auto get = [report](HwField field) { return field_get(&report->head, field); };
    LOG_SUB(LOG_TMR, SUB_CATEGORY, LOG_OFF, "DWORD_0: ByteCnt=%d, NC=%d, TMF=%d, ToaVld=%d, TodVld=%d, tod_fine=%x\n",
            get(tmr::ByteCnt), get(tmr::NC), get(tmr::TMF), get(tmr::ToaVld), get(tmr::TodVld), report->fine & 0x3F);
    if (!record_timing_report(report))
        return;

    const u32 tod_low = report->tod_low, toa_low = report->toa_low;
    const u16 tod_high = report->tod_high, toa_high = report->toa_high;
    const bool initiator = get(tmr::Ir);
    const s32 delta_low = s32(initiator ? tod_low - toa_low : toa_low - tod_low);
    const s32 delta_high = initiator ? tod_high - toa_high : toa_high - tod_high;
    LOG_SUB(LOG_TMR, SUB_CATEGORY, LOG_OFF, "TOAECalibrationResult=0x%X\n", TOAECalibrationResult);
    LOG_SUB(LOG_TMR, SUB_CATEGORY, LOG_OFF, "DWORD_4: TOD[0:31]=0x%x\n", tod_low);
    LOG_SUB(LOG_TMR, SUB_CATEGORY, LOG_OFF, "DWORD_6: TOD[32:47]=0x%x\n", tod_high);
    LOG_SUB(LOG_TMR, SUB_CATEGORY, LOG_OFF, "DWORD_5: TOA[0:31]=0x%x\n", toa_low);
    LOG_SUB(LOG_TMR, SUB_CATEGORY, LOG_OFF, "DWORD_6: TOA[32:47]=0x%x\n", toa_high);
    LOG_SUB(LOG_TMR, SUB_CATEGORY, LOG_OFF, "TMR Report: ir = %d, delta_high = %d, delta_low = %d\n\n", initiator,
            delta_high, delta_low);
}

void tmr_raw_dump(const char *title, const void *data, u32 len)
{
    const u8 *bytes = static_cast<const u8 *>(data);
    LOG_SUB(LOG_TMR, SUB_CATEGORY, LOG_OFF, "%s: %p, len = %d\n", title, data, len);
    for (u32 i = 0; i < len; i++) {
        if (i % 16 == 0)
            LOG_PIECE(LOG_TMR, LOG_OFF, "TMR 0x%04x : ", i);
        LOG_PIECE(LOG_TMR, LOG_OFF, "%02x ", bytes[i]);
        if (i % 16 == 15)
            LOG_PIECE(LOG_TMR, LOG_OFF, "\n");
    }
    LOG_PIECE(LOG_TMR, LOG_OFF, "\n");
}
