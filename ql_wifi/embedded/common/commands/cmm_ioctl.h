// Request codes by which entry/ calls the rest of the driver, for ioctls and for events such as a new card. Codes that
// only the access point handles are in ap/commands/ap_ioctl.h.
#pragma once

#include "ql_wifi/records/private_commands.h"

enum : u32 {
    CMD_VSPRIV_IOCTL_PQT_CMD = 0x000F,
    CMD_VSPRIV_IOCTL_MAX_RATE_GET = 0x0027, // result: MAX_RATE_REQ

    // IOCTL_CALL::data points to the argument or to the memory for the result. The comment behind a request code gives
    // the type.
    CMD_VSPRIV_IOCTL_NETDEV_GET = 0x5000,    // result: NetDevice *, the card's main device
    CMD_VSPRIV_IOCTL_NETDEV_SET = 0x5001,    // argument: "data" is the NetDevice itself
    CMD_VSPRIV_IOCTL_OPMODE_GET = 0x5002,    // result: u32, OPMODE_*
    CMD_VSPRIV_IOCTL_TASK_LIST_GET = 0x5003, // result: VSMP_OS_TASK *[4]; element 1 is not written
    CMD_VSPRIV_IOCTL_IRQ_INIT = 0x5004,
    CMD_VSPRIV_IOCTL_IRQ_RELEASE = 0x5005,
    CMD_VSPRIV_IOCTL_PCI_DEV_GET = 0x5006, // result: kern::PciDev *
    CMD_VSPRIV_IOCTL_NIC_NOT_EXIST = 0x5007,
    CMD_VSPRIV_IOCTL_FLAG2_CLEAR = 0x5008,
    CMD_VSPRIV_IOCTL_SANITY_CHECK = 0x5009,     // argument: name of a command, or null
    CMD_VSPRIV_IOCTL_CSR_BASE_ADDRESS = 0x5024, // argument: "extra" is the address of the mapped register window
    CMD_VSPRIV_IOCTL_PCIE_INIT = 0x5025,        // argument: PCIE_INIT_REQ
    CMD_VSPRIV_IOCTL_BEACON_UPDATE = 0x5029,
    CMD_VSPRIV_IOCTL_RXPATH_GET = 0x502A,         // result: u32, number of receive paths
    CMD_VSPRIV_IOCTL_CHAN_LIST_NUM_GET = 0x502B,  // result: u32, number of channels
    CMD_VSPRIV_IOCTL_CHAN_LIST_GET = 0x502C,      // result: u8[], channel numbers
    CMD_VSPRIV_IOCTL_FREQ_LIST_GET = 0x502D,      // result: u32[], frequencies of the channels in kHz
    CMD_VSPRIV_IOCTL_VIRTUAL_INF_UP = 0x502E,     // argument: VIRTUAL_INF_HOOK
    CMD_VSPRIV_IOCTL_VIRTUAL_INF_DOWN = 0x502F,   // argument: VIRTUAL_INF_HOOK
    CMD_VSPRIV_IOCTL_VIRTUAL_INF_GET = 0x5030,    // result: u32, number of network devices that are up
    CMD_VSPRIV_IOCTL_INF_TYPE_GET = 0x5031,       // result: u32, INF_TYPE_*
    CMD_VSPRIV_IOCTL_INF_STATS_GET = 0x5032,      // argument and result: INF_STATS_REQ
    CMD_VSPRIV_IOCTL_WIRELESS_STATS_GET = 0x5033, // argument and result: WIRELESS_STATS_REQ
    CMD_VSPRIV_IOCTL_INF_MAIN_CREATE = 0x5034,    // result: NetDevice *, the new main device
    CMD_VSPRIV_IOCTL_INF_MAIN_ID_GET = 0x5035,    // result: u32, IOCTL_IF_TYPE_MAIN
    CMD_VSPRIV_IOCTL_INF_MAIN_CHECK = 0x5036,     // argument: "extra" is an IOCTL_IF_TYPE_*
    CMD_VSPRIV_IOCTL_INF_600_CHECK = 0x5037,      // argument: "extra" is an interface type
    CMD_VSPRIV_IOCTL_CHANNEL_GET = 0x5038,        // result: u32, channel of the request's interface
    CMD_VSPRIV_IOCTL_SIOCGIWNAME = 0x5039,        // result: char[], name of the protocol
    CMD_VSPRIV_IOCTL_E2P_MAC_ADDR_GET = 0x503F,   // result: u8[6], MAC address from the EEPROM
    CMD_VSPRIV_IOCTL_PROBE_HOOK = 0x5043,
};

enum : int { // entry/ioctl.cpp converts these errors to negative error numbers. No handler returns them at present
    IOCTL_STATUS_EINVAL = 30000,
    IOCTL_STATUS_EOPNOTSUPP = 30001,
    IOCTL_STATUS_EFAULT = 30002,
    IOCTL_STATUS_E2BIG = 30004,
    IOCTL_STATUS_ENOMEM = 30005,
    IOCTL_STATUS_EAGAIN = 30006,
    IOCTL_STATUS_ENOTCONN = 30007,
};

struct MAX_RATE_REQ {
    u32 priv_flags; // IOCTL_IF_TYPE_*; never read
    u32 rate;       // out: bit/s
};

// Returns the row with the request code, or null. Searches the tables of all COMMAND_FILEs first, and the given rows
// last.
const IOCTL_CODE_ROW *find_ioctl_code_row(std::span<const IOCTL_CODE_ROW>, u32 code);

int VSMP_COM_IoctlHandle(VSMP_ADAPTER *, IOCTL_REQ_DATA *, u32 code, u32 subcode, void *data, uptr extra);

// Handles a request that needs no user-space buffer.
inline int run_internal_ioctl(VSMP_ADAPTER *pAd, u32 code, void *data = nullptr, uptr extra = 0)
{
    return VSMP_COM_IoctlHandle(pAd, nullptr, code, 0, data, extra);
}
