#include "ql_wifi/mac/wtbl.h"

#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/hw_field.h"

namespace {

constexpr u32 WTBL_BASE = 0x30000, WTBL_ENTRY_SIZE = 256;

#define PRINT(...) LOG(LOG_HIF, LOG_OFF, __VA_ARGS__)

struct Row {
    HwField field;
    const char *text;
};
constexpr Row kBasic[] = {
    {{0, 0x003F0000}, "\tMUAR_Idx(D0[B16~21]):%d\n"}, {{0, 0x00400000}, "\trc_a1(D0[B22]):%d\n"},
    {{0, 0x01800000}, "\tKID(D0[B23~24]):%d\n"},      {{0, 0x02000000}, "\tRCID(D0[B25]):%d\n"},
    {{0, 0x04000000}, "\tRKV(D0[B26]):%d\n"},         {{0, 0x08000000}, "\tIKV(D0[B27]):%d\n"},
    {{0, 0x10000000}, "\tRV(D0[B28]):%d\n"},          {{0, 0x20000000}, "\trc_a2(D0[B29]):%d\n"},
    {{0, 0x40000000}, "\tWPI_FLAG(D0[B30]):%d\n"},    {{0, 0x80000000}, "\tGID_SU(D0[B31]):%d\n"},
};
constexpr Row kCaps[] = {
    {{2, 0x00000001}, "\tsw:%d\n"},          {{2, 0x00000002}, "\tDIS_RHTR:%d\n"},
    {{2, 0x00000004}, "\twpi_even:%d\n"},    {{2, 0x00000008}, "\tAAD_OM:%d\n"},
    {{2, 0x000000F0}, "\tcipher_suit:%d\n"}, {{2, 0x0000FF00}, "\tPFMU_IDX:%d\n"},
    {{2, 0x01FF0000}, "\tpartial_aid:%d\n"}, {{2, 0x02000000}, "\tHT tibf:%d\n"},
    {{2, 0x04000000}, "\tHT tebf:%d\n"},     {{2, 0x08000000}, "\tVHT tibf:%d\n"},
    {{2, 0x10000000}, "\tVHT tebf:%d\n"},    {{2, 0x20000000}, "\tHT:%d\n"},
    {{2, 0x40000000}, "\tVHT:%d\n"},         {{3, 0x00001000}, "\tBAFail Enable:%d\n"},
    {{3, 0x00004000}, "\trdg_ba:%d\n"},      {{3, 0x00008000}, "\trdg capability:%d\n"},
    {{3, 0x001F0000}, "\tSPE_IDX:%d\n"},     {{5, 0x000000E0}, "\tCBRN:%d\n"},
    {{5, 0x00000100}, "\tG2:%d\n"},          {{5, 0x00000200}, "\tG4:%d\n"},
    {{5, 0x00000400}, "\tG8:%d\n"},          {{5, 0x00000800}, "\tG16:%d\n"},
    {{5, 0x00003000}, "\tFCAP:%d\n"},        {{5, 0x00004000}, "\tHT-LDPC:%d\n"},
    {{5, 0x00008000}, "\tVHT-LDPC:%d\n"},    {{5, 0x00070000}, "\tMMSS:%d\n"},
    {{5, 0x00080000}, "\tQoS Enable:%d\n"},  {{5, 0x00100000}, "\tFromDS:%d\n"},
    {{5, 0x00200000}, "\tToDS:%d\n"},        {{5, 0x00400000}, "\tDYN_BW:%d\n"},
    {{3, 0x07000000}, "\taf:%d\n"},          {{3, 0x10000000}, "\tdu_i_psm:%d\n"},
    {{3, 0x40000000}, "\tpsm:%d\n"},         {{3, 0x80000000}, "\tskip_tx:%d\n"},
    {{3, 0x20000000}, "\ti_psm:%d\n"},
};
constexpr HwField kTxPowerOffset{5, 0x1F}, kBaWinSize{4, 0x00FFFFFF}, kBaEnable{4, 0xFF000000};

template <std::size_t N>
void print_wtbl_fields(const u32 *words, const Row (&rows)[N])
{
    for (const Row &row : rows)
        PRINT(row.text, field_get(words, row.field));
}

const char *phy_mode_name(u32 mode)
{
    constexpr const char *names[] = {"CCK", "OFDM", "HT-Mix", "HT-GF", "VHT"};
    return mode < std::size(names) ? names[mode] : "N/A";
}

const char *rate_name(u32 mode, u32 rate)
{
    constexpr const char *cck[] = {"1M", "2M", "5.5M", "11M"};
    constexpr const char *ofdm[] = {"48M", "24M", "12M", "6M", "54M", "36M", "18M", "9M"}; // the rates of codes 8 to 15
    if (mode == 0)
        return rate < std::size(cck) ? cck[rate] : "N/A";
    if (mode == 1)
        return rate - 8 < std::size(ofdm) ? ofdm[rate - 8] : "N/A";
    return mode <= 4 ? "MCS" : "N/A";
}

// Returns one of eight rate codes. They have 12 bits each, begin in word 6, and may span two words.
u32 wtbl_rate_code(const u32 *words, u32 number)
{
    const u32 bit = 12 * number, word = 6 + bit / 32;
    const u64 both = words[word] | u64(word < 8 ? words[word + 1] : 0) << 32;
    return both >> bit % 32 & 0xFFF;
}

void print_wtbl_rates(const u32 *words)
{
    PRINT("Rate Info (DW6~8):\n");
    for (u32 i = 0; i < 8; i++) {
        const u32 code = wtbl_rate_code(words, i), mode = code >> 6 & 7, rate = code & 0x3F;
        PRINT("\tRate%d(0x%x):TxMode=%d(%s), TxRate=%d(%s), Nsts=%d, STBC=%d\n", i + 1, code, mode, phy_mode_name(mode),
              rate, rate_name(mode, rate), (code >> 9 & 3) + 1, code >> 11);
    }
}

void read_and_dump_wtbl_entry(VSMP_ADAPTER *pAd, u8 wlan_idx, WTBL_ENTRY *entry)
{
    if (!ql_wtbl_get_entry234(pAd, wlan_idx, entry))
        return;
    for (u32 i = 0; i < WTBL_WORD_NUM; i++)
        entry->words[i] = reg_read(pAd, entry->wtbl_addr + 4 * i);
    dump_wtbl_entry(pAd, entry);
}

} // namespace

void ql_hw_tb_init(VSMP_ADAPTER *pAd, u8)
{
    pAd->mac_ctrl = {
        .wtbl_base_addr = WTBL_BASE,
        .wtbl_entry_size = WTBL_ENTRY_SIZE,
        .wtbl_entry_cnt = u8(pAd->chipCap.wtbl_entry_num),
    };
    // A failure does no harm: each BSS adds an entry of its own for group frames when it starts.
    ignore_failure(VSMP_STA_ENTRY_ADD(pAd, 0, BROADCAST_ADDR, 1, 1));
}

bool ql_wtbl_get_entry234(VSMP_ADAPTER *pAd, u8 wlan_idx, WTBL_ENTRY *entry)
{
    const MAC_CTRL &ctrl = pAd->mac_ctrl;
    if (ctrl.wtbl_entry_cnt == 0) {
        LOG(LOG_HIF, LOG_ERROR, "%s():pAd->mac_ctrl not init yet!\n", __func__);
        return false;
    }
    entry->wtbl_idx = wlan_idx < ctrl.wtbl_entry_cnt ? wlan_idx : u8(ctrl.wtbl_entry_cnt - 1);
    entry->wtbl_addr = ctrl.wtbl_base_addr + entry->wtbl_idx * ctrl.wtbl_entry_size;
    return true;
}

void dump_wtbl_info(VSMP_ADAPTER *pAd, u8 wlan_idx)
{
    const u8 num = pAd->mac_ctrl.wtbl_entry_cnt;
    if (wlan_idx != WCID_NONE && wlan_idx >= num) {
        LOG(LOG_HIF, LOG_ERROR, "%s():Invalid WTBL index(%d)!\n", __func__, wlan_idx);
        return;
    }
    WTBL_ENTRY *entry = os_alloc_zeroed<WTBL_ENTRY>(pAd);
    if (!entry) {
        LOG(LOG_HIF, LOG_ERROR, "%s():AllocMem fail(%d)!\n", __func__, u32(sizeof(entry->words)));
        return;
    }
    PRINT("Dump WTBL info of WLAN_IDX:%d\n", wlan_idx);
    const u8 first = wlan_idx == WCID_NONE ? 0 : wlan_idx, last = wlan_idx == WCID_NONE ? num - 1 : wlan_idx;
    for (u32 i = first; num && i <= last; i++)
        read_and_dump_wtbl_entry(pAd, u8(i), entry);
    os_free_mem(entry);
}

void dump_wtbl_entry(VSMP_ADAPTER *pAd, const WTBL_ENTRY *entry)
{
    PRINT("Dump WTBL SW Entry[%d] info\n", entry->wtbl_idx);
    PRINT("\tWTBL info:\n");
    PRINT("\t\tAddr=0x%x\n", entry->wtbl_addr);
    dump_wtbl_basic_info(pAd, entry->words);
}

void dump_wtbl_basic_info(VSMP_ADAPTER *, const u32 *words)
{
    hex_dump("WTBL Raw Data", words, WTBL_WORD_NUM * sizeof(u32));

    PRINT("Basic Info(DW0~DW1):\n");
    PRINT("\tAddr: %02x:%02x:%02x:%02x:%02x:%02x(D0[B0~15], D1[B0~31])\n", words[1] & 0xFF, words[1] >> 8 & 0xFF,
          words[1] >> 16 & 0xFF, words[1] >> 24, words[0] & 0xFF, words[0] >> 8 & 0xFF);
    print_wtbl_fields(words, kBasic);

    PRINT("TRX Cap(DW2~5):\n");
    const u32 offset = field_get(words, kTxPowerOffset);
    PRINT("\tTx Power Offset:%d\n", s32(offset) - (offset & 0x10 ? 32 : 0));
    const u32 windows = field_get(words, kBaWinSize);
    for (u32 tid = 0; tid < 8; tid += 2)
        PRINT("\tBA WinSize: TID %d - %d, TID %d - %d\n", tid, windows >> 3 * tid & 7, tid + 1,
              windows >> 3 * (tid + 1) & 7);
    PRINT("\tBA Enable:0x%x\n", field_get(words, kBaEnable));
    print_wtbl_fields(words, kCaps);
    print_wtbl_rates(words);
}

void dump_wtbl_base_info(VSMP_ADAPTER *pAd)
{
    PRINT("\tWTBL Basic Info:\n");
    PRINT("\t\tMemBaseAddr:0x%x\n", pAd->mac_ctrl.wtbl_base_addr);
    PRINT("\t\tEntrySize/Cnt:%d/%d\n", pAd->mac_ctrl.wtbl_entry_size, pAd->mac_ctrl.wtbl_entry_cnt);
}
