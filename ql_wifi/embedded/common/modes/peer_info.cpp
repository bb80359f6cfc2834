#include "ql_wifi/embedded/common/modes/peer_info.h"

#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

#define PRINT(...) LOG(LOG_CFG, LOG_TRACE, __VA_ARGS__)

// Reads bit fields of a word, by the number of the first bit and the number of bits.
class Fields {
  public:
    explicit Fields(u32 the_word) : word(the_word) {}
    u32 operator()(u32 first, u32 bits = 1) const { return word >> first & ((1u << bits) - 1); }

  private:
    u32 word;
};

void assoc_ht_info_debugshow(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *entry, u8 length, const HT_CAPABILITY *element)
{
    if (!element || length == 0)
        return;
    const Fields cap{element->Info}, parm{element->Parm}, ext{element->ExtInfo}, bf{element->TxBFCap};
    const u8 *mcs = element->MCSSet;
    PRINT("Peer - 11n HT Info\n");
    PRINT("\tHT Cap Info: \n");
    PRINT("\t\t HT_RX_LDPC(%d), BW(%d), MIMOPS(%d), GF(%d), ShortGI_20(%d), ShortGI_40(%d)\n", cap(0), cap(1),
          cap(2, 2), cap(4), cap(5), cap(6));
    PRINT("\t\t TxSTBC(%d), RxSTBC(%d), DelayedBA(%d), A-MSDU(%d), CCK_40(%d)\n", cap(7), cap(8, 2), cap(10), cap(11),
          cap(12));
    PRINT("\t\t PSMP(%d), Forty_Mhz_Intolerant(%d), L-SIG(%d)\n", cap(13), cap(14), cap(15));
    PRINT("\tHT Parm Info: \n");
    PRINT("\t\t MaxRx A-MPDU Factor(%d), MPDU Density(%d)\n", parm(0, 2), parm(2, 3));
    PRINT("\tHT MCS set: \n");
    PRINT("\t\t RxMCS(%02x %02x %02x %02x %02x) MaxRxMbps(%d) TxMCSSetDef(%02x)\n", mcs[0], mcs[1], mcs[2], mcs[3],
          mcs[4], mcs[10] | mcs[11] << 8, mcs[12]);
    PRINT("\tExt HT Cap Info: \n");
    PRINT("\t\t PCO(%d), TransTime(%d), MCSFeedback(%d), +HTC(%d), RDG(%d)\n", ext(0), ext(1, 2), ext(8, 2), ext(10),
          ext(11));
    PRINT("\tTX BF Cap: \n");
    PRINT("\t\t ImpRxCap(%d), RXStagSnd(%d), TXStagSnd(%d), RxNDP(%d), TxNDP(%d) ImpTxCap(%d)\n", bf(0), bf(1), bf(2),
          bf(3), bf(4), bf(5));
    PRINT("\t\t Calibration(%d), ExpCSICapable(%d), ExpComSteerCapable(%d), ExpCSIFbk(%d), ExpNoComBF(%d) "
          "ExpComBF(%d)\n",
          bf(6, 2), bf(8), bf(10), bf(11, 2), bf(13, 2), bf(15, 2));
    PRINT("\t\t MinGrouping(%d), CSIBFAntSup(%d), NoComSteerBFAntSup(%d), ComSteerBFAntSup(%d), CSIRowBFSup(%d) "
          "ChanEstimation(%d)\n",
          bf(17, 2), bf(19, 2), bf(21, 2), bf(23, 2), bf(25, 2), bf(27, 2));

    const TX_RATE_WORD rate = entry->HTPhyMode;
    PRINT("\nPeer - MODE=%d, BW=%d, MCS=%d, ShortGI=%d, MaxRxFactor=%d, MpduDensity=%d, MIMOPS=%d, AMSDU=%d\n",
          rate.MODE, rate.BW, rate.MCS, rate.ShortGI, entry->MaxRAmpduFactor, entry->MpduDensity, entry->MmpsMode,
          entry->AMsduSize);
    PRINT("\tExt Cap Info: \n");
    PRINT("\t\tBss2040CoexistMgmt=%d\n", entry->BssCoexistSupport);
}

void assoc_vht_info_debugshow(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *, const VHT_CAPABILITY *element,
                              const VHT_OPERATION *operation)
{
    if (!(HcGetPhyModeByRf(pAd, RF_CAP_5G) & WMODE_AC))
        return;
    PRINT("Peer - 11AC VHT Info\n");
    if (element) {
        constexpr u32 info = sizeof element->Info;
        const Fields cap{element->Info}, rx{element->RxMcsMap}, tx{element->TxMcsMap};
        hex_dump("peer vht_cap raw data", element, info);
        hex_dump("peer vht_mcs raw data", reinterpret_cast<const u8 *>(element) + info, sizeof *element - info);
        PRINT("\tVHT Cap Info: \n");
        PRINT("\t\tMaxMpduLen(%d), BW(%d), SGI_80M(%d), RxLDPC(%d), TxSTBC(%d), RxSTBC(%d), +HTC-VHT(%d)\n", cap(0, 2),
              cap(2, 2), cap(5), cap(4), cap(7), cap(8, 3), cap(22));
        PRINT("\t\tMaxAmpduExp(%d), VhtLinkAdapt(%d), RxAntConsist(%d), TxAntConsist(%d)\n", cap(23, 3), cap(26, 2),
              cap(28), cap(29));
        PRINT("\t\tRxMcsSet: HighRate(%d), RxMCSMap(%d,%d,%d,%d,%d,%d,%d)\n", u16(element->RxMaxRate), rx(0, 2),
              rx(2, 2), rx(4, 2), rx(6, 2), rx(8, 2), rx(10, 2), rx(12, 2));
        PRINT("\t\tTxMcsSet: HighRate(%d), TxMcsMap(%d,%d,%d,%d,%d,%d,%d)\n", u16(element->TxMaxRate), tx(0, 2),
              tx(2, 2), tx(4, 2), tx(6, 2), tx(8, 2), tx(10, 2), tx(12, 2));
        PRINT("\t\tETxBfCap: Bfer(%d), Bfee(%d), SndDim(%d)\n", cap(11), cap(12), cap(16, 3));
    }
    if (operation) {
        const Fields basic{operation->BasicMcsMap};
        PRINT("\tVHT OP Info: \n");
        PRINT("\t\tChannel Width(%d), CenteralFreq1(%d), CenteralFreq2(%d)\n", operation->Width, operation->Centre0,
              operation->Centre1);
        PRINT("\t\tBasicMCSSet(SS1:%d, SS2:%d, SS3:%d, SS4:%d, SS5:%d, SS6:%d, SS7:%d)\n", basic(0, 2), basic(2, 2),
              basic(4, 2), basic(6, 2), basic(8, 2), basic(10, 2), basic(12, 2));
    }
    PRINT("\n");
}
