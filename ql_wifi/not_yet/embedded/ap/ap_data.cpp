#include "ql_wifi/embedded/ap/ap_data.h"

#include "ql_wifi/os/linux/packet.h"

u8 ApAllowToSendPacket(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *, u8 *wcid)
{
    *wcid = 1;
    return TRUE;
}
int APSendPacket(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt)
{
    VSMPFreeNdisPacket(pAd, pkt);
    return 0;
}
int APHardTransmit(VSMP_ADAPTER *, TX_BLK *) { return 0; }
int APRxPktAllow(VSMP_ADAPTER *, RX_BLK *) { return TRUE; }
int APRxPsHandle(VSMP_ADAPTER *, RX_BLK *) { return TRUE; }
int APRxFowardHandle(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *) { return TRUE; }
void APRxErrorHandle(VSMP_ADAPTER *, RX_BLK *) {}
u8 VsmpPsIndicate(VSMP_ADAPTER *, const u8 *, u8, u8) { return 0; }
void VsmpHandleRxPsPoll(VSMP_ADAPTER *, const u8 *, u8, u8) {}
