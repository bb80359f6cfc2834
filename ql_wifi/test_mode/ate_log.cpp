#include "ql_wifi/test_mode/ate_log.h"

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

namespace {

#define PRINT(...) LOG(LOG_BF, LOG_OFF, __VA_ARGS__)

void print_rx_vector_words(u32 idx, const ATE_LOG_ENTRY &entry)
{
    constexpr const char *lines[] = {"[RXVD1]%08x\n", "[RXVD2]%08x\n", "[RXVD3]%08x\n",
                                     "[RXVD4]%08x\n", "[RXVD5]%08x\n", "[RXVD6]%08x\n",
                                     "[RXVD7]%08x\n", "[RXVD8]%08x\n", "[RXVD9]%08x\n"};
    PRINT("%%[RXV DUMP START][%d]\n", idx);
    for (u32 i = 0; i < std::size(lines); i++)
        PRINT(lines[i], u32(entry.rxv[i]));
    PRINT("[RXV DUMP END]\n");
}

void print_radar_pulse(u32, const ATE_LOG_ENTRY &entry)
{
    const ATE_RDD_LOG &rdd = entry.rdd;
    if (!rdd.continued)
        PRINT("[RDD]0x%08x %08x\n", rdd.prefix, rdd.count);
    PRINT("[RDD]0x%08x %08x\n", u32(rdd.raw[0]), u32(rdd.raw[1]));
}

void print_recal_entry(u32, const ATE_LOG_ENTRY &entry)
{
    PRINT("[Recal][%08x][%08x]%08x\n", entry.re_cal.cal_id, entry.re_cal.value[0], entry.re_cal.value[1]);
}

struct LOG_KIND {
    u32 bit, type;
    u8 overwritable;
    const char *name;
    void (*print)(u32 idx, const ATE_LOG_ENTRY &);
};
// The logs with a buffer come first, because log_buffer_of() uses the index of a row as index of ATE_CTRL::LogCb.
constexpr LOG_KIND kKinds[] = {
    {ATE_LOG_RXV, ATE_LOG_TYPE_RXV, 1, "LOG", print_rx_vector_words},
    {ATE_LOG_RDD, ATE_LOG_TYPE_RDD, 0, "RDD", print_radar_pulse},
    {ATE_LOG_RE_CAL, ATE_LOG_TYPE_RE_CAL, 1, "RECAL", print_recal_entry},
    {ATE_LOG_RXINFO, ATE_LOG_TYPE_RXINFO},
    {ATE_LOG_TXDUMP, ATE_LOG_TYPE_TXDUMP},
    {ATE_LOG_TEST, ATE_LOG_TYPE_TEST},
};

const LOG_KIND *find_log_kind(u32 LOG_KIND::*field, u32 value)
{
    for (const LOG_KIND &kind : kKinds)
        if (kind.*field == value)
            return &kind;
    return nullptr;
}

// Returns null for a log that never has a buffer, because its lines are printed at once.
ATE_LOG_CB *log_buffer_of(VSMP_ADAPTER *pAd, const LOG_KIND &kind)
{
    return kind.print ? &pAd->ATECtrl.LogCb[&kind - kKinds] : nullptr;
}

bool allocate_log_buffer(ATE_LOG_CB *cb, u32 size)
{
    constexpr u32 most = 65535;
    if (!size || size > most)
        return false;
    auto *entries = static_cast<ATE_LOG_ENTRY *>(VsmpOsVmalloc(size * sizeof(ATE_LOG_ENTRY)));
    if (!entries) {
        LOG(LOG_BF, LOG_ERROR, "%s, Alcated memory fail! size %u\n", "QL_ATELogOnOff", size);
        return false;
    }
    os_zero_mem(entries, size * sizeof(ATE_LOG_ENTRY));
    BhLock guard{cb->lock};
    cb->len = size;
    cb->dump_pos = cb->dump_started = cb->is_dumping = 0;
    cb->entry = entries;
    LOG(LOG_BF, LOG_TRACE, "%s-v4, init log cb size %u, log_cb->len:%u\n", "QL_ATELogOnOff", size, cb->len);
    return true;
}

void reset_log_position(ATE_LOG_CB *cb, const LOG_KIND &kind)
{
    BhLock guard{cb->lock};
    cb->overwritable = kind.overwritable;
    cb->is_overwritten = 0;
    cb->idx = 0;
}

bool is_at_last_log_slot(const ATE_LOG_CB &cb) { return cb.idx + 1 == cb.len; }

bool has_log_room(const ATE_LOG_CB &cb) { return cb.entry && (!is_at_last_log_slot(cb) || cb.overwritable); }

// on = 1: marks the log as being printed, so that QL_ATEInsertLog() refuses new entries. Returns false if the log was
// already marked. on = 0: removes the mark.
bool try_set_log_dumping(ATE_LOG_CB *cb, u8 on)
{
    BhLock guard{cb->lock};
    if (on && cb->is_dumping)
        return false;
    cb->is_dumping = on;
    return true;
}

// Prints the entries that were not printed yet, beginning with the oldest. If SegmentedLogDump is set, a call stops
// after 1724 entries, and the next call prints the following entries.
void print_new_log_entries(const VSMP_ADAPTER *pAd, ATE_LOG_CB *cb, const LOG_KIND &kind)
{
    constexpr u32 piece = 1724;
    u32 at = cb->is_overwritten ? cb->idx : pAd->SegmentedLogDump ? cb->dump_pos : 0;
    LOG(LOG_BF, LOG_TRACE, "%s, idx:%d, log_type:%08x, log_cb->idx:%d\n", "QL_ATEDumpLog", at, kind.type, cb->idx);
    if (at == 0) {
        PRINT("[%s DUMP START]\n", kind.name);
        cb->dump_started = 1;
    }
    u32 printed = 0;
    do {
        ATE_LOG_ENTRY &entry = cb->entry[at];
        if (entry.un_dumped) {
            kind.print(at, entry);
            entry.un_dumped = 0;
            printed++;
        }
        at = (at + 1) % cb->len;
        if (printed >= piece && pAd->SegmentedLogDump && at != cb->idx) {
            cb->dump_pos = at;
            return;
        }
    } while (at != cb->idx);
    if (cb->dump_started)
        PRINT("[%s DUMP END]\n", kind.name);
    cb->dump_started = 0;
}

} // namespace

void QL_ATEInsertLog(VSMP_ADAPTER *pAd, const void *data, u32 log_type, u32 length)
{
    const LOG_KIND *kind = find_log_kind(&LOG_KIND::bit, log_type);
    ATE_LOG_CB *cb = kind ? log_buffer_of(pAd, *kind) : nullptr;
    if (!cb) {
        LOG(LOG_BF, LOG_ERROR, "%s, Unknown log type %08x\n", __func__, log_type);
        return;
    }
    BhLock guard{cb->lock};
    if (cb->is_dumping) {
        LOG(LOG_BF, LOG_WARN, "%s():Log dumping\n", __func__);
        return;
    }
    if (!has_log_room(*cb) || !data || length > sizeof cb->entry->rxv) {
        LOG(LOG_BF, LOG_ERROR, "[WARN]%s():idx:%x, overwritable:%x, log_type:%08x\n", __func__, cb->idx,
            cb->overwritable, log_type);
        return;
    }
    if (is_at_last_log_slot(*cb))
        cb->is_overwritten = 1;
    ATE_LOG_ENTRY &entry = cb->entry[cb->idx];
    entry.log_type = log_type;
    entry.un_dumped = 1;
    os_move_mem(&entry.rxv, data, length);
    cb->idx = (cb->idx + 1) % cb->len;
    LOG(LOG_BF, LOG_LOUD, "%s, idx:%d, log_cb->idx:%d, log_type:%08x\n", __func__, &entry - cb->entry, cb->idx,
        log_type);
}

bool QL_ATELogOnOff(VSMP_ADAPTER *pAd, u32 type, u32 control, u32 size)
{
    const LOG_KIND *kind = find_log_kind(&LOG_KIND::type, type);
    if (!kind) {
        LOG(LOG_BF, LOG_ERROR, "%s log type %d not supported\n", __func__, type);
        return false;
    }
    ATE_CTRL &ate = pAd->ATECtrl;
    ATE_LOG_CB *cb = log_buffer_of(pAd, *kind);
    switch (control) {
    case ATE_LOG_ON:
        if (cb && !cb->entry && !allocate_log_buffer(cb, size)) {
            LOG(LOG_BF, LOG_ERROR, "%s log type %d init logCB fail\n", __func__, type);
            return false;
        }
        if (cb)
            reset_log_position(cb, *kind);
        ate.en_log |= kind->bit;
        break;
    case ATE_LOG_OFF:
        ate.en_log &= ~kind->bit;
        break;
    case ATE_LOG_DUMP:
        if (cb && !QL_ATEDumpLog(pAd, type)) {
            LOG(LOG_BF, LOG_ERROR, "%s log type %d init logCB fail\n", __func__, type);
            return false;
        }
        return true;
    default:
        LOG(LOG_BF, LOG_ERROR, "%s log ctrl %d not supported\n", __func__, control);
        return false;
    }
    if (cb && pAd->SegmentedLogDump)
        cb->dump_pos = 0;
    return true;
}

bool QL_ATEDumpLog(VSMP_ADAPTER *pAd, u32 type)
{
    const LOG_KIND *kind = find_log_kind(&LOG_KIND::type, type);
    ATE_LOG_CB *cb = kind ? log_buffer_of(pAd, *kind) : nullptr;
    if (!cb) {
        LOG(LOG_BF, LOG_ERROR, "%s, Unknown log type %08x\n", __func__, type);
        return false;
    }
    if (!cb->entry || !try_set_log_dumping(cb, TRUE))
        return false;
    print_new_log_entries(pAd, cb, *kind);
    try_set_log_dumping(cb, FALSE);
    return true;
}

void QL_ATEReleaseLogDump(VSMP_ADAPTER *pAd)
{
    ATE_CTRL &ate = pAd->ATECtrl;
    ate.en_log = 0;
    for (ATE_LOG_CB &cb : ate.LogCb) {
        ATE_LOG_ENTRY *entries;
        {
            BhLock guard{cb.lock};
            entries = cb.entry;
            cb.entry = nullptr;
            cb.idx = cb.len = 0;
        }
        LOG(LOG_BF, LOG_TRACE, "%s, release log cb type %d\n", __func__, &cb - ate.LogCb + 1);
        if (entries)
            VsmpOsVfree(entries);
    }
}
