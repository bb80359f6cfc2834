/*
 * Takes ownership of the packet and frees it unsent, returning 0.
 */
#include "ql_wifi/embedded/common/fast_path.h"

#include "ql_wifi/os/linux/packet.h"

int FullOffloadFrameTx(VSMP_ADAPTER *pAd, NDIS_PACKET *pkt, u8, u8)
{
    VSMPFreeNdisPacket(pAd, pkt);
    return 0;
}
