#include "ql_wifi/mac/tx_status.h"

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

namespace {

namespace txs { // fields of TXS_ENTRY in format 0
constexpr HwField TxRate{0, 0x00000FFF}, FixRate{0, 0x00001000}, TXSFM{0, 0x00002000};
constexpr HwField TXS2M{0, 0x00004000}, TXS2H{0, 0x00008000};
constexpr HwField ME{0, 0x00010000}, RE{0, 0x00020000}, LE{0, 0x00040000}, BE{0, 0x00080000};
constexpr HwField TxOPLimitErr{0, 0x00100000}, PS{0, 0x00200000}, BAFail{0, 0x00400000};
constexpr HwField Trouble{0, 0x007F0000}; // any of the bits ME to BAFail
constexpr HwField Pid{0, 0xFF000000};
constexpr HwField TxPwrdBm{1, 0x0000007F}, FinalMPDU{1, 0x00000080}, AMPDU{1, 0x00000100}, Tid{1, 0x00000E00};
constexpr HwField ETxBF{1, 0x00001000}, ITxBf{1, 0x00002000}, BW{1, 0x0000C000}, AntId{1, 0xFFF00000};
constexpr HwField TxDelay{2, 0x0000FFFF}, RxVSeqNum{2, 0x00FF0000}, WlanIdx{2, 0xFF000000};
constexpr HwField SN{3, 0x00000FFF}, MpduTxCnt{3, 0x1F000000}, LastTxRateIdx{3, 0xE0000000};
} // namespace txs

// Identifies a registered handler: by packet ID, or by type and subtype of the frame.
struct Key {
    u8 kind;
    u8 pkt_pid, type, subtype;
    u8 format;

    bool operator==(const TXS_TYPE &entry) const
    {
        if (entry.Format != format)
            return false;
        return kind == TXS_PER_PKT ? entry.PktPID == pkt_pid : entry.PktType == type && entry.PktSubType == subtype;
    }
    ListLink *list(VSMP_ADAPTER *pAd) const // returns null if there is no list for this frame type
    {
        if (kind == TXS_PER_PKT)
            return &pAd->TxSTypePerPkt[pkt_pid % TXS_PID_LISTS];
        return type < TXS_FRAME_TYPES ? &pAd->TxSTypePerPktType[type][subtype % TXS_SUBTYPE_LISTS] : nullptr;
    }
    SpinLock &lock(VSMP_ADAPTER *pAd) const
    {
        return kind == TXS_PER_PKT ? pAd->TxSTypePerPktLock : pAd->TxSTypePerPktTypeLock;
    }
};

constexpr Key packet_id_key(u8 pkt_pid, u8 format)
{
    return {.kind = TXS_PER_PKT, .pkt_pid = pkt_pid, .format = format};
}
constexpr Key frame_type_key(u8 type, u8 subtype, u8 format)
{
    return {.kind = TXS_PER_PKT_TYPE, .type = type, .subtype = subtype, .format = format};
}

TXS_TYPE *find_txs_registration(VSMP_ADAPTER *pAd, const Key &key) // the caller holds key.lock()
{
    ListLink *list = key.list(pAd);
    if (!list)
        return nullptr;
    for (TXS_TYPE &entry : ListEach<&TXS_TYPE::list>(list)) {
        if (key == entry)
            return &entry;
    }
    return nullptr;
}

bool remove_txs_registration(VSMP_ADAPTER *pAd, const Key &key)
{
    TXS_TYPE *entry;
    {
        BhLock guard{key.lock(pAd)};
        entry = find_txs_registration(pAd, key);
        if (!entry)
            return false;
        list_del(&entry->list);
    }
    os_free_mem(entry);
    return true;
}

void free_txs_registrations(SpinLock &lock, ListLink *list)
{
    BhLock guard{lock};
    for (TXS_TYPE &entry : ListEach<&TXS_TYPE::list>(list)) {
        list_del(&entry.list);
        os_free_mem(&entry);
    }
}

void assign_bit(u32 *word, u32 bit, bool on) { *word = (*word & ~(1u << bit)) | u32(on) << bit; }

void set_txs_control(TXS_CTL *ctl, u32 bit, TXS_TYPE *entry, u8 to_mcu, u8 to_host, u32 dump, s32 dump_count)
{
    assign_bit(&ctl->to_mcu, bit, to_mcu);
    assign_bit(&ctl->to_host, bit, to_host);
    assign_bit(&ctl->format1, bit, entry->Format == 1);
    entry->dump = dump;
    entry->dump_count = dump_count;
}

} // namespace

void InitTxSTypeTable(VSMP_ADAPTER *pAd)
{
    LOG(LOG_TX, LOG_OFF, "%s %d\n", __func__, __LINE__);
    {
        BhLock guard{pAd->TxSTypePerPktLock};
        for (ListLink &list : pAd->TxSTypePerPkt)
            list_init(&list);
    }
    {
        BhLock guard{pAd->TxSTypePerPktTypeLock};
        for (auto &lists : pAd->TxSTypePerPktType)
            for (ListLink &list : lists)
                list_init(&list);
    }
    os_zero_mem(pAd->TxSStatus, sizeof(pAd->TxSStatus));
}

void InitTxSCommonCallBack(VSMP_ADAPTER *) {} // the driver itself registers no handlers

void ExitTxSTypeTable(VSMP_ADAPTER *pAd)
{
    for (ListLink &list : pAd->TxSTypePerPkt)
        free_txs_registrations(pAd->TxSTypePerPktLock, &list);
    for (auto &lists : pAd->TxSTypePerPktType)
        for (ListLink &list : lists)
            free_txs_registrations(pAd->TxSTypePerPktTypeLock, &list);
}

// Does nothing, because handlers can be registered only for frame types.
void AddTxSTypePerPkt(VSMP_ADAPTER *, u8, u8, TxsHandler) {}

bool AddTxSTypePerPktType(VSMP_ADAPTER *pAd, u8 type, u8 subtype, u8 format, TxsHandler handler)
{
    const Key key = frame_type_key(type, subtype, format);
    if (!key.list(pAd))
        return false;
    auto *entry = os_alloc_zeroed<TXS_TYPE>(pAd);
    if (!entry) {
        LOG(LOG_TX, LOG_ERROR, "can not allocate TxS Type\n");
        return false;
    }
    entry->kind = TXS_PER_PKT_TYPE;
    entry->PktType = type;
    entry->PktSubType = subtype;
    entry->Format = format;
    entry->handler = handler;
    {
        BhLock guard{key.lock(pAd)};
        if (!find_txs_registration(pAd, key)) {
            list_append(key.list(pAd), &entry->list);
            return true;
        }
    }
    LOG(LOG_TX, LOG_ERROR, "%s: already registered TxSType (PktType = %d, PktSubType = %d, Format = %d\n", __func__,
        type, subtype, format);
    os_free_mem(entry);
    return false;
}

bool RemoveTxSTypePerPkt(VSMP_ADAPTER *pAd, u8 pkt_pid, u8 format)
{
    return remove_txs_registration(pAd, packet_id_key(pkt_pid, format));
}

bool RemoveTxSTypePerPktType(VSMP_ADAPTER *pAd, u8 type, u8 subtype, u8 format)
{
    return remove_txs_registration(pAd, frame_type_key(type, subtype, format));
}

bool TxSTypeCtlPerPkt(VSMP_ADAPTER *pAd, u8 pkt_pid, u8 format, u8 to_mcu, u8 to_host, u32 dump, s32 dump_count)
{
    const Key key = packet_id_key(pkt_pid, format);
    BhLock guard{key.lock(pAd)};
    TXS_TYPE *entry = pkt_pid < TXS_CTL_PIDS ? find_txs_registration(pAd, key) : nullptr;
    if (!entry) {
        LOG(LOG_TX, LOG_ERROR, "%s: can not find TxSType(PktPID = %d, Format = %d)\n", __func__, pkt_pid, format);
        return false;
    }
    set_txs_control(&pAd->TxSCtlPerPkt, pkt_pid, entry, to_mcu, to_host, dump, dump_count);
    return true;
}

bool TxSTypeCtlPerPktType(VSMP_ADAPTER *pAd, u8 type, u8 subtype, u8 wcid, u8 format, u8 to_mcu, u8 to_host, u32 dump,
                          s32 dump_count)
{
    const Key key = frame_type_key(type, subtype, format);
    BhLock guard{key.lock(pAd)};
    TXS_TYPE *entry = subtype < 32 ? find_txs_registration(pAd, key) : nullptr;
    if (!entry) {
        LOG(LOG_TX, LOG_ERROR, "%s: can not find TxSType(PktType = %d, PktSubType = %d, Format = %d)\n", __func__, type,
            subtype, format);
        return false;
    }
    set_txs_control(&pAd->TxSCtlPerPktType[type], subtype, entry, to_mcu, to_host, dump, dump_count);
    if (wcid < MAX_LEN_OF_MAC_TABLE)
        OS_SET_BIT(wcid, pAd->TxSCtlPerWcid);
    else
        os_fill_mem(pAd->TxSCtlPerWcid, sizeof(pAd->TxSCtlPerWcid), 0xFF);
    return true;
}

u8 AddTxSStatus(VSMP_ADAPTER *pAd, u8 kind, u8 pkt_pid, u8 type, u8 subtype, u16 tx_rate, u32 priv)
{
    for (u8 pid = 0; pid < TXS_STATUS_NUM; pid++) {
        TXS_STATUS &status = pAd->TxSStatus[pid];
        if (status.in_use)
            continue;
        status = {.pid = pid,
                  .in_use = 1,
                  .kind = kind,
                  .PktPID = pkt_pid,
                  .PktType = type,
                  .PktSubType = subtype,
                  .tx_rate = tx_rate,
                  .priv = priv};
        pAd->TxSLastPid = pid;
        return pid;
    }
    pAd->TxSNoPidCnt++;
    LOG(LOG_TX, LOG_OFF, "%s():Cannot get empty TxSPid, use default(%d)\n", __func__, TXS_PID_DEFAULT);
    return TXS_PID_DEFAULT;
}

TXS_STATUS RemoveTxSStatus(VSMP_ADAPTER *pAd, u8 pid)
{
    if (pid >= TXS_STATUS_NUM)
        return {};
    const TXS_STATUS status = pAd->TxSStatus[pid];
    pAd->TxSStatus[pid].in_use = 0;
    return status;
}

bool ParseTxSPacket(VSMP_ADAPTER *pAd, u8, u8 format, const TXS_ENTRY *entry)
{
    if (format != 0 || !field_get(entry->word, txs::Trouble))
        return true;
    DumpTxSFormat(pAd, format, entry);
    return false;
}

void DumpTxSFormat(VSMP_ADAPTER *, u8 format, const TXS_ENTRY *entry)
{
    const auto get = [entry](HwField field) { return field_get(entry->word, field); };
    if (format == 1) {
        LOG(LOG_TX, LOG_TRACE, "\tType=Noisy/RCPI Mode\n");
        return;
    }
    if (format != 0) {
        LOG(LOG_TX, LOG_ERROR, "%s: Unknown TxSFormat(%d)\n", __func__, format);
        return;
    }
    LOG(LOG_TX, LOG_TRACE, "\tType=TimeStamp/FrontTime Mode\n");
    LOG(LOG_TX, LOG_TRACE, "\t\tTXSFM=%d, TXS2M/H=%d/%d, FixRate=%d, TxRate/BW=0x%x/%d\n", get(txs::TXSFM),
        get(txs::TXS2M), get(txs::TXS2H), get(txs::FixRate), get(txs::TxRate), get(txs::BW));
    LOG(LOG_TX, LOG_TRACE, "\t\tME/RE/LE/BE/TxOPLimitErr/BA-Fail=%d/%d/%d/%d/%d/%d, PS=%d, Pid=%d\n", get(txs::ME),
        get(txs::RE), get(txs::LE), get(txs::BE), get(txs::TxOPLimitErr), get(txs::BAFail), get(txs::PS),
        get(txs::Pid));
    LOG(LOG_TX, LOG_TRACE, "\t\tTid=%d, AntId=%d, ETxBF/ITxBf=%d/%d\n", get(txs::Tid), get(txs::AntId), get(txs::ETxBF),
        get(txs::ITxBf));
    LOG(LOG_TX, LOG_TRACE, "\t\tTxPwrdBm=0x%x, FinalMPDU=0x%x, AMPDU=0x%x\n", get(txs::TxPwrdBm), get(txs::FinalMPDU),
        get(txs::AMPDU));
    LOG(LOG_TX, LOG_TRACE, "\t\tTxDelay=0x%x, RxVSeqNum=0x%x, Wlan Idx=0x%x\n", get(txs::TxDelay), get(txs::RxVSeqNum),
        get(txs::WlanIdx));
    LOG(LOG_TX, LOG_TRACE, "\t\tSN=0x%x, MPDU TxCnt=%d, LastTxRateIdx=%d\n", get(txs::SN), get(txs::MpduTxCnt),
        get(txs::LastTxRateIdx));
}
