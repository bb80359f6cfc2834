#include "ql_wifi/os/linux/netdev.h"

VSMP_ADAPTER *VsmpOsGetNetDevPriv(const NetDevice *dev) { return static_cast<NET_DEV_PRIV *>(dev->priv)->pAd; }
