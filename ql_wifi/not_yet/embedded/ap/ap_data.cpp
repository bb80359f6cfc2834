#include "ql_wifi/embedded/ap/ap_data.h"

#include "ql_wifi/os/linux/packet.h"

int APSendPacket(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt)
{
    VSMPFreeNdisPacket(pAd, pkt);
    return 0;
}
int APHardTransmit(VSMP_ADAPTER *, TX_BLK *) { return 0; }
