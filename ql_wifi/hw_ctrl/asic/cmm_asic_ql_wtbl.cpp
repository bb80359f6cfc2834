#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_wtbl.h"

#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/mac/wtbl.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/rxd.h"

namespace {

enum : u32 {
    REG_WTBL_CTRL = 0x23000,
    REG_WTBL_ADDR_DW0 = 0x23010,
    REG_WTBL_ADDR_DW1 = 0x23014,
    REG_WTBL_TX_CAP = 0x23020,
    REG_WTBL_RATES = 0x23024, // first of three words
    REG_WTBL_UPDATE = 0x23430,
};
constexpr u32 WTBL_CTRL_DW3_WRITE = 1u << 31;

enum : u32 { // REG_WTBL_UPDATE: commands for the entry whose WCID is in bits 0 to 7
    WTBL_APPLY_ADDR = 0x0800,
    WTBL_CLEAR_REST = 0x1000,
    WTBL_APPLY_RATES = 0x2000,
    WTBL_CLEAR_TX_COUNT = 0x4000,
    WTBL_CLEAR_RCPI = 0x8000,
    WTBL_BUSY = 1u << 31,
};
constexpr u32 IDLE_POLLS = 100, IDLE_POLL_US = 50;

enum : u32 { // bits in word 0 of a station table entry
    DW0_RC_A1 = 1 << 22,
    DW0_RKV = 1 << 26,
    DW0_RV = 1 << 28,
    DW0_RC_A2 = 1 << 29,
    DW0_MUAR_GROUP = 14 << 16,
};
enum : u32 { DW2_HT = 1 << 29, DW2_VHT = 1 << 30 };
enum : u32 { // bits in word 3 of a station table entry
    DW3_BA_FAIL = 1 << 12,
    DW3_RDG_BA = 1 << 14,
    DW3_RDG = 1 << 15,
    DW3_SPE_IDX = 0x1F << 16,
    DW3_SMPS = 1 << 23,
    DW3_PSM = 1 << 30,
};
enum : u32 { // bits in word 5 of a station table entry
    DW5_TX_POWER_OFFSET = 0x1F,
    DW5_CBRN = 7 << 5,
    DW5_SHORT_GI = 0xF << 8,
    DW5_FCAP = 3 << 12,
    DW5_LDPC = 1 << 14,
    DW5_VHT_LDPC = 1 << 15,
    DW5_QOS = 1 << 19,
    DW5_FROM_DS = 1 << 20,
};
constexpr u32 SPE_ALL = 0x18;

u32 dw_addr(const WTBL_ENTRY &entry, u32 dw) { return entry.wtbl_addr + 4 * dw; }

bool find_wtbl_entry(VSMP_ADAPTER *pAd, const char *caller, u8 wcid, WTBL_ENTRY *entry)
{
    if (ql_wtbl_get_entry234(pAd, wcid, entry))
        return true;
    LOG(LOG_HW, LOG_ERROR, "%s():Cannot found WTBL2/3/4 for WCID(%d)", caller, wcid);
    return false;
}

void send_wtbl_command_if_idle(VSMP_ADAPTER *pAd, u8 wcid, u32 command)
{
    if (IsQlAsicWtblIndirectAccessIdle(pAd))
        reg_write(pAd, REG_WTBL_UPDATE, wcid | command);
}

// Writes eight rate codes of 12 bits each, packed without gaps into three words.
void write_rate_table(VSMP_ADAPTER *pAd, const u32 rates[RATE_TABLE_SIZE])
{
    u32 words[3] = {};
    for (u32 i = 0; i < RATE_TABLE_SIZE; i++) {
        const u32 bit = 12 * i;
        const u64 code = u64(rates[i] & 0xFFF) << bit % 32;
        words[bit / 32] |= u32(code);
        if (code >> 32)
            words[bit / 32 + 1] |= u32(code >> 32);
    }
    for (u32 i = 0; i < 3; i++)
        reg_write(pAd, REG_WTBL_RATES + 4 * i, words[i]);
}

struct EntryWords {
    u32 dw0, dw2, dw3, tx_cap;
};

EntryWords make_wtbl_entry_words(const VSMP_ADAPTER *pAd, const WCID_TABLE_INFO &info)
{
    const u32 addr_high = info.Addr[4] | info.Addr[5] << 8;
    if (info.EntryKind == WCID_KIND_GROUP)
        return {.dw0 = DW0_MUAR_GROUP | addr_high, .tx_cap = (pAd->RxHdrTrans == 1) * DW5_FROM_DS};
    if (info.EntryKind == WCID_KIND_GROUP_OF_APCLI)
        return {.dw0 = DW0_RV | DW0_RC_A2 | DW0_MUAR_GROUP | addr_high};

    EntryWords words{.dw0 = DW0_RV | DW0_RC_A2 | (info.MacAddrIdx & 0x3Fu) << 16 | addr_high, .dw2 = DW2_HT};
    if (info.EntryKind == WCID_KIND_REPEATER || info.EntryKind == WCID_KIND_ROOT_AP)
        words.dw0 |= DW0_RC_A1;
    if (info.CipherSuit)
        words.dw0 |= DW0_RKV;

    words.dw2 |= (info.CipherSuit & 0xF) << 4 | info.PfmuIdx << 8 | (info.Aid & 0xFF) << 16;
    if (info.SupportVHT)
        words.dw2 |= DW2_VHT;

    constexpr u8 directions[] = {2, 1, 2, 0, 0, 2, 3}; // index: WCID_KIND_*; bit 0: FromDS, bit 1: ToDS
    if (info.EntryKind < std::size(directions))
        words.tx_cap |= directions[info.EntryKind] * DW5_FROM_DS;
    else
        LOG(LOG_HW, LOG_TRACE, "%s: Unknown entry type(%d) do not support header translation",
            "QlAsicUpdateRxWCIDTableByDriver", info.EntryKind);
    if (info.DisRxHdrTrans)
        words.tx_cap |= DW5_QOS;

    if (info.SupportHT) {
        words.tx_cap |= (info.MpduDensity & 7) << 16 | DW5_QOS;
        words.dw3 = (info.MaxRAmpduFactor & 7) << 24 | DW3_BA_FAIL;
        if (info.SupportRDG)
            words.dw3 |= DW3_RDG_BA | DW3_RDG;
        if (info.SmpsMode == 1)
            words.dw3 |= DW3_SMPS;
    }
    return words;
}

} // namespace

bool IsQlAsicWtblIndirectAccessIdle(VSMP_ADAPTER *pAd)
{
    u32 value = 0;
    for (u32 poll = 0; poll < IDLE_POLLS; poll++) {
        value = reg_read(pAd, REG_WTBL_UPDATE);
        if (!(value & WTBL_BUSY)) {
            LOG(LOG_HW, LOG_INFO, "%s(): WIUCR is idle!wiucr_val=0x%x", __func__, value);
            return true;
        }
    }
    LOG(LOG_HW, LOG_OFF, "%s(): WIUCR is busy!wiucr_val=0x%x", __func__, value);
    return false;
}

bool WtblWaitIdle(VSMP_ADAPTER *pAd)
{
    u32 value = 0;
    for (u32 poll = 0; poll < IDLE_POLLS; poll++) {
        value = reg_read(pAd, REG_WTBL_UPDATE);
        if (!(value & WTBL_BUSY))
            return true;
        os_usec_delay(IDLE_POLL_US);
    }
    LOG(LOG_HW, LOG_ERROR, "%s(): Previous update not applied by HW yet!(reg_val=0x%x)", __func__, value);
    return false;
}

void QlAsicWtblDwWrite(VSMP_ADAPTER *pAd, u32 entry_addr, u8 dw, u32 value)
{
    if (dw <= 1)
        LOG(LOG_HW, LOG_OFF, "%s(): Err!Please call QlAsicWtblWriteRxInfo() for this!", __func__);
    else
        reg_write(pAd, entry_addr + 4 * dw, value);
}

void wtbl_clear_counters(VSMP_ADAPTER *pAd, u8 wcid, u32 entry_addr)
{
    reg_write(pAd, entry_addr + 4 * 4, 0);
    send_wtbl_command_if_idle(pAd, wcid, WTBL_CLEAR_RCPI);
    send_wtbl_command_if_idle(pAd, wcid, WTBL_CLEAR_TX_COUNT);
    for (u32 dw = 30; dw <= 45; dw++)
        reg_write(pAd, entry_addr + 4 * dw, 0);
    send_wtbl_command_if_idle(pAd, wcid, WTBL_CLEAR_REST);
}

void wtbl_dw3_clear_bit30(VSMP_ADAPTER *pAd, u32 dw3_addr)
{
    reg_write(pAd, REG_WTBL_CTRL, WTBL_CTRL_DW3_WRITE);
    reg_update(pAd, dw3_addr, DW3_PSM, 0);
    reg_write(pAd, REG_WTBL_CTRL, 0);
}

void QlAsicTxCapAndRateTableUpdate(VSMP_ADAPTER *pAd, u8 wcid, const TX_CAP_INFO *cap, const u32 *rates,
                                   u8 spatial_extension)
{
    if (!WtblWaitIdle(pAd)) {
        LOG(LOG_HW, LOG_ERROR, "%s(): WaitIdle failed", __func__);
        return;
    }
    WTBL_ENTRY entry;
    if (!find_wtbl_entry(pAd, __func__, wcid, &entry))
        return;

    reg_update(pAd, dw_addr(entry, 3), DW3_SPE_IDX, spatial_extension ? SPE_ALL << 16 : 0);

    constexpr u8 fcap[] = {0, 1, 2, 3, 3};
    u32 tx_cap = reg_read(pAd, dw_addr(entry, 5)) & ~(0xE0000000 | DW5_TX_POWER_OFFSET);
    tx_cap = word_with_field(tx_cap, DW5_LDPC, cap->Ldpc & 1);
    tx_cap = word_with_field(tx_cap, DW5_VHT_LDPC, cap->Ldpc >> 1);
    tx_cap = word_with_field(tx_cap, DW5_FCAP, cap->Bw < std::size(fcap) ? fcap[cap->Bw] : 0);
    tx_cap = word_with_field(tx_cap, DW5_CBRN, 7);
    tx_cap = word_with_field(tx_cap, DW5_SHORT_GI, cap->ShortGi ? 0xF : 0);
    reg_write(pAd, REG_WTBL_TX_CAP, tx_cap);

    write_rate_table(pAd, rates);
    reg_write(pAd, REG_WTBL_UPDATE, entry.wtbl_idx | WTBL_APPLY_RATES | WTBL_CLEAR_TX_COUNT);
}

bool WtblTxRateCounterGet(VSMP_ADAPTER *pAd, u8 wcid, u32 *words)
{
    WTBL_ENTRY entry;
    if (!find_wtbl_entry(pAd, __func__, wcid, &entry))
        return false;
    for (u32 i = 0; i < 4; i++)
        words[i] = reg_read(pAd, dw_addr(entry, 14 + i));
    if (WtblWaitIdle(pAd))
        reg_write(pAd, REG_WTBL_UPDATE, entry.wtbl_idx | WTBL_CLEAR_TX_COUNT);
    return true;
}

void QlAsicTxCntUpdate(VSMP_ADAPTER *pAd, u8 wcid, TX_CNT_INFO *count)
{
    u32 words[4];
    if (!WtblTxRateCounterGet(pAd, wcid, words))
        return;
    count->TxCount = u16(words[2]) + u16(words[3]);
    count->TxFailCount = (words[2] >> 16) + (words[3] >> 16);
    for (u32 i = 0; i < 4; i++)
        count->RateCount[i] = u16(words[i / 2] >> 16 * (i % 2));
}

void QlRssiGet(VSMP_ADAPTER *pAd, u8 wcid, s8 *rssi)
{
    constexpr s8 no_valid_value = -127;
    WTBL_ENTRY entry;
    const bool found = find_wtbl_entry(pAd, __func__, wcid, &entry);
    const u32 rcpi = found ? reg_read(pAd, dw_addr(entry, 28)) : 0;
    for (u32 chain = 0; chain < 4; chain++) {
        const s32 dbm = rcpi_to_dbm(u8(rcpi >> 8 * chain));
        rssi[chain] = found && dbm <= 0 ? dbm : no_valid_value;
    }
}

void QlAsicRcpiReset(VSMP_ADAPTER *pAd, u8 wcid)
{
    if (WtblWaitIdle(pAd))
        reg_write(pAd, REG_WTBL_UPDATE, wcid | WTBL_CLEAR_RCPI);
}

u16 QlAsicGetTidSnByDriver(VSMP_ADAPTER *pAd, u8 wcid, u8 tid)
{
    WTBL_ENTRY entry;
    if (!find_wtbl_entry(pAd, __func__, wcid, &entry))
        return 0xFFFF;
    if (tid > 7) {
        LOG(LOG_HW, LOG_ERROR, "%s: Unknown TID=%x", __func__, tid);
        return 0;
    }
    // The sequence numbers have 12 bits each. They are packed without gaps from word 11 on.
    const u32 bit = 12 * tid, dw = 11 + bit / 32;
    u64 words = reg_read(pAd, dw_addr(entry, dw));
    if (bit % 32 > 20)
        words |= u64(reg_read(pAd, dw_addr(entry, dw + 1))) << 32;
    return words >> bit % 32 & 0xFFF;
}

void QlAsicGetTxTscByDriver(VSMP_ADAPTER *pAd, WDEV *wdev, u8 *tsc)
{
    const u8 wcid = wdev->bss_info_argument.BcMcWlanIdx;
    WTBL_ENTRY entry;
    if (!find_wtbl_entry(pAd, __func__, wcid, &entry))
        return;
    const u64 count = reg_read(pAd, dw_addr(entry, 9)) | u64(reg_read(pAd, dw_addr(entry, 10))) << 32;
    for (u32 i = 0; i < 6; i++)
        tsc[i] = u8(count >> 8 * i);
    LOG(LOG_HW, LOG_TRACE, "%s(): WCID(%d) TxTsc 0x%02x-0x%02x-0x%02x-0x%02x-0x%02x-0x%02x ", __func__, wcid, tsc[0],
        tsc[1], tsc[2], tsc[3], tsc[4], tsc[5]);
}

void QlAsicUpdateRxWCIDTable(VSMP_ADAPTER *pAd, WCID_TABLE_INFO info) { QlAsicUpdateRxWCIDTableByDriver(pAd, info); }

void QlAsicUpdateRxWCIDTableByDriver(VSMP_ADAPTER *pAd, WCID_TABLE_INFO info)
{
    const u8 wcid = u8(info.Wcid);
    WTBL_ENTRY entry;
    if (!find_wtbl_entry(pAd, __func__, wcid, &entry))
        return;
    LOG(LOG_HW, LOG_TRACE, "%s(): tb_entry->wtbl_idx/wtbl_addr=%d/0x%x", __func__, entry.wtbl_idx, entry.wtbl_addr);

    const EntryWords words = make_wtbl_entry_words(pAd, info);
    const u32 dw1 = info.Addr[0] | info.Addr[1] << 8 | info.Addr[2] << 16 | u32(info.Addr[3]) << 24;
    LOG(LOG_HW, LOG_TRACE, "%s(%d):Before Write to WTBL, dump raw data:0x%x, 0x%x, 0x%x, 0x%x, 0x%x, 0x%x", __func__,
        __LINE__, words.dw0, dw1, words.dw2, words.dw3, 0, words.tx_cap);
    wtbl_dw3_clear_bit30(pAd, dw_addr(entry, 3));
    LOG(LOG_HW, LOG_TRACE, "%s(%d):Write WTBL Addr:0x%x", __func__, __LINE__, entry.wtbl_addr);

    if (IsQlAsicWtblIndirectAccessIdle(pAd)) {
        reg_write(pAd, REG_WTBL_ADDR_DW0, words.dw0);
        reg_write(pAd, REG_WTBL_ADDR_DW1, dw1);
        reg_write(pAd, REG_WTBL_UPDATE, entry.wtbl_idx | WTBL_APPLY_ADDR);
    }
    QlAsicWtblDwWrite(pAd, entry.wtbl_addr, 2, words.dw2);
    QlAsicWtblDwWrite(pAd, entry.wtbl_addr, 3, words.dw3);
    if (IsQlAsicWtblIndirectAccessIdle(pAd)) {
        constexpr u32 no_rates[RATE_TABLE_SIZE] = {};
        reg_write(pAd, REG_WTBL_TX_CAP, words.tx_cap);
        write_rate_table(pAd, no_rates);
        reg_write(pAd, REG_WTBL_UPDATE, entry.wtbl_idx | WTBL_APPLY_RATES);
    }
    wtbl_clear_counters(pAd, entry.wtbl_idx, entry.wtbl_addr);

    u32 written[116 / 4];
    for (u32 dw = 0; dw < std::size(written); dw++)
        written[dw] = reg_read(pAd, dw_addr(entry, dw));
    hex_dump("After write, dump Raw WTBL Entry", written, sizeof(written));
}
