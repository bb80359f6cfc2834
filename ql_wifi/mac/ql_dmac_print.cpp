#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/os/linux/log.h"

namespace {

#define PRINT(...) LOG(LOG_HIF, LOG_OFF, __VA_ARGS__)

struct Row {
    HwField field;
    const char *name;
};
#define ROW(field)                                                                                                     \
    {                                                                                                                  \
        txd::field, #field                                                                                             \
    }

constexpr Row kWord1[] = {ROW(UNxV), ROW(UTxB_AMSDU_C), ROW(TID)};
constexpr Row kWord2[] = {ROW(sub_type), ROW(frm_type),    ROW(NDP),        ROW(NDPA),       ROW(Sounding),
                          ROW(RTS),      ROW(bc_mc_pkt),   ROW(BIP),        ROW(Duration),   ROW(HE),
                          ROW(FRAG),     ROW(max_tx_time), ROW(pwr_offset), ROW(ba_disable), ROW(timing_measure),
                          ROW(fix_rate)};
constexpr Row kWord3[] = {ROW(NoAck), ROW(PF), ROW(tx_cnt), ROW(remain_tx_cnt), ROW(sn), ROW(pn_vld), ROW(sn_vld)};
constexpr Row kStatus[] = {ROW(tx_status_fmt), ROW(tx_status_2_mcu), ROW(tx_status_2_host)};
constexpr Row kWord6[] = {ROW(bw), ROW(dyn_bw), ROW(ant_id)};
constexpr Row kWord6End[] = {ROW(TxBF), ROW(ldpc), ROW(GI), ROW(fix_rate_mode)};

constexpr const char *kQueues[] = {
    "WMM0_AC0",   "WMM0_AC1",  "WMM0_AC2",  "WMM0_AC3",   "WMM1_AC0",   "WMM1_AC1",  "WMM1_AC2",  "WMM1_AC3",
    "WMM2_AC0",   "WMM2_AC1",  "WMM2_AC2",  "WMM2_AC3",   "WMM3_AC0",   "WMM3_AC1",  "WMM3_AC2",  "WMM3_AC3",
    "Band0_ALTX", "Band0_BMC", "Band0_BNC", "Band0_PSMP", "Band1_ALTX", "Band1_BMC", "Band1_BNC", "Band1_PSMP",
};
constexpr const char *kMcuQueues[] = {"RQ0", "RQ1", "RQ2", "RQ3"};
constexpr u32 MCU_QUEUE_PDA = 0x1E;
constexpr const char *kHdrFmts[] = {"Non-80211-Frame", "Command-Frame", "Normal-80211-Frame", "enhanced-80211-Frame"};
constexpr const char *kPktFts[] = {"cut_through", "store_forward", "cmd", "PDA_FW_Download"};

const char *queue_name(u32 port, u32 queue)
{
    if (port == PORT_LMAC)
        return queue < std::size(kQueues) ? kQueues[queue] : "N/A";
    if (queue == MCU_QUEUE_PDA)
        return "PDA";
    return queue < std::size(kMcuQueues) ? kMcuQueues[queue] : "N/A";
}

struct Printer {
    const le32 *word;

    u32 get(HwField field) const { return field_get(word, field); }
    template <std::size_t N>
    void rows(const Row (&rows)[N]) const
    {
        for (const Row &row : rows)
            PRINT("\t\t%s=%d\n", row.name, get(row.field));
    }

    void print_hdr_info() const
    {
        const u32 info = get(txd::HdrInfo);
        PRINT("\t\tHdrInfo=0x%x\n", info);
        switch (get(txd::HdrFmt)) {
        case HDR_FMT_NORMAL_80211:
            PRINT("\t\t\tHeader Len=%d(WORD)\n", info);
            break;
        case HDR_FMT_CMD:
            PRINT("\t\t\tRsvd=0x%x\n", info);
            break;
        case HDR_FMT_NON_80211:
            PRINT("\t\t\tMRD=%d, EOSP=%d, RMVL=%d, VLAN=%d, ETYP=%d\n", info & 1, info >> 1 & 1, info >> 2 & 1,
                  info >> 3 & 1, info >> 4);
            break;
        default:
            PRINT("\t\t\tEOSP=%d, AMS=%d\n", info >> 1 & 1, info >> 2 & 1);
        }
    }

    void print_words_0_and_1() const
    {
        const u32 port = get(txd::PortID), queue = get(txd::QueID), format = get(txd::HdrFmt), ft = get(txd::pkt_ft);
        const char *port_name = port == PORT_LMAC ? "LMAC" : "MCU";
        PRINT("\tTMAC_TXD_0:\n");
        PRINT("\t\tPortID=%d(%s)\n", port, port_name);
        PRINT("\t\tQueID=0x%x(%s %s)\n", queue, port_name, queue_name(port, queue));
        PRINT("\t\tTxByteCnt=%d\n", get(txd::TxByteCnt));

        PRINT("\tTMAC_TXD_1:\n");
        PRINT("\t\twlan_idx=%d\n", get(txd::wlan_idx));
        PRINT("\t\tHdrFmt=%d(%s)\n", format, kHdrFmts[format]);
        print_hdr_info();
        PRINT("\t\tTxDFormatType=%d(%s format)\n", get(txd::TxDFormatType),
              get(txd::TxDFormatType) ? "Long - 8 DWORD" : "Short - 3 DWORD");
        const u32 pages = get(txd::txd_len) + 1;
        PRINT("\t\ttxd_len=%d page(%d DW)\n", pages, 16 * pages);
        PRINT("\t\tHdrPad=%d(Padding Mode: %s, padding bytes: %d)\n", get(txd::HdrPad), "head",
              get(txd::HdrPad) & HDR_PAD_BYTES ? 2 : 0);
        rows(kWord1);
        PRINT("\t\tpkt_ft=%d(%s)\n", ft, kPktFts[ft]);
        PRINT("\t\town_mac=%d\n", get(txd::own_mac));
    }

    void print_words_2_to_6() const
    {
        PRINT("\tTMAC_TXD_2:\n");
        rows(kWord2);
        PRINT("\tTMAC_TXD_3:\n");
        rows(kWord3);
        PRINT("\tTMAC_TXD_4:\n");
        PRINT("\t\tpn_low=0x%x\n", get(txd::pn_low));

        PRINT("\tTMAC_TXD_5:\n");
        if (get(txd::tx_status_2_mcu) || get(txd::tx_status_2_host))
            PRINT("\t\tpid=%d\n", get(txd::pid));
        rows(kStatus);
        if (get(txd::fix_rate))
            PRINT("\t\tda_select=%d\n", get(txd::da_select));
        PRINT("\t\tpwr_mgmt=%d\n", get(txd::pwr_mgmt));
        PRINT("\t\tpn_high=0x%x\n", get(txd::pn_high));

        if (!get(txd::fix_rate))
            return;
        PRINT("\tTMAC_TXD_6:\n");
        rows(kWord6);
        PRINT("\t\ttx_rate=0x%x\n", get(txd::tx_rate));
        rows(kWord6End);
    }
};

} // namespace

void dump_tmac_info(VSMP_ADAPTER *, const TMAC_TXD *txd)
{
    hex_dump("TMAC_Info Raw Data: ", txd, sizeof(*txd));
    PRINT("TMAC_TXD Fields:\n");

    const Printer print{txd->word};
    print.print_words_0_and_1();
    const bool is_long = print.get(txd::TxDFormatType);
    if (is_long)
        print.print_words_2_to_6();

    TMAC_TXD end = *txd;
    if (!is_long) // in the short form, the third word has the layout of word 7
        end.word[7] = txd->word[2];
    const Printer last{end.word};
    PRINT("\tTMAC_TXD_7:\n");
    PRINT("\t\tspe_idx=%d\n", last.get(txd::spe_idx));
    PRINT("\t\tpse_fid=0x%x\n", last.get(txd::pse_fid));
    PRINT("\t\thif_err=%d\n", last.get(txd::hif_err));
    PRINT("\t\tsw_tx_time=%d\n", last.get(txd::sw_tx_time));
}
