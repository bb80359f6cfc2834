#include "ql_wifi/embedded/common/power_save/uapsd.h"

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

static u32 gUAPSD_SP_CloseAbnormalNum; // always 0, because the firmware handles the service periods

void UAPSD_Init(VSMP_ADAPTER *)
{
    gUAPSD_SP_CloseAbnormalNum = 0;
    LOG(LOG_PROTO, LOG_TRACE, "uapsd> allocate a spinlock!\n");
}

void UAPSD_AssocParse(VSMP_ADAPTER *, MAC_TABLE_ENTRY *entry, const u8 *qos_info, u8 capable)
{
    constexpr u8 bit_of[WMM_QUE_NUM] = {3, 2, 1, 0}; // bits of QoS Info for BE, BK, VI and VO
    if (!entry || capable != TRUE)
        return;
    BhOff guard;
    u32 enabled = 0;
    for (u32 ac = 0; ac < WMM_QUE_NUM; ac++) {
        entry->ApsdTrigger[ac] = entry->ApsdDelivery[ac] = *qos_info >> bit_of[ac] & 1;
        enabled += entry->ApsdTrigger[ac];
    }
    entry->MaxSPLength = *qos_info >> 5 & 3;
    const u8 *ac = entry->ApsdTrigger;
    LOG(LOG_PROTO, LOG_TRACE, "apsd> UAPSD %d %d %d %d!\n", ac[0], ac[1], ac[2], ac[3]);
    LOG(LOG_PROTO, LOG_TRACE, "apsd> MaxSPLength = %d\n", entry->MaxSPLength);

    entry->CapFlags = enabled ? entry->CapFlags | STA_CAP_APSD : entry->CapFlags & ~u32(STA_CAP_APSD);
    entry->ApsdAllAC = enabled == WMM_QUE_NUM;
    if (entry->ApsdAllAC)
        LOG(LOG_PROTO, LOG_TRACE, "apsd> all AC are UAPSD\n");
    else
        LOG(LOG_PROTO, LOG_TRACE, "apsd> at least one AC is not UAPSD %d %d %d %d\n", ac[0], ac[1], ac[2], ac[3]);
}

void UAPSD_SP_PacketCheck(VSMP_ADAPTER *, NDIS_PACKET *, const u8 *) {}
void UAPSD_QoSNullTxMgmtTxDoneHandle(VSMP_ADAPTER *, NDIS_PACKET *, const u8 *, u8) {}
void UAPSD_SP_CloseInRVDone(VSMP_ADAPTER *) {}
void UAPSD_QueueMaintenance(VSMP_ADAPTER *) {}
