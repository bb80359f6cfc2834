#include "ql_wifi/embedded/common/address_translation/cmm_mat.h"

#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/ap/client/apcli_frames.h"
#include "ql_wifi/embedded/ap/client/apcli_loop.h"
#include "ql_wifi/embedded/common/address_translation/mat_proto.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

struct MAT_PROTO_TABLE_ROW {
    u16 ether_type;
    const MAT_PROTO_HANDLE *handle;
};
static constexpr MAT_PROTO_TABLE_ROW MATProtoTable[] = {
    {ETHER_IPV4, &MATProtoIPHandle},
    {ETHER_ARP, &MATProtoARPHandle},
    {ETHER_PPPOE_DISCOVERY, &MATProtoPPPoEDisHandle},
    {ETHER_PPPOE_SESSION, &MATProtoPPPoESesHandle},
    {ETHER_IPV6, &MATProtoIPv6Handle},
};

static const MAT_PROTO_HANDLE *find_protocol_handle(u16 ether_type)
{
    for (const MAT_PROTO_TABLE_ROW &row : MATProtoTable)
        if (row.ether_type == ether_type)
            return row.handle;
    return nullptr;
}

// --- start and stop ------------------------------------------------------------------------------------------------
static void release_protocol_tables(MAT_CFG *pMatCfg)
{
    for (const MAT_PROTO_TABLE_ROW &row : MATProtoTable)
        if (row.handle && row.handle->exit)
            row.handle->exit(pMatCfg);
}

void MATEngineInit(VSMP_ADAPTER *pAd)
{
    MAT_CFG *pMatCfg = &pAd->MatCfg;
    if (pMatCfg->status == MAT_ENGINE_STAT_INITED)
        return;

    for (const MAT_PROTO_TABLE_ROW &row : MATProtoTable) {
        ASSERT_TEXT(row.handle, "pHandle");
        if (!row.handle || !row.handle->init)
            continue;
        if (!row.handle->init(pMatCfg)) {
            LOG(LOG_CLIENT, LOG_ERROR,
                "MATEngine Init Protocol (0x%x) failed, Stop the MAT Funciton initialization failed!\n",
                row.ether_type);
            return release_protocol_tables(pMatCfg);
        }
        LOG(LOG_CLIENT, LOG_TRACE, "MATEngine Init Protocol (0x%04x) success!\n", row.ether_type);
    }
    pMatCfg->pPriv = pAd;
    pMatCfg->status = MAT_ENGINE_STAT_INITED;
}

void MATEngineExit(VSMP_ADAPTER *pAd)
{
    BhOff guard; // no tasklet may translate a frame while the tables are freed
    if (pAd->MatCfg.status == MAT_ENGINE_STAT_EXITED)
        return;
    pAd->MatCfg.status = MAT_ENGINE_STAT_EXITED;
    release_protocol_tables(&pAd->MatCfg);
}

// --- translation of frames -----------------------------------------------------------------------------------------

// Returns the MAC address that replaces the frame's source address. Null: the frame is sent without translation.
static const u8 *find_new_source_address(VSMP_ADAPTER *pAd, u32 if_index)
{
    if (if_index < MAX_APCLI_NUM)
        return pAd->ApCfg.ApCliTab[if_index].wdev.if_addr;
    const u32 client = if_index - MAT_REPEATER_CLIENT;
    if (if_index < MAT_REPEATER_CLIENT || client >= MAX_REPT_CLI_NUM || !pAd->pRepeaterCliPool)
        return nullptr;
    const bool uses_host_address = pAd->ApCfg.MACRepeaterOuiMode == CLIENT_ADDR_OF_HOST;
    return uses_host_address ? nullptr : pAd->pRepeaterCliPool[client].FakeMac;
}

NDIS_PACKET *MATEngineTxHandle(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, u32 if_index)
{
    MAT_CFG *pMatCfg = &pAd->MatCfg;
    const FrameView frame = view_of(pkt);
    if (pMatCfg->status != MAT_ENGINE_STAT_INITED || !frame.has(ETH_HEADER_LEN))
        return nullptr;

    const bool tagged = frame.get_be16(12) == ETHER_VLAN;
    const MAT_PROTO_HANDLE *handle = find_protocol_handle(frame.get_be16(tagged ? 16 : 12));
    const u8 *own = handle && handle->tx ? find_new_source_address(pAd, if_index) : nullptr;
    return own ? handle->tx(pMatCfg, pkt, ETH_HEADER_LEN + (tagged ? VLAN_TAG_LEN : 0), own) : nullptr;
}

bool MATPktRxNeedConvert(VSMP_ADAPTER *pAd, NetDevice *net_dev)
{
    // The fastest test comes first, since this function runs for each packet to the network stack.
    if (!pAd->ApCfg.ApCliUpCount)
        return false;
    for (const APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        if (link.bValid && link.wdev.if_dev == net_dev)
            return true;
    return false;
}

const REPT_CLI_ENTRY *find_receiving_repeater_client(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt)
{
    const u8 wcid = packet_control_block(pkt).wcid;
    if (!pAd || !pAd->ApCfg.RepeaterEnable || !pAd->pRepeaterCliPool || wcid >= MAX_LEN_OF_MAC_TABLE)
        return nullptr;
    const MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
    return entry.EntryType == ENTRY_TYPE_REPEATER_CLI && entry.ReptCliIdx < MAX_REPT_CLI_NUM
               ? &pAd->pRepeaterCliPool[entry.ReptCliIdx]
               : nullptr;
}

static bool ignores_group_frames_on_link(const NetDevice *link)
{
    return VsmpOSNetDevIsBridged(link) && another_link_forwards_group_frames(VsmpOsGetNetDevWdev(link));
}

bool MATEngineRxHandle(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt)
{
    const FrameView frame = view_of(pkt);
    if (pAd->MatCfg.status != MAT_ENGINE_STAT_INITED || !frame.has(ETH_HEADER_LEN))
        return false;
    if (frame.byte(0) & 1)
        return false;
    const REPT_CLI_ENTRY *client = find_receiving_repeater_client(pAd, pkt);
    // If the client uses its host's MAC address, the frame already has the right destination.
    if (client && pAd->ApCfg.MACRepeaterOuiMode == CLIENT_ADDR_OF_HOST)
        return false;

    const MAT_PROTO_HANDLE *handle = find_protocol_handle(frame.get_be16(12));
    const u8 *host = handle && handle->rx ? handle->rx(&pAd->MatCfg, pkt, ETH_HEADER_LEN) : nullptr;
    // A group address in `host` means that the packet is a unicast copy of a group frame, or that its host is unknown.
    // The packet is dropped if this driver has sent it, or if another link forwards the group frames. A host that
    // received a copy of its own ARP probe would take it for the probe of another host, and give up its IP address.
    if (host && host[0] & 1 &&
        (detect_own_echo_and_update_links(pAd, pkt->dev, source_address_of(pkt)) ||
         ignores_group_frames_on_link(pkt->dev)))
        return true;
    if (client)
        host = client->RealMac;
    if (host)
        os_move_mem(pkt->data, host, ADDR_LEN);
    return false;
}

// --- command "show matinfo" ----------------------------------------------------------------------------------------
static bool Show_MATTable_Proc(VSMP_ADAPTER *pAd, char *)
{
    BhOff guard;
    dumpIPMacTb(&pAd->MatCfg, -1);
    dumpSesMacTb(&pAd->MatCfg, -1);
    dumpUidMacTb(&pAd->MatCfg, -1);
    dumpIPv6MacTb(&pAd->MatCfg, -1);
    LOG(LOG_CFG, LOG_OFF, "Default BroadCast Address=%pM!\n", BROADCAST_ADDR);
    return true;
}

static constexpr PRIV_CMD_ENTRY kShow[] = {{"matinfo", Show_MATTable_Proc}};
const COMMAND_FILE mat_cmds{.show = kShow};
