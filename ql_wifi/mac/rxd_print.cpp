#include "ql_wifi/mac/rxd_print.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

namespace {

constexpr const char *kPktTypes[] = {"TXS", "RXV", "RxNormal", "DupRFB", "TMR", "Unknown", "Unknown", "Unknown"};

struct Row {
    HwField field;
    const char *text;
};
constexpr Row kFields[] = {
    {rxd::KeyID, "\t\tKeyID=%d\n"},
    {rxd::ChFrequency, "\t\tChFrequency=%x\n"},
    {rxd::HdrLength, "\t\tHdearLength(MAC)=%d\n"},
    {rxd::HdrOffset, "\t\tHeaerOffset(HO)=%d\n"},
    {rxd::HdrTrans, "\t\tHeaerTrans(H)=%d\n"},
    {rxd::PayloadFormat, "\t\tPayloadFormat(PF)=%d\n"},
    {rxd::BSSID, "\t\tBSSID=%d\n"},
    {rxd::WlanIndex, "\t\tWlanIndex=%d\n"},
    {rxd::TID, "\t\tTID=%d\n"},
    {rxd::SecMode, "\t\tSEC Mode=%d\n"},
    {rxd::SwBit, "\t\tSW BIT=%d\n"},
    {rxd::FcsErr, "\t\tFCE Error(FC)=%d\n"},
    {rxd::CipherMis, "\t\tCipher Mismatch(CM)=%d\n"},
    {rxd::CipherLenMis, "\t\tCipher Length Mismatch(CLM)=%d\n"},
    {rxd::IcvErr, "\t\tICV Err(I)=%d\n"},
    {rxd::TkipMicErr, "\t\tTKIP MIC Err(T)=%d\n"},
    {rxd::LenMis, "\t\tLength Mismatch(LM)=%d\n"},
    {rxd::DeAmsduFail, "\t\tDeAMSDU Fail(DAF)=%d\n"},
    {rxd::ExceedLen, "\t\tExceedMax Rx Length(EL)=%d\n"},
    {rxd::HdrTransFail, "\t\tHdrTransFail(HTF)=%d\n"},
    {rxd::Interested, "\t\tInterested Frame(INTF)=%d\n"},
    {rxd::Fragment, "\t\tFragment Frame(FRAG)=%d\n"},
    {rxd::Null, "\t\tNull Frame(NULL)=%d\n"},
    {rxd::NoData, "\t\tNon Data Frame(NDATA)=%d\n"},
    {rxd::NonAmpduSubframe, "\t\tNon-AMPDU Subframe(NASF)=%d\n"},
    {rxd::NonAmpdu, "\t\tNon AMPDU(NAMP)=%d\n"},
};

} // namespace

void dump_rmac_info(VSMP_ADAPTER *pAd, const RMAC_RXD *rxd)
{
    const u32 type = field_get(rxd->word, rxd::PktType);
    LOG(LOG_RX, LOG_OFF, "RMAC_RXD Header Format :%s\n", kPktTypes[type]);
    if (type == RMAC_RX_PKT_TYPE_RX_NORMAL)
        dump_rmac_info_normal(pAd, rxd);
}

void dump_rmac_info_normal(VSMP_ADAPTER *, const RMAC_RXD *rxd)
{
    const auto get = [rxd](HwField field) { return field_get(rxd->word, field); };
    const u32 type = get(rxd::PktType), groups = get(rxd::GroupValid), addr = get(rxd::AddrClass);

    hex_dump("RMAC_Info Raw Data: ", rxd, rxd_len(groups));
    LOG(LOG_RX, LOG_OFF, "\tRxData_BASE:\n");
    LOG(LOG_RX, LOG_OFF, "\t\tPktType=%d(%s)\n", type, kPktTypes[type]);
    LOG(LOG_RX, LOG_OFF, "\t\tGroupValid=%x\n", groups);
    LOG(LOG_RX, LOG_OFF, "\t\tRxByteCnt=%d\n", get(rxd::RxByteCnt));
    LOG(LOG_RX, LOG_OFF, "\t\tIP/UT=%d/%d\n", get(rxd::IP), get(rxd::UT));
    LOG(LOG_RX, LOG_OFF, "\t\tEtherTypeOffset=%d(WORD)\n", get(rxd::EtherTypeOffset));
    LOG(LOG_RX, LOG_OFF, "\t\tHTC/UC2ME/MC/BC=%d/%d/%d/%d\n", get(rxd::HTC), addr == RXD_ADDR_UC2ME,
        addr == RXD_ADDR_MC, addr == RXD_ADDR_BC);
    LOG(LOG_RX, LOG_OFF, "\t\tBeacon with BMCast/Ucast=%d/%d\n", get(rxd::BeaconBMCast), get(rxd::BeaconUcast));
    for (const Row &row : kFields)
        LOG(LOG_RX, LOG_OFF, row.text, get(row.field));
}

void dump_rmac_info_for_ICVERR(VSMP_ADAPTER *pAd, const RMAC_RXD *rxd)
{
    const auto get = [rxd](HwField field) { return field_get(rxd->word, field); };
    if (pAd->chipCap.hif_type != HIF_QL || get(rxd::PktType) != RMAC_RX_PKT_TYPE_RX_NORMAL)
        return;
    const u32 addr = get(rxd::AddrClass);
    LOG(LOG_RX, LOG_ERROR,
        "\tHTC/UC2ME/MC/BC=%d/%d/%d/%d"
        ", WlanIndex=%d"
        ", SEC Mode=%d\n",
        get(rxd::HTC), addr == RXD_ADDR_UC2ME, addr == RXD_ADDR_MC, addr == RXD_ADDR_BC, get(rxd::WlanIndex),
        get(rxd::SecMode));
    LOG(LOG_RX, LOG_ERROR,
        "\tFCE Error(FC)=%d"
        ", CM=%d"
        ", CLM=%d"
        ", I=%d"
        ", T=%d"
        ", LM=%d\n",
        get(rxd::FcsErr), get(rxd::CipherMis), get(rxd::CipherLenMis), get(rxd::IcvErr), get(rxd::TkipMicErr),
        get(rxd::LenMis));
    LOG(LOG_RX, LOG_ERROR, "\tFragment Frame(FRAG)=%d\n", get(rxd::Fragment));
}
