#include "ql_wifi/embedded/security/wpa/wpa_frame.h"

#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/adapter.h"

// What follows the Ethernet type; nothing when there is too little.
static FrameView behind_type(FrameView data, u8 header_802_3, u16 *type)
{
    constexpr u32 shortest = 12, shortest_802_3 = 18, snap_len = sizeof SNAP_802_1H;
    if (!data.has(header_802_3 ? shortest_802_3 : shortest))
        return {};
    u32 type_at = 0;
    if (header_802_3 == 1)
        type_at = 2 * ADDR_LEN;
    else if (begins_with(data.left, SNAP_802_1H) || begins_with(data.left, SNAP_BRIDGE_TUNNEL))
        type_at = snap_len;
    *type = data.get_be16(type_at);
    return data.from(type_at + 2);
}

static void started(MAC_TABLE_ENTRY *entry)
{
    LOG(LOG_PMF, LOG_TRACE, "Receive EAPOL-Start frame, TYPE = 1 \n");
    if (!entry->EnqueueEapolStartTimerRunning)
        return;
    LOG(LOG_PMF, LOG_TRACE, "Cancel the EnqueueEapolStartTimerRunning \n");
    u8 cancelled;
    VSMPCancelTimer(&entry->SecConfig.Start4WayTimer, &cancelled);
    entry->EnqueueEapolStartTimerRunning = 0;
}

int VSMPCheckWPAframe(VSMP_ADAPTER *, MAC_TABLE_ENTRY *entry, const u8 *data, u32 len, u8 wdev_idx, u8 header_802_3)
{
    enum : u8 { EAP_PACKET, START, LOGOFF, KEY, ASF_ALERT, TYPES };
    ASSERT_TEXT(wdev_idx <= WDEV_NUM_MAX, "wdev_idx <= WDEV_NUM_MAX");
    u16 type = 0;
    const FrameView eapol = behind_type({{data, len}}, header_802_3, &type);
    if (wdev_idx >= WDEV_NUM_MAX || type != ETHER_EAPOL || !eapol.has(2) || eapol.byte(1) >= TYPES)
        return FALSE;

    const u16 body_len = eapol.get_be16(2);
    switch (eapol.byte(1)) {
    case EAP_PACKET:
        LOG(LOG_PMF, LOG_TRACE, "Receive EAP-Packet frame, TYPE = 0, Length = %ld\n", body_len);
        break;
    case START:
        started(entry);
        break;
    case LOGOFF:
        LOG(LOG_PMF, LOG_TRACE, "Receive EAPOLLogoff frame, TYPE = 2 \n");
        break;
    case KEY:
        LOG(LOG_PMF, LOG_TRACE, "Receive EAPOL-Key frame, TYPE = 3, Length = %ld\n", body_len);
        break;
    case ASF_ALERT:
        LOG(LOG_PMF, LOG_TRACE, "Receive EAPOLASFAlert frame, TYPE = 4 \n");
        break;
    }
    return TRUE;
}
