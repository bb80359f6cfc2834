#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_fw.h"

#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/cmd_bss_info.h"
#include "ql_wifi/mcu/cmd_cr4.h"
#include "ql_wifi/mcu/cmd_mac.h"
#include "ql_wifi/mcu/cmd_radio.h"
#include "ql_wifi/mcu/cmd_sta_rec.h"
#include "ql_wifi/mcu/cmd_wtbl.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

namespace {

constexpr u8 MUAR_IDX_GROUP = 14;
constexpr u32 CIPHER_BIP = 0x200;
constexpr u32 CCMP_WITH_INTEGRITY_KEY = 32; // length of a CCMP key and the integrity key behind it, in bytes

// Fields of a station table entry that depend on its kind: how received frames are matched (rcid, rca1), and how their
// headers are translated (to_ds, from_ds).
struct KindRow {
    u8 rcid, rca1, to_ds, from_ds;
};
constexpr KindRow kKinds[] = {
    {.rca1 = 1, .to_ds = 1},    // WCID_KIND_STA_OF_STA
    {.from_ds = 1},             // WCID_KIND_STA_OF_AP
    {.rca1 = 1, .to_ds = 1},    // WCID_KIND_REPEATER
    {.rcid = 1, .rca1 = 1},     // WCID_KIND_GROUP
    {.rcid = 1, .rca1 = 1},     // WCID_KIND_GROUP_OF_APCLI
    {.rca1 = 1, .to_ds = 1},    // WCID_KIND_ROOT_AP
    {.to_ds = 1, .from_ds = 1}, // WCID_KIND_FOUR_ADDRESS
};

u8 ba_size_code(u8 win_size)
{
    constexpr u8 sizes[] = {4, 8, 12, 24, 36, 48, 54, 64};
    u8 code = 0;
    while (code + 1u < std::size(sizes) && win_size >= sizes[code + 1])
        code++;
    return code;
}

// Returns the firmware's code for the key's cipher, or 0 if the firmware doesn't support this cipher.
u8 firmware_cipher_of(const SEC_KEY_REQUEST *key)
{
    if (key->Cipher & CIPHER_WEP) {
        switch (key->KeyLen) {
        case 5:
            return WTBL_CIPHER_WEP40;
        case 13:
            return WTBL_CIPHER_WEP104;
        case 16:
            return WTBL_CIPHER_WEP128;
        default:
            return 0;
        }
    }
    constexpr struct {
        u32 cipher;
        u8 algorithm;
    } rows[] = {
        {CIPHER_TKIP, WTBL_CIPHER_TKIP},       {CIPHER_CCMP128, WTBL_CIPHER_CCMP128},
        {CIPHER_CCMP256, WTBL_CIPHER_CCMP256}, {CIPHER_GCMP128, WTBL_CIPHER_GCMP128},
        {CIPHER_GCMP256, WTBL_CIPHER_GCMP256}, {CIPHER_BIP, WTBL_CIPHER_BIP},
    };
    for (const auto &row : rows) {
        if (key->Cipher & row.cipher)
            return row.algorithm;
    }
    return 0;
}

CMD_MUAR make_muar_command(u8 count, u8 first_idx, const u8 *addr)
{
    CMD_MUAR cmd{.mode = 1, .count = count, .access_mode = 1};
    for (u8 i = 0; i < count; i++)
        cmd.entry[i].index = first_idx + i;
    if (addr)
        os_move_mem(cmd.entry[0].addr, addr, ADDR_LEN);
    return cmd;
}

} // namespace

Status QlAsicSetDevMacByFw(VSMP_ADAPTER *pAd, u8 omac_idx, const u8 *addr, u8 band, u8 active, u32 features)
{
    return CmdExtDevInfoUpdate(pAd, omac_idx, addr, band, active, features);
}

Status QlAsicSetBssidByFw(VSMP_ADAPTER *pAd, BSS_INFO_ARGUMENT info) { return CmdExtBssInfoUpdate(pAd, info); }
Status QlAsicSetStaRecByFw(VSMP_ADAPTER *pAd, STA_REC_CFG cfg) { return CmdExtStaRecUpdate(pAd, cfg); }
Status QlAsicUpdateStaRecBaByFw(VSMP_ADAPTER *pAd, STA_REC_BA_CFG cfg) { return CmdExtStaRecBaUpdate(pAd, cfg); }

Status QlAsicUpdateRxWCIDTableByFw(VSMP_ADAPTER *pAd, WCID_TABLE_INFO info)
{
    LOG(LOG_HW, LOG_TRACE, "%s(): %d,%d,%d,%d,%d,%d,%d,%d,%d,(%x:%x:%x:%x:%x:%x),%d,%d,%d,%d,%d,%d)", __func__,
        info.Wcid, info.Aid, info.BssIdx, info.MacAddrIdx, info.SmpsMode, info.MpduDensity, info.MaxRAmpduFactor,
        info.AadOmByte, info.EntryKind, info.Addr[0], info.Addr[1], info.Addr[2], info.Addr[3], info.Addr[4],
        info.Addr[5], info.CipherSuit, info.PfmuIdx, info.SupportHT, info.SupportVHT, info.SupportRDG, info.SupportQos);

    // True: a station that has a key joins again. The chip then keeps the station's power-save state, and its key until
    // a new key is installed. The reasons: the chip may still have frames for the station, and the request may have
    // come from another device that forged the station's address.
    const bool keeps_key =
        info.IsReset != 1 && info.Wcid < MAX_LEN_OF_MAC_TABLE && pAd->MacTab.Content[info.Wcid].SecConfig.KeysSent;
    const bool group = info.EntryKind == WCID_KIND_GROUP;
    const KindRow kind = info.EntryKind < std::size(kKinds) ? kKinds[info.EntryKind] : KindRow{};
    WtblGeneric generic{};
    WtblRx rx{.rcid = kind.rcid, .rca1 = kind.rca1, .rca2 = 1, .rv = 1};
    WtblHdrTrans hdr_trans{.to_ds = kind.to_ds, .from_ds = kind.from_ds};
    WtblSecurityKey key{};
    WtblHt ht{};
    WtblVht vht{};
    WtblRdg rdg{};
    WtblSmps smps{};

    os_move_mem(generic.peer_addr, info.Addr, ADDR_LEN);
    if (group) {
        generic.muar_idx = MUAR_IDX_GROUP;
        hdr_trans.from_ds = pAd->RxHdrTrans == 1;
    } else {
        if (info.EntryKind == WCID_KIND_GROUP_OF_APCLI || info.EntryKind >= std::size(kKinds))
            LOG(LOG_HW, LOG_TRACE, "%s: Unknown entry type(%d) do not support header translation", __func__,
                info.EntryKind);
        generic.muar_idx = info.MacAddrIdx;
        generic.qos = info.SupportQos != 0 || info.SupportHT != 0;
        generic.partial_aid = info.Aid;
        generic.aad_om = info.AadOmByte;
        key.rkv = info.CipherSuit != 0;
        key.algorithm = info.CipherSuit;
        hdr_trans.dis_rx_hdr_trans = info.DisRxHdrTrans != 0;
        if (info.SupportHT) {
            ht = {.ht = 1, .af = info.MaxRAmpduFactor, .mm = info.MpduDensity};
            rdg.r = info.SupportRDG != 0;
            smps.smps = info.SmpsMode == 1;
            vht.vht = info.SupportVHT != 0;
        }
    }

    WtblList<212> list;
    list.add(generic);
    list.add(rx);
    list.add(ht);
    list.add(rdg);
    list.add(smps);
    list.add(vht);
    if (!keeps_key)
        list.add(WtblTxPs{});
    list.add(hdr_trans);
    if (!keeps_key)
        list.add(key);
    const u16 pfmu_id =
        info.Wcid < MAX_LEN_OF_MAC_TABLE ? u16(pAd->MacTab.Content[info.Wcid].rStaRecBf.u2PfmuId) : u16(0);
    if (pfmu_id != PFMU_ID_NONE)
        list.add(WtblBf{.ti_bf = info.TiBf,
                        .te_bf = info.TeBf,
                        .ti_bf_vht = info.TiBfVht,
                        .te_bf_vht = info.TeBfVht,
                        .gid = info.Gid,
                        .pfmu_idx = info.PfmuIdx});
    LOG(LOG_HW, LOG_INFO, "%s: u2PfmuId = 0x%x", __func__, pfmu_id);
    list.add(WtblSpe{.spe_idx = info.SpeIdx});

    const Status status = list.send(pAd, u8(info.Wcid), info.IsReset == 1 ? WTBL_RESET_AND_SET : WTBL_SET);
    LOG(LOG_HW, LOG_TRACE, "%s:(Ret = %d)", __func__, status);
    return status;
}

Status QlAsicDelWcidTabByFw(VSMP_ADAPTER *pAd, u8 wcid)
{
    const auto reset = [&] {
        return wcid == WCID_NONE ? CmdExtWtblUpdate(pAd, 0, WTBL_RESET_ALL, nullptr, 0, true)
                                 : CmdExtWtblUpdate(pAd, wcid, WTBL_RESET_AND_SET, nullptr, 0, true);
    };
    const Status status = send_with_one_retry(reset);
    if (status != STATUS_OK) // the chip still has the entry of the station that left
        LOG(LOG_HW, LOG_ERROR, "%s: wcid=%d stays in the chip", __func__, wcid);
    return status;
}

Status QlAsicSetWcidAAD_OMByFw(VSMP_ADAPTER *pAd, u8 wcid, u8 on)
{
    WtblRawDataRw word{.segment = 1, .dw = 2, .keep_mask = ~8u, .value = on ? 8u : 0u};
    WtblList<sizeof word> list;
    list.add(word);
    return list.send(pAd, wcid, WTBL_SET, true);
}

// Sets an element of a station's entry in the chip's table. A lost command does no harm: the caller then sends the same
// values in the station record.
template <class Element>
static void set_wtbl_element_before_sta_rec(VSMP_ADAPTER *pAd, u8 wcid, const Element &element)
{
    ignore_failure(set_wtbl_element(pAd, wcid, element));
}

void QlAsicUpdateBASessionByFw(VSMP_ADAPTER *pAd, BA_CTRL ctrl)
{
    if (ctrl.Tid >= 8) {
        LOG(LOG_HW, LOG_ERROR, "%s: unknown tid(%d) ", __func__, ctrl.Tid);
        return;
    }
    WtblBa ba{.tid = ctrl.Tid, .session_type = u8(ctrl.BaSessionType)};
    if (ctrl.BaSessionType == BA_SESSION_RECIPIENT) {
        if (!ctrl.isAdd)
            return;
        os_move_mem(ba.peer_addr, ctrl.PeerAddr, ADDR_LEN);
        ba.reset_tid = ctrl.Tid;
        ba.start_reset = 1;
        ba.band = ctrl.band_idx;
    } else if (ctrl.isAdd) {
        ba.sn = ctrl.Sn;
        ba.enable = 1;
        ba.size = ba_size_code(ctrl.BaWinSize);
    }
    set_wtbl_element_before_sta_rec(pAd, ctrl.Wcid, ba);
}

Status QlAsicAddRemoveKeyTabByFw(VSMP_ADAPTER *pAd, const SEC_KEY_REQUEST *request)
{
    LOG(LOG_HW, LOG_TRACE, "%s:, wcid=%d, Operation=%d, Direction=%d", __func__, request->Wcid, request->Operation,
        request->Direction);

    WtblSecurityKey key{};
    if (request->Operation == SEC_KEY_OP_REMOVE_PAIRWISE || request->Operation == SEC_KEY_OP_REMOVE_GROUP) {
        key.remove = 1;
        key.key_len = sizeof(key.key);
    } else {
        key.algorithm = firmware_cipher_of(request);
        if (!key.algorithm) {
            LOG(LOG_HW, LOG_OFF, "%s(%d): Not support Cipher[0x%x] ", __func__, __LINE__, request->Cipher);
            return STATUS_FAIL;
        }
        key.key_id = request->KeyIdx;
        key.key_len = request->KeyLen < sizeof(key.key) ? request->KeyLen : sizeof(key.key);
        os_move_mem(key.key, request->Key, key.key_len);
        if (key.algorithm == WTBL_CIPHER_TKIP) { // the chip expects the two MIC keys in reverse order
            os_move_mem(key.key + 16, request->Key + 40, 8);
            os_move_mem(key.key + 24, request->Key + 32, 8);
        }
    }

    const bool with_integrity_key = request->Cipher & CIPHER_CCMP128 && key.key_len == CCMP_WITH_INTEGRITY_KEY;
    if (request->Direction == SEC_KEY_DIR_RX || request->Direction == SEC_KEY_DIR_BOTH) {
        key.rkv = 1;
        key.ikv = request->Cipher & CIPHER_BIP || with_integrity_key;
    }
    Status status = STATUS_OK;
    if (with_integrity_key) { // the key is sent twice: here as CCMP-256, below as CCMP-128, which the entry keeps
        key.algorithm = WTBL_CIPHER_CCMP256;
        status = set_wtbl_element(pAd, request->Wcid, key);
        key.algorithm = WTBL_CIPHER_CCMP128;
    }
    const Status last = set_wtbl_element(pAd, request->Wcid, key);
    return first_failure(status, last);
}

void QlAsicSetSMPSByFw(VSMP_ADAPTER *pAd, u8 wcid, u8 smps)
{
    set_wtbl_element_before_sta_rec(pAd, wcid, WtblSmps{.smps = smps});
}

void update_wtbl_vht_info(VSMP_ADAPTER *pAd, u8 wcid, const u8 *vht)
{
    if (vht)
        set_wtbl_element_before_sta_rec(
            pAd, wcid, WtblVht{.ldpc_vht = vht[0], .dyn_bw = vht[1], .vht = vht[2], .txop_ps_cap = vht[3]});
}

Status ql_wtbltlv_debug(VSMP_ADAPTER *pAd, u8 wcid, u8 tag, u8 action)
{
    constexpr u16 lengths[] = {
        sizeof(WtblGeneric),    sizeof(WtblRx),       sizeof(WtblHt),          sizeof(WtblVht),  sizeof(WtblPeerPs),
        sizeof(WtblTxPs),       sizeof(WtblHdrTrans), sizeof(WtblSecurityKey), sizeof(WtblBa),   sizeof(WtblRdg),
        sizeof(WtblProtection), sizeof(WtblClear),    sizeof(WtblBf),          sizeof(WtblSmps), sizeof(WtblRawDataRw),
        sizeof(WtblDump),       sizeof(WtblSpe),
    };
    constexpr u8 ACTION_SET = 1, ACTION_QUERY = 2;
    if (tag >= std::size(lengths) || action > ACTION_QUERY || (tag == WtblDump::TAG && action != ACTION_QUERY)) {
        LOG(LOG_HW, LOG_ERROR, "%s::Cmd Error", __func__);
        return STATUS_FAIL;
    }

    u8 element[sizeof(WtblDump)] = {};
    const TLV_HEADER header{tag, lengths[tag]};
    if (action == ACTION_SET)
        os_fill_mem(element, lengths[tag], 1);
    if (tag == WtblRawDataRw::TAG) { // changes only the AAD_OM bit in word 2, which is safe
        const WtblRawDataRw raw{.segment = 1, .dw = 2, .keep_mask = ~8u, .value = action == ACTION_SET ? 8u : 0u};
        os_move_mem(element, &raw, sizeof(raw));
    }
    os_move_mem(element, &header, sizeof(header));
    const Status status =
        CmdExtWtblUpdate(pAd, wcid, action == ACTION_QUERY ? WTBL_QUERY : WTBL_SET, element, lengths[tag], true);
    if (status != STATUS_OK) // without a response there is nothing to print
        return status;

    if (tag == WtblRawDataRw::TAG)
        LOG(LOG_HW, LOG_OFF, "%s::rWtblRawDataRw.u4DwValue(%x)", __func__,
            u32(reinterpret_cast<const WtblRawDataRw *>(element)->value));
    if (tag == WtblDump::TAG)
        hex_dump("WTBL_DUMP", element + sizeof(TLV_HEADER), sizeof(WtblDump::words));
    return STATUS_OK;
}

Status QlAsicUpdateProtectByFw(VSMP_ADAPTER *pAd, const PROTECT_CFG *cfg)
{
    const CMD_PROTECT_MODES cmd{.kind = PROTECT_MODES,
                                .band = cfg->band,
                                .long_nav = cfg->long_nav,
                                .mm = cfg->mm,
                                .gf = cfg->gf,
                                .bw40 = cfg->bw40,
                                .rifs = cfg->rifs,
                                .bw80 = cfg->bw80,
                                .bw160 = cfg->bw160,
                                .erp = u8(cfg->erp)};
    return QlCmdUpdateProtect(pAd, &cmd);
}

Status QlAsicUpdateRtsThldByFw(VSMP_ADAPTER *pAd, WDEV *wdev, u8 pkt_thld, u32 len_thld)
{
    if (is_early_revision(pAd) && pAd->CommonCfg.dbdc_mode)
        return STATUS_OK;
    const CMD_RTS_THRESHOLD cmd{
        .kind = PROTECT_RTS_THRESHOLD, .band = HcGetBandByWdev(wdev), .len_thld = len_thld, .pkt_thld = pkt_thld};
    return QlCmdUpdateProtect(pAd, &cmd);
}

Status QlAsicSetDbdcCtrlByFw(VSMP_ADAPTER *pAd, DBDC_BAND_CTRL *ctrl) { return QlCmdSetDbdcCtrl(pAd, ctrl); }

Status QlAsicGetDbdcCtrlByFw(VSMP_ADAPTER *pAd, DBDC_BAND_CTRL *ctrl)
{
    constexpr struct {
        u8 type, count;
    } rows[] = {
        {BAND_CTRL_TYPE_PTA, 1},  {BAND_CTRL_TYPE_MU, 1},    {BAND_CTRL_TYPE_BF, 3},  {BAND_CTRL_TYPE_WMM, 4},
        {BAND_CTRL_TYPE_MGMT, 2}, {BAND_CTRL_TYPE_MBSS, 15}, {BAND_CTRL_TYPE_BSS, 5}, {BAND_CTRL_TYPE_REPEATER, 32},
    };
    ctrl->TotalNum = 0;
    for (const auto &row : rows) {
        for (u8 index = 0; index < row.count; index++)
            ctrl->Entry[ctrl->TotalNum++] = {row.type, index, 0};
    }
    return QlCmdGetDbdcCtrl(pAd, ctrl);
}

bool QlAsicGetTsfTimeByFirmware(VSMP_ADAPTER *pAd, u32 *high, u32 *low, u8 hw_bssid)
{
    u32 tsf[2] = {};
    const bool told = QlCmdGetTsfTime(pAd, hw_bssid, tsf) == STATUS_OK;
    *low = tsf[0];
    *high = tsf[1];
    return told;
}

Status QlAsicSetMacTxRxByFw(VSMP_ADAPTER *pAd, int, u8 enable, u8 band) { return QlCmdSetMacTxRx(pAd, band, enable); }
Status QlSetTmrCRByFw(VSMP_ADAPTER *pAd, u8 role, u8 band) { return CmdExtSetTmrCR(pAd, role, band); }
void QlAsicAutoBATrigger(VSMP_ADAPTER *pAd, u8 enable, u32 timeout_ms)
{
    ignore_failure(CmdAutoBATrigger(pAd, enable, timeout_ms)); // fails only if there is no memory for the command
}

Status QlAsicSetReptFuncEnableByFw(VSMP_ADAPTER *pAd, u8 enable)
{
    const CMD_MUAR cmd{.mode = enable != 0};
    return QlCmdMuarConfigSet(pAd, &cmd);
}

// Each repeater client has two entries in the chip's table of own addresses (MUAR): its own address, and that of the
// root access point.
Status QlAsicInsertRepeaterEntryByFw(VSMP_ADAPTER *pAd, u8 cli_idx, const u8 *addr)
{
    LOG(LOG_HW, LOG_ERROR, "\n%s %pM-%02x\n", __func__, addr, cli_idx);
    const CMD_MUAR cmd = make_muar_command(1, 2 * cli_idx, addr);
    return QlCmdMuarConfigSet(pAd, &cmd);
}

Status QlAsicInsertRepeaterRootEntryByFw(VSMP_ADAPTER *pAd, u8 muar_pair, const u8 *addr, u8 rept_idx)
{
    LOG(LOG_HW, LOG_ERROR, "\n%s %pM-%02x (%d)\n", __func__, addr, muar_pair, rept_idx);
    const CMD_MUAR cmd = make_muar_command(1, 2 * muar_pair + 1, addr);
    return QlCmdMuarConfigSet(pAd, &cmd);
}

Status QlAsicRemoveRepeaterEntryByFw(VSMP_ADAPTER *pAd, u8 cli_idx)
{
    const CMD_MUAR cmd = make_muar_command(2, 2 * cli_idx, nullptr);
    return QlCmdMuarConfigSet(pAd, &cmd);
}
