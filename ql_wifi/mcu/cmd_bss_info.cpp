#include "ql_wifi/mcu/cmd_bss_info.h"

#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mcu/cmd_elements.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

namespace {

// BSS 0 and the client links have an own MAC index (OwnMacIdx) up to this value. Additional BSSs and repeater clients
// have a higher index.
constexpr u8 HW_BSSID_MAX = 4;

// --- elements of the records --------------------------------------------------------------------------------------
struct BssOwnMac {
    static constexpr u16 TAG = 0;
    TLV_HEADER header;
    u8 hw_bss_idx, own_mac_idx, reserved6[2];
    le32 connection_type;
    u8 reserved12[4];
};
WIRE_SIZE(BssOwnMac, 16);

struct BssBasic {
    static constexpr u16 TAG = 1;
    TLV_HEADER header;
    le32 network_type;
    u8 active, reserved9;
    le16 beacon_interval;
    u8 bssid[ADDR_LEN];
    u8 wmm_idx, dtim_period, wlan_idx, cipher_suit;
    u8 reserved22[6];
};
WIRE_SIZE(BssBasic, 28);

struct BssRfCh {
    static constexpr u16 TAG = 2;
    TLV_HEADER header;
    u8 primary, centre0, centre1, bw;
};
WIRE_SIZE(BssRfCh, 8);

struct BssUapsd { // U-APSD settings; the driver always sends zeros
    static constexpr u16 TAG = 4;
    TLV_HEADER header;
    u8 supported, trigger_acs, delivery_acs, reserved7;
    le16 sp_timeout;
    u8 reserved10[2];
};
WIRE_SIZE(BssUapsd, 12);

struct BssReserved5 {
    static constexpr u16 TAG = 5;
    TLV_HEADER header;
    u8 reserved4[8];
};
WIRE_SIZE(BssReserved5, 12);

struct BssExtended {
    static constexpr u16 TAG = 7;
    TLV_HEADER header;
    le32 tsf_offset;
    u8 reserved8[8];
};
WIRE_SIZE(BssExtended, 16);

struct BssBroadcast {
    static constexpr u16 TAG = 8;
    TLV_HEADER header;
    le16 broadcast_rate, multicast_rate;
    u8 short_preamble, reserved9[7];
};
WIRE_SIZE(BssBroadcast, 16);

struct BssSyncMode {
    static constexpr u16 TAG = 9;
    TLV_HEADER header;
    le16 beacon_interval;
    u8 enable, dtim_period;
    u8 reserved8[8];
};
WIRE_SIZE(BssSyncMode, 16);

struct DevInfoActive {
    static constexpr u16 TAG = 0;
    TLV_HEADER header;
    u8 active, band, addr[ADDR_LEN];
};
WIRE_SIZE(DevInfoActive, 12);

using BssList = TlvList<sizeof(BssOwnMac) + sizeof(BssBasic) + sizeof(BssRfCh) + sizeof(BssUapsd) +
                        sizeof(BssReserved5) + sizeof(BssExtended) + sizeof(BssBroadcast) + sizeof(BssSyncMode)>;

// --- functions that add the elements ------------------------------------------------------------------------------
bool is_active(const BSS_INFO_ARGUMENT &bss) { return bss.State >= BSS_INFO_STATE_ACTIVE; }

void bssConnectOwnDev(VSMP_ADAPTER *, const BSS_INFO_ARGUMENT &bss, BssList &list)
{
    list.add(BssOwnMac{.hw_bss_idx = bss.OwnMacIdx <= HW_BSSID_MAX ? bss.OwnMacIdx : u8(0),
                       .own_mac_idx = bss.OwnMacIdx,
                       .connection_type = bss.ConnectionType});
}

void bssUpdateBssInfoBasic(VSMP_ADAPTER *pAd, const BSS_INFO_ARGUMENT &bss, BssList &list)
{
    const bool is_client = bss.ConnectionType == CONN_TYPE_INFRA_STA;
    BssBasic basic{.network_type = bss.NetworkType,
                   .active = is_active(bss),
                   .beacon_interval = pAd->CommonCfg.BeaconPeriod,
                   .wmm_idx = bss.WmmIdx,
                   .dtim_period = pAd->ApCfg.DtimPeriod,
                   .wlan_idx = is_client ? bss.PeerWlanIdx : bss.BcMcWlanIdx,
                   .cipher_suit = bss.CipherSuit};
    os_move_mem(basic.bssid, bss.Bssid, ADDR_LEN);
    list.add(basic);
}

void bssUpdateChannel(VSMP_ADAPTER *pAd, const BSS_INFO_ARGUMENT &bss, BssList &list)
{
    const WDEV *wdev = WdevSearchByOmacIdx(pAd, bss.OwnMacIdx);
    if (!wdev) {
        LOG(LOG_FW, LOG_ERROR, "%s(): Error! Cannot find a valid wdev.", __func__);
        return;
    }
    list.add(BssRfCh{.primary = wdev->channel,
                     .centre0 = wdev->CentralChannel,
                     .centre1 = wdev->CentralChannel,
                     .bw = GetCfgBw2RawBw(wlan_operate_get_bw(wdev))});
}

void pmUpdateBssUapsd(VSMP_ADAPTER *, const BSS_INFO_ARGUMENT &, BssList &list)
{
    const BssUapsd uapsd{};
    LOG(LOG_FW, LOG_TRACE,
        "%s, ucIsUapsdSupported = %d, ucUapsdTriggerAC = 0x%x,ucUapsdTriggerAC = 0x%x, u2UapsdServicePeriodTO = 0x%x",
        __func__, uapsd.supported, uapsd.trigger_acs, uapsd.delivery_acs, u16(uapsd.sp_timeout));
    list.add(uapsd);
}

void add_reserved5_element(VSMP_ADAPTER *, const BSS_INFO_ARGUMENT &, BssList &list) { list.add(BssReserved5{}); }
void add_no_element(VSMP_ADAPTER *, const BSS_INFO_ARGUMENT &, BssList &) {}

void bssUpdateExtBssInfo(VSMP_ADAPTER *, const BSS_INFO_ARGUMENT &bss, BssList &list)
{
    constexpr u32 TSF_STEP = 4116; // time between the beacons of two BSSs, in us
    ASSERT_TEXT(bss.OwnMacIdx > HW_BSSID_MAX, "bss_info_argument.OwnMacIdx > HW_BSSID_MAX");
    list.add(BssExtended{.tsf_offset = (bss.OwnMacIdx & 0x0F) * TSF_STEP});
}

void bssUpdateBmcMngRate(VSMP_ADAPTER *pAd, const BSS_INFO_ARGUMENT &bss, BssList &list)
{
    BssBroadcast rates{};
    if (is_active(bss))
        rates = {.broadcast_rate = rate_bits(bss.BcTransmit),
                 .multicast_rate = rate_bits(bss.McTransmit),
                 .short_preamble = flags_any(&pAd->OpStatusFlags, OP_STATUS_SHORT_PREAMBLE)};
    list.add(rates);
}

BssSyncMode make_sync_mode_element(const VSMP_ADAPTER *pAd, const BSS_INFO_ARGUMENT &bss)
{
    if (!is_active(bss))
        return {};
    return {.beacon_interval = pAd->CommonCfg.BeaconPeriod, .enable = 1, .dtim_period = pAd->ApCfg.DtimPeriod};
}
void add_sync_mode_element(VSMP_ADAPTER *pAd, const BSS_INFO_ARGUMENT &bss, BssList &list)
{
    list.add(make_sync_mode_element(pAd, bss));
}

constexpr struct {
    u32 feature;
    void (*append)(VSMP_ADAPTER *, const BSS_INFO_ARGUMENT &, BssList &);
} kElements[] = {
    {BSS_INFO_OWN_MAC, bssConnectOwnDev},
    {BSS_INFO_BASIC, bssUpdateBssInfoBasic},
    {BSS_INFO_RF_CH, bssUpdateChannel},
    {BSS_INFO_PM, add_no_element},
    {BSS_INFO_UAPSD, pmUpdateBssUapsd},
    {BSS_INFO_ROAM_DETECT, add_reserved5_element},
    {BSS_INFO_LQ_RM, nullptr},
    {BSS_INFO_EXT_BSS, bssUpdateExtBssInfo},
    {BSS_INFO_BROADCAST_INFO, bssUpdateBmcMngRate},
    {BSS_INFO_SYNC_MODE, add_sync_mode_element},
};

// --- answers to the commands --------------------------------------------------------------------------------------
// Reads the reply to a command that updates the firmware's record of a BSS or device. Sets msg->result to the status in
// the reply, and *record to the record in the reply. *record is null if the firmware refused the command, or if the
// reply is too short. Returns false only if the reply is too short.
bool read_record_reply(const char *name, CMD_MSG *msg, std::span<const u8> reply, const RecordHeader **record)
{
    const auto *answer = wire_record_at<RecordReply>(reply);
    *record = nullptr;
    if (!answer)
        return false;
    const u32 status = msg->result = answer->result.status;
    LOG(LOG_FW, LOG_TRACE, "%s: EventExtCmdResult.ucExTenCID = 0x%x", name, answer->result.ext_cid);
    if (status)
        LOG(LOG_FW, LOG_ERROR, "%s::BUG::EventExtCmdResult.u4Status = 0x%x", name, status);
    else
        *record = &answer->record;
    return true;
}

bool CmdExtBssInfoUpdateRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    const RecordHeader *bss;
    const bool complete = read_record_reply(__func__, msg, reply, &bss);
    if (bss) {
        const bool active = WifiSysGetBssInfoState(msg->pAd, bss->index) >= BSS_INFO_STATE_ACTIVE;
        WifiSysUpdateBssInfoState(msg->pAd, bss->index, active ? BSS_INFO_STATE_ACTIVE_ACKED : BSS_INFO_STATE_NONE);
        LOG(LOG_FW, LOG_TRACE, "%s::ucBssInfoIdx(%d), u2TotalElementNum(%d)", __func__, bss->index, u16(bss->count));
    }
    return complete;
}

bool CmdExtDevInfoUpdateRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    const RecordHeader *device;
    const bool complete = read_record_reply(__func__, msg, reply, &device);
    if (device)
        LOG(LOG_FW, LOG_TRACE, "%s::ucOwnMacIdx(%d), u2TotalElementNum(%d)", __func__, device->index,
            u16(device->count));
    return complete;
}

constexpr FwOp kBssInfo{.ext = EXT_CMD_ID_BSSINFO_UPDATE,
                        .flags = 0x27,
                        .expect = sizeof(RecordReply),
                        .rsp = CmdExtBssInfoUpdateRsp,
                        .log = LOG_ERROR,
                        .quiet = true,
                        .result = FW_RESULT_RET};
constexpr FwOp kBssInfoCr4{.ext = EXT_CMD_ID_BSSINFO_UPDATE,
                           .flags = 0x27,
                           .expect = FW_ANY_LENGTH,
                           .rsp = EventExtCmdResult,
                           .dest = MCU_DEST_CR4,
                           .log = LOG_ERROR,
                           .quiet = true,
                           .result = FW_RESULT_RET};
constexpr FwOp kSyncMode{.ext = EXT_CMD_ID_BSSINFO_UPDATE,
                         .flags = 0x0F,
                         .expect = FW_ANY_LENGTH,
                         .rsp = CmdExtBssInfoUpdateRsp,
                         .result = FW_RESULT_RET};
constexpr FwOp kDevInfo{.ext = EXT_CMD_ID_DEVINFO_UPDATE,
                        .flags = 0x27,
                        .expect = sizeof(RecordReply),
                        .rsp = CmdExtDevInfoUpdateRsp,
                        .result = FW_RESULT_RET};

} // namespace

Status CmdExtBssInfoUpdate(VSMP_ADAPTER *pAd, BSS_INFO_ARGUMENT bss)
{
    BssList list;
    for (const auto &row : kElements) {
        if (!(bss.BssInfoFeature & row.feature))
            continue;
        if (row.append)
            row.append(pAd, bss, list);
        else
            LOG(LOG_FW, LOG_OFF, "%s: BssInfoTag = %d no corresponding function handler.", __func__, row.feature);
    }
    const FwOp &op = bss.BssInfoDest == 2 || bss.BssInfoDest == 3 ? kBssInfoCr4 : kBssInfo;
    return send_built_cmd(pAd, __func__, op, alloc_record_cmd(pAd, op, {.index = bss.BssIndex}, list));
}

Status CmdSetSyncModeByBssInfoUpdate(VSMP_ADAPTER *pAd, BSS_INFO_ARGUMENT bss)
{
    TlvList<sizeof(BssSyncMode)> list;
    list.add(make_sync_mode_element(pAd, bss));
    return send_built_cmd(pAd, __func__, kSyncMode, alloc_record_cmd(pAd, kSyncMode, {.index = bss.BssIndex}, list));
}

Status CmdExtDevInfoUpdate(VSMP_ADAPTER *pAd, u8 omac_idx, const u8 *addr, u8 band, u8 active, u32 features)
{
    TlvList<sizeof(DevInfoActive)> list;
    if (features & DEVINFO_ACTIVE_FEATURE) {
        LOG(LOG_FW, LOG_TRACE, "%s: if (u4EnableFeature & DEVINFO_ACTIVE_FEATURE): BandIdx = %d", __func__, band);
        LOG(LOG_FW, LOG_TRACE, "%s, DevInfoBasic.ucDbdcIdx = %d ", __func__, band);
        LOG(LOG_FW, LOG_TRACE, "%s(CMD_DEVINFO_BASIC_T), OwnMacIdx = %d, ucActive = %d, aucOwnMAC = %pM", __func__,
            omac_idx, active, addr);
        DevInfoActive device{.active = active, .band = band};
        os_move_mem(device.addr, addr, ADDR_LEN);
        list.add(device);
    }
    return send_built_cmd(pAd, __func__, kDevInfo, alloc_record_cmd(pAd, kDevInfo, {.index = omac_idx}, list));
}
