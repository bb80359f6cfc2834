// Where the kernel enters the driver with a network device: open, close, send, ioctl and statistics. Each BSS and each
// client link has a device.
#pragma once

#include "ql_wifi/records/netdev.h"

// --- open and close --------------------------------------------------------------------------------------------------
// Each of these functions returns 0, or -1 if it fails.
int MainVirtualIF_open(NetDevice *);   // opens the device of the main BSS (index 0)
int MBSS_VirtualIF_Open(NetDevice *);  // opens the device of an additional BSS
int ApCli_VirtualIF_Open(NetDevice *); // opens the device of a client link
int MainVirtualIF_close(NetDevice *);
int MBSS_VirtualIF_Close(NetDevice *);
int ApCli_VirtualIF_Close(NetDevice *);

// CMD_VSPRIV_IOCTL_VIRTUAL_INF_UP and ..._DOWN call these functions, which are members of VIRTUAL_INF_HOOK.
// ql_wifi_open() is called for the first device that opens, and ql_wifi_close() for the last device that closes. The
// handlers are called for each device.
Status ql_wifi_open(NetDevice *main_dev); // starts the chip, and creates the devices of other BSSs and of client links
void ql_wifi_close(NetDevice *main_dev);  // stops the chip; the devices stay
void virtual_if_up_handler(NetDevice *);
void virtual_if_down_handler(NetDevice *);

// --- send, ioctl and statistics --------------------------------------------------------------------------------------
int vs54xx_send_packets(NDIS_PACKET *, NetDevice *);
int vs54xx_ioctl(NetDevice *, iwreq *, int cmd);
kern::NetStats *VS54xx_get_ether_stats(NetDevice *);
iw_statistics *vs54xx_get_wireless_stats(NetDevice *);

// --- creation and removal --------------------------------------------------------------------------------------------
// Creates the main device of a new card, and fills the hook with which VsmpOSNetDevAttach() registers the device.
// Returns null if the device can't be created.
NetDevice *VsmpPhyNetDevInit(VSMP_ADAPTER *, NET_DEV_HOOK *);
void VS54xx_MBSS_Init(VSMP_ADAPTER *);  // creates the missing devices of additional BSSs
void VS54xx_ApCli_Init(VSMP_ADAPTER *); // creates the missing devices of client links
// Removes all devices of the card. The caller frees the main device.
void VsmpPhyNetDevExit(VSMP_ADAPTER *, NetDevice *);
