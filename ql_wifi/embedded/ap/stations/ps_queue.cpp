#include "ql_wifi/embedded/ap/stations/ps_queue.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/packet.h"

void APCleanupPsQueue(VSMP_ADAPTER *pAd, PacketList *queue)
{
    LOG(LOG_SEC, LOG_TRACE, "%s(): (0x%08lx)...\n", __func__, uptr(queue));
    while (queue->head) {
        LOG(LOG_SEC, LOG_TRACE, "%s():%u...\n", __func__, queue->Number);
        VSMPFreeNdisPacket(pAd, packet_list_take(queue));
    }
}
