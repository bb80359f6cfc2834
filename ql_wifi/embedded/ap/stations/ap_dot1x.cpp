#include "ql_wifi/embedded/ap/stations/ap_dot1x.h"

#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/frames/vendor_ie.h"
#include "ql_wifi/embedded/tx_rx/rx_indicate.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"

namespace {

struct EthernetHeader {
    u8 destination[ADDR_LEN], source[ADDR_LEN], type[2];
};
WIRE_SIZE(EthernetHeader, 14);

struct InternalCommand {
    u8 id, length, oui[3], command, reserved[3];
};
WIRE_SIZE(InternalCommand, 9);

const MBSS_ENTRY &bss_of_station_or_main(const VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *pEntry)
{
    return pAd->ApCfg.MBSSID[pEntry && pEntry->func_tb_idx < MAX_MBSSID_NUM ? pEntry->func_tb_idx : 0];
}

bool send_to_dot1x_daemon(VSMP_ADAPTER *pAd, const MBSS_ENTRY &mbss, const u8 *source, const void *body, u32 len)
{
    constexpr u8 tpid[2] = {0x81, 0x00};
    if (!mbss.wdev.if_dev)
        return false;
    EthernetHeader header{.type = {0x88, 0x8E}};
    os_move_mem(header.destination, mbss.wdev.bssid, ADDR_LEN);
    os_move_mem(header.source, source, ADDR_LEN);

    u8 frame[sizeof header + 4 + sizeof(InternalCommand)];
    const u32 header_len =
        sizeof header + VLAN_8023_Header_Copy(mbss.VLAN_VID, mbss.VLAN_Priority, reinterpret_cast<const u8 *>(&header),
                                              sizeof header, frame, tpid);
    os_move_mem(frame + header_len, body, len);
    return VSMPL2FrameTxAction(pAd, mbss.wdev.if_dev, announce_802_3_packet, u8(mbss.wdev.func_idx), frame,
                               header_len + len, pAd->OpMode);
}

} // namespace

bool uses_dot1x(const VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *pEntry)
{
    return pEntry->SecConfig.AuthMode & (AKM_WPA | AKM_WPA2) ||
           bss_of_station_or_main(pAd, pEntry).wdev.SecConfig.IEEE8021X == 1;
}

void DOT1X_InternalCmdAction(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *pEntry, u8 command)
{
    const MBSS_ENTRY &mbss = bss_of_station_or_main(pAd, pEntry);
    u8 source[ADDR_LEN];
    os_move_mem(source, pEntry ? pEntry->Addr : mbss.wdev.bssid, ADDR_LEN);
    if (!pEntry)
        source[0] |= 0x80;

    InternalCommand element{.id = 0xDD, .length = sizeof element - 2, .command = command};
    os_move_mem(element.oui, VENDOR_OUI, sizeof element.oui);
    if (send_to_dot1x_daemon(pAd, mbss, source, &element, sizeof element))
        LOG(LOG_SEC, LOG_TRACE, "%s done. (cmd=%d)\n", __func__, command);
}

void DOT1X_EapTriggerAction(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *pEntry)
{
    constexpr u8 eapol_start[4] = {1, 1, 0, 0};
    if (!uses_dot1x(pAd, pEntry))
        return;
    const u8 *a = pEntry->Addr;
    if (send_to_dot1x_daemon(pAd, bss_of_station_or_main(pAd, pEntry), a, eapol_start, sizeof eapol_start))
        LOG(LOG_SEC, LOG_TRACE, "Notify 8021.x daemon to trigger EAP-SM for this sta(%pM)\n", a);
}
