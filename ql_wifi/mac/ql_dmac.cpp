#include "ql_wifi/mac/ql_dmac.h"

#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/mac/tx_rate.h"
#include "ql_wifi/mac/tx_status.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/ate.h"

#include <algorithm>

namespace {

constexpr u32 WLAN_IDX_NUM = 128;
constexpr u8 BW_IS_SET = 0x4;
constexpr u8 RETRIES = 7, RETRIES_BCN = 31;
constexpr u16 ETHER_TYPE_MIN = 1501; // smaller values are a length
constexpr u8 SUBTYPE_BEACON = 8;

// A descriptor that is being filled in. It consists of plain integers, which the compiler can keep in registers.
struct Words {
    u32 word[8];

    void set(HwField field, u32 value) { field_set(word, field, value); }
    void store(TMAC_TXD *txd, u32 num = 8) const
    {
        for (u32 i = 0; i < num; i++)
            txd->word[i] = word[i];
    }
};

Status reject_invalid_wlan_idx(VSMP_ADAPTER *pAd, const TMAC_TXD *txd, u8 wlan_idx, u32 level)
{
    pAd->WrongWlanIdxNum++;
    LOG(LOG_HIF, level, "wrong wlan index = %d\n", wlan_idx);
    dump_stack();
    dump_tmac_info(pAd, txd);
    return STATUS_FAIL;
}

u8 hw_queue(u8 wmm_set, u8 que_idx)
{
    constexpr u8 category[WMM_QUE_NUM] = {1, 0, 2, 3}; // hardware numbers of QID_BE, QID_BK, QID_VI and QID_VO
    return que_idx < WMM_QUE_NUM ? u8(WMM_QUE_NUM * wmm_set + category[que_idx]) : que_idx;
}

// Returns the index of the own MAC address with which a frame is sent. A frame to a root access point has the address
// of the client link or of its repeater client.
u8 own_mac_idx_of(const TR_ENTRY &tr, const MAC_TABLE_ENTRY &entry, u8 otherwise)
{
    if (is_root_ap(&entry))
        return tr.OmacIdx;
    return entry.wdev ? entry.wdev->OmacIdx : otherwise;
}

struct Rate {
    u8 mode, mcs, nsts, stbc, preamble, bw, ldpc, short_gi;
};

void set_txd_rate(Words &txd, const Rate &rate)
{
    txd.set(txd::bw, rate.bw | BW_IS_SET);
    txd.set(txd::ldpc, rate.ldpc);
    txd.set(txd::GI, rate.short_gi);
    txd.set(txd::tx_rate, tx_rate_to_tmi_rate(rate.mode, rate.mcs, rate.nsts, rate.stbc, rate.preamble));
}

void set_fid_frame_type(Words &txd, u8 type, u8 sub_type)
{
    txd.set(txd::fid_sub_type, sub_type);
    txd.set(txd::fid_frm_type, type);
}

// --- management frames -----------------------------------------------------------------------------------

// Returns the MCS for a management frame. For a station in static SM power save, the MCS is limited to one spatial
// stream.
u8 mcs_for_sm_power_save(const VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, TX_RATE_WORD rate)
{
    constexpr u8 mmps_static = 0;
    if (!entry || !entry->InUse || entry->MmpsMode != mmps_static || !pAd->CommonCfg.HtMimoPs || ate_running(pAd))
        return rate.MCS;
    if (rate.MODE < MODE_HTMIX || rate.MODE > MODE_VHT)
        return rate.MCS;
    return std::min<u8>(rate.MCS, entry->HTPhyMode.MODE == MODE_VHT ? 9 : 7);
}

bool needs_timing_report(const VSMP_ADAPTER *pAd, const MGMT_TX_INFO *info)
{
    const TMR_CTRL *tmr = pAd->pTmrCtrlStruct;
    return tmr && tmr->role == TMR_INITIATOR && ((info->ack_req && !info->bm) || info->tmr_req);
}

Rate mgmt_rate(const VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, const MGMT_TX_INFO *info, TX_RATE_WORD rate)
{
    const bool legacy = rate.MODE == MODE_CCK || rate.MODE == MODE_OFDM;
    return {.mode = u8(rate.MODE),
            .mcs = mcs_for_sm_power_save(pAd, entry, rate),
            .nsts = 1,
            .stbc = u8(rate.STBC),
            .preamble = rate.MODE == MODE_CCK ? info->preamble : u8(1),
            .bw = legacy ? u8(BW_20) : u8(rate.BW),
            .ldpc = u8(rate.ldpc),
            .short_gi = u8(rate.ShortGI)};
}

// --- data frames -----------------------------------------------------------------------------------------

u8 hdr_info_802_3(const TX_BLK *pTxBlk)
{
    const PacketControlBlock &marks = packet_control_block(pTxBlk->cur_pkt);
    u8 info = HDR_INFO_RMVL;
    if (pTxBlk->blk_flags & TXBLK_F_MORE_DATA)
        info |= HDR_INFO_MRD;
    if (pTxBlk->blk_flags & TXBLK_F_EOSP)
        info |= HDR_INFO_EOSP;
    if (marks.kind & PKT_KIND_VLAN)
        info |= HDR_INFO_VLAN;
    // HDR_INFO_ETYP: an EtherType follows the MAC addresses. In a frame with LLC/SNAP, a length follows them instead,
    // and marks.ether_type contains the type behind LLC/SNAP.
    if (!(marks.kind & PKT_KIND_LLC_SNAP) && (marks.ether_type[0] | marks.ether_type[1] << 8) >= ETHER_TYPE_MIN)
        info |= HDR_INFO_ETYP;
    return info;
}

void set_data_hdr_format(Words &txd, const TX_BLK *pTxBlk)
{
    if (pTxBlk->blk_flags & TXBLK_F_HDR_TRANS) {
        txd.set(txd::HdrFmt, HDR_FMT_NON_80211);
        txd.set(txd::HdrInfo, hdr_info_802_3(pTxBlk));
        txd.set(txd::HdrPad, pTxBlk->HdrPadLen ? HDR_PAD_BYTES | HDR_PAD_MODE : 0);
        return;
    }
    ASSERT_TEXT((pTxBlk->wifi_hdr_len & 1) == 0, "(((pTxBlk->wifi_hdr_len) & 1) == 0)");
    txd.set(txd::HdrFmt, HDR_FMT_NORMAL_80211);
    txd.set(txd::HdrInfo, pTxBlk->wifi_hdr_len / 2);
    txd.set(txd::HdrPad, pTxBlk->HdrPadLen ? HDR_PAD_BYTES : 0);
    txd.set(txd::TID, pTxBlk->UserPriority);
}

u8 data_own_mac_idx(const VSMP_ADAPTER *pAd, const TX_BLK *pTxBlk)
{
    const MAC_TABLE_ENTRY *entry = pTxBlk->pMacEntry;
    if (entry && pTxBlk->TR_Entry)
        return own_mac_idx_of(*pTxBlk->TR_Entry, *entry, 0);
    const WDEV *wdev = entry ? entry->wdev : wdev_at(pAd, pTxBlk->wdev_idx);
    return wdev ? wdev->OmacIdx : 0;
}

Rate data_frame_rate(const VSMP_ADAPTER *pAd, const TX_RATE_WORD *setting)
{
    const TX_RATE_WORD rate = setting ? *setting : TX_RATE_WORD{};
    const u8 nss = rate.MODE == MODE_VHT ? (rate.MCS >> 4) + 1 : 1;
    // "McastMcs" also accepts MCS 8 to 11 for CCK. These are the same rates as MCS 0 to 3.
    const u8 mcs = rate.MODE == MODE_CCK ? rate.MCS & 3 : rate.MCS;
    // 1 Mbit/s (MCS 0) has no short preamble. The rate codes with a short preamble therefore begin at 2 Mbit/s.
    const bool short_preamble =
        rate.MODE == MODE_CCK && mcs > 0 && flags_any(&pAd->OpStatusFlags, OP_STATUS_SHORT_PREAMBLE);
    return {.mode = u8(rate.MODE),
            .mcs = short_preamble ? u8(mcs - 1) : mcs,
            .nsts = get_nsts_by_mcs(rate.MODE, rate.MCS, rate.STBC, nss),
            .stbc = u8(rate.STBC),
            .preamble = !short_preamble,
            .bw = rate.MODE < MODE_HTMIX ? u8(BW_20) : u8(rate.BW),
            .ldpc = u8(rate.ldpc),
            .short_gi = u8(rate.ShortGI)};
}

void set_tx_status_bits(Words &txd, const TXS_CTL &ctl, u32 bit)
{
    txd.set(txd::tx_status_fmt, ctl.format1 >> bit);
    txd.set(txd::tx_status_2_mcu, ctl.to_mcu >> bit);
    txd.set(txd::tx_status_2_host, ctl.to_host >> bit);
}

// Requests a TX status report if reports are switched on for the frame's packet ID, or for its station and frame type.
// No code of the driver switches them on yet.
void request_tx_status_if_registered(VSMP_ADAPTER *pAd, Words &txd, const TX_BLK *pTxBlk, u8 wcid)
{
    const u8 pid = pTxBlk->txs_pid, type = pTxBlk->frame_type, subtype = pTxBlk->frame_subtype;
    txd.set(txd::pid, pid);

    u8 kind = TXS_PER_PKT;
    if (pid && pid < TXS_CTL_PIDS) {
        set_tx_status_bits(txd, pAd->TxSCtlPerPkt, pid);
    } else if (!pid && OS_TEST_BIT(wcid, pAd->TxSCtlPerWcid) && type < TXS_FRAME_TYPES) {
        set_tx_status_bits(txd, pAd->TxSCtlPerPktType[type], subtype & 0xF);
        kind = TXS_PER_PKT_TYPE;
    }
    if (!field_get(txd.word, txd::tx_status_2_host))
        return;
    const u16 rate = pTxBlk->pTxRate ? rate_bits(*pTxBlk->pTxRate) : 0;
    txd.set(txd::pid, AddTxSStatus(pAd, kind, pid, type, subtype, rate, pTxBlk->txs_priv));
}

u32 tx_byte_count_with_txd(const TX_BLK *pTxBlk)
{
    return TXD_LEN + pTxBlk->MpduHeaderLen + pTxBlk->HdrPadLen + pTxBlk->SrcBufLen;
}

// --- test frames -----------------------------------------------------------------------------------------

u8 queue_of_test_frame(const TEST_TX_INFO *info)
{
    if (info->WmmSet < WMM_SET_NUM && info->QueIdx < WMM_QUE_NUM)
        return hw_queue(info->WmmSet, info->QueIdx);
    LOG(LOG_HIF, LOG_TRACE, "%s(): Non-WMM Q, TxInfo->WmmSet/QueIdx(%d/%d)!\n", "QlWriteTMacInfo", info->WmmSet,
        info->QueIdx);
    return info->QueIdx;
}

void set_test_hdr_format(Words &txd, const TEST_TX_INFO *info)
{
    if (info->Is8023) {
        txd.set(txd::HdrFmt, HDR_FMT_NON_80211);
        txd.set(txd::HdrInfo, (info->MoreData ? HDR_INFO_MRD : 0) | (info->Eosp ? HDR_INFO_EOSP : 0) | HDR_INFO_RMVL |
                                  (info->Vlan ? HDR_INFO_VLAN : 0) | (info->EtherType ? HDR_INFO_ETYP : 0));
        if (info->HdrPad)
            txd.set(txd::HdrPad, info->HdrPad | HDR_PAD_MODE);
        return;
    }
    ASSERT_TEXT((info->WifiHdrLen & 1) == 0, "(((TxInfo->WifiHdrLen) & 1) == 0)");
    txd.set(txd::HdrFmt, HDR_FMT_NORMAL_80211);
    txd.set(txd::HdrInfo, info->WifiHdrLen / 2);
    if (info->HdrPad)
        txd.set(txd::HdrPad, info->HdrPad);
}

void set_test_frame_fields(Words &txd, const TEST_TX_INFO *info)
{
    txd.set(txd::max_tx_time, info->RemainTxTime);
    txd.set(txd::bc_mc_pkt, info->BmcPkt);
    txd.set(txd::fix_rate, info->FixRate);
    txd.set(txd::sub_type, info->SubType);
    txd.set(txd::frm_type, info->Type);
    txd.set(txd::FRAG, info->FragPos);
    txd.set(txd::timing_measure, info->TimingMeasure);
    txd.set(txd::ba_disable, info->BaDisable);
    txd.set(txd::pwr_offset, info->PowerOffset);
    txd.set(txd::remain_tx_cnt, info->RemainTxCnt);
    txd.set(txd::sn, info->Sn);
    txd.set(txd::NoAck, !info->NeedAck);
    txd.set(txd::PF, info->Protect != 0);
    txd.set(txd::pid, info->Pid);
    txd.set(txd::tx_status_fmt, info->TxSFmt);
    txd.set(txd::tx_status_2_host, info->TxS2Host);
    txd.set(txd::tx_status_2_mcu, info->TxS2Mcu);
    txd.set(txd::pwr_mgmt, 1);
    if (info->Is8023) {
        txd.set(txd::HE, 0);
        txd.set(txd::da_select, 0);
    }
    if (!info->FixRate)
        return;
    const u8 nss = info->VhtNss ? info->VhtNss : u8(1);
    set_txd_rate(txd, {.mode = info->PhyMode,
                       .mcs = info->Mcs,
                       .nsts = get_nsts_by_mcs(info->PhyMode, info->Mcs, info->Stbc, nss),
                       .stbc = info->Stbc,
                       .preamble = info->Preamble,
                       .bw = info->BandWidth,
                       .ldpc = info->Ldpc,
                       .short_gi = info->ShortGI});
    txd.set(txd::dyn_bw, 0);
    txd.set(txd::fix_rate_mode, 0);
    txd.set(txd::TxBF, info->ItxBFEnable || info->EtxBFEnable);
    txd.set(txd::ant_id, info->AntPri);
}

} // namespace

// --- writers ---------------------------------------------------------------------------------------------

Status write_tmac_info(VSMP_ADAPTER *pAd, TMAC_TXD *out, const MGMT_TX_INFO *info, TX_RATE_WORD rate)
{
    const MAC_TABLE_ENTRY *entry = info->wcid < HcGetMaxStaNum(pAd) ? &pAd->MacTab.Content[info->wcid] : nullptr;
    u8 wlan_idx = info->wcid;
    if (info->prot == PROT_GROUP_MGMT && entry && entry->wdev)
        wlan_idx = entry->wdev->bss_info_argument.BcMcWlanIdx;
    if (wlan_idx >= WLAN_IDX_NUM)
        return reject_invalid_wlan_idx(pAd, out, wlan_idx, LOG_ERROR);

    Words txd{};
    const u8 queue = hw_queue(info->wmm_set, info->q_idx);
    LOG(LOG_HIF, LOG_INFO, "%s(%d): TxBlk->wmm_set= %d, QID = %d\n", __func__, __LINE__, info->wmm_set, queue);
    txd.set(txd::QueID, queue);
    txd.set(txd::TxByteCnt, info->length + TXD_LEN);

    ASSERT_TEXT((info->hdr_len & 1) == 0, "(((info->hdr_len) & 1) == 0)");
    txd.set(txd::wlan_idx, wlan_idx);
    txd.set(txd::TxDFormatType, 1);
    txd.set(txd::HdrFmt, HDR_FMT_NORMAL_80211);
    txd.set(txd::HdrInfo, info->hdr_len / 2);
    txd.set(txd::HdrPad, info->hdr_pad ? HDR_PAD_BYTES : 0);
    txd.set(txd::TID, info->tid);
    txd.set(txd::pkt_ft, info->bcn_offload == 1 ? PKT_FT_PDA_FW_DOWNLOAD : PKT_FT_CUT_THROUGH);
    const bool station = entry && entry->EntryType != ENTRY_TYPE_FREE && entry->EntryType != ENTRY_CAT_MCAST;
    txd.set(txd::own_mac,
            station ? own_mac_idx_of(pAd->MacTab.tr_entry[info->wcid], *entry, info->omac_idx) : info->omac_idx);

    txd.set(txd::bc_mc_pkt, info->bm);
    txd.set(txd::FRAG, info->frag);
    txd.set(txd::ba_disable, 1);
    txd.set(txd::timing_measure, needs_timing_report(pAd, info));
    txd.set(txd::BIP, info->prot == PROT_GROUP_MGMT);
    txd.set(txd::PF, info->prot == PROT_PAIRWISE);
    txd.set(txd::NoAck, !info->ack_req);
    const bool beacon = queue == HW_QUEUE_BCN_BAND0 || queue == HW_QUEUE_BCN_BAND1;
    txd.set(txd::remain_tx_cnt, beacon ? RETRIES_BCN : RETRIES);
    txd.set(txd::pwr_mgmt, info->psm_by_sw != 0);
    if (!info->auto_rate) {
        txd.set(txd::fix_rate, 1);
        set_txd_rate(txd, mgmt_rate(pAd, entry, info, rate));
    }

    txd.set(txd::spe_idx, info->ant_pri);
    if (info->bcn_offload == 1) {
        txd.set(txd::sub_type, info->sub_type);
        txd.set(txd::frm_type, info->type);
    } else {
        set_fid_frame_type(txd, info->type, info->sub_type);
    }
    txd.store(out);
    return STATUS_OK;
}

void ql_write_tmac_info_beacon(VSMP_ADAPTER *pAd, WDEV *wdev, TMAC_TXD *out, TX_RATE_WORD rate, u32 frame_len)
{
    const MGMT_TX_INFO info{.bm = 1,
                            .length = frame_len,
                            .hdr_len = 24,
                            .q_idx = HcGetBcnQueueIdx(pAd, wdev),
                            .preamble = 1,
                            .sub_type = SUBTYPE_BEACON,
                            .omac_idx = wdev->OmacIdx,
                            .bcn_offload = pAd->chipCap.bcn_offload != 0};
    os_zero_mem(out, sizeof(*out));
    ignore_failure(write_tmac_info(pAd, out, &info, rate)); // can't fail, since beacons use the valid WLAN index 0
}

Status write_tmac_info_Data(VSMP_ADAPTER *pAd, TMAC_TXD *out, TX_BLK *pTxBlk)
{
    const u8 wcid = pTxBlk->pMacEntry ? pTxBlk->pMacEntry->wcid : pTxBlk->WCID;
    if (wcid >= WLAN_IDX_NUM)
        return reject_invalid_wlan_idx(pAd, out, wcid, LOG_ERROR);

    Words txd{};
    txd.set(txd::TxByteCnt, tx_byte_count_with_txd(pTxBlk));
    txd.set(txd::QueID, hw_queue(pTxBlk->WMM_Set, pTxBlk->QueIdx));

    txd.set(txd::wlan_idx, wcid);
    txd.set(txd::TxDFormatType, 1);
    txd.set(txd::own_mac, data_own_mac_idx(pAd, pTxBlk));
    set_data_hdr_format(txd, pTxBlk);

    txd.set(txd::bc_mc_pkt, pTxBlk->TxFrameType == TX_BMC_FRAME);
    txd.set(txd::FRAG, pTxBlk->frag_pos);
    txd.set(txd::NoAck, !(pTxBlk->blk_flags & TXBLK_F_NEED_ACK));
    txd.set(txd::PF, !(pTxBlk->blk_cipher & CIPHER_NONE));
    txd.set(txd::remain_tx_cnt, RETRIES);
    txd.set(txd::pwr_mgmt, 1);
    request_tx_status_if_registered(pAd, txd, pTxBlk, wcid);
    if (pTxBlk->blk_flags & TXBLK_F_FIXED_RATE) {
        txd.set(txd::fix_rate, 1);
        set_txd_rate(txd, data_frame_rate(pAd, pTxBlk->pTxRate));
    }
    set_fid_frame_type(txd, pTxBlk->frame_type, pTxBlk->frame_subtype);
    txd.store(out);
    return STATUS_OK;
}

Status write_tmac_info_Cache(VSMP_ADAPTER *pAd, TMAC_TXD *out, TX_BLK *pTxBlk)
{
    LOG(LOG_HIF, LOG_ERROR, "%s(%d): Not Finish yet for HT_QL!!!!\n", __func__, __LINE__);
    return write_tmac_info_Data(pAd, out, pTxBlk);
}

void write_tmac_info_ct(VSMP_ADAPTER *, TMAC_TXD *out, const TX_BLK *pTxBlk)
{
    Words txd{{out->word[0], out->word[1]}};
    set_txd_802_3(txd.word, tx_byte_count_with_txd(pTxBlk), pTxBlk->HdrPadLen);
    txd.store(out, 2);
}

Status QlWriteTMacInfo(VSMP_ADAPTER *pAd, TMAC_TXD *out, const TEST_TX_INFO *info)
{
    if (info->Wcid >= WLAN_IDX_NUM)
        return reject_invalid_wlan_idx(pAd, out, info->Wcid, LOG_OFF);

    Words txd;
    for (u32 i = 0; i < std::size(txd.word); i++)
        txd.word[i] = out->word[i];
    txd.set(txd::PortID, info->PortIdx);
    txd.set(txd::QueID, queue_of_test_frame(info));
    txd.set(txd::wlan_idx, info->Wcid);
    set_test_hdr_format(txd, info);
    txd.set(txd::TID, info->UserPriority);
    txd.set(txd::own_mac, info->OwnMacIdx);
    txd.set(txd::TxDFormatType, info->LongFmt != 0);
    txd.set(txd::TxByteCnt, info->PktLen + (info->LongFmt ? TXD_LEN : TXD_SHORT_LEN));
    if (info->LongFmt)
        set_test_frame_fields(txd, info);
    txd.set(txd::spe_idx, info->AntPri);
    set_fid_frame_type(txd, info->Type, info->SubType);
    if (info->LongFmt) {
        txd.store(out);
        return STATUS_OK;
    }

    txd.word[2] = txd.word[7];
    txd.store(out, TXD_SHORT_LEN / 4);
    return STATUS_OK;
}
