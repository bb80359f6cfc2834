#include "ql_wifi/entry/ioctl.h"

#include "ql_wifi/embedded/ap/commands/ap_ioctl.h"
#include "ql_wifi/entry/netdev.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/user.h"

#include <algorithm>
#include <cstring>
#include <linux/if_arp.h>
#include <linux/sockios.h>
#include <linux/wireless.h>
#include <utility>

enum : u16 { // numbers of the private ioctls
    IWPRIV_OID = SIOCIWFIRSTPRIV + 0x01,
    IWPRIV_SET = SIOCIWFIRSTPRIV + 0x02,
    IWPRIV_BBP = SIOCIWFIRSTPRIV + 0x03,
    IWPRIV_MAC = SIOCIWFIRSTPRIV + 0x05,
    IWPRIV_E2P = SIOCIWFIRSTPRIV + 0x07,
    IWPRIV_PQT = SIOCIWFIRSTPRIV + 0x08,
    IWPRIV_STAT = SIOCIWFIRSTPRIV + 0x09,
    IWPRIV_GET_SITE_SURVEY = SIOCIWFIRSTPRIV + 0x0D,
    IWPRIV_OID_2 = SIOCIWFIRSTPRIV + 0x0E,
    IWPRIV_GET_MAC_TABLE = SIOCIWFIRSTPRIV + 0x0F,
    IWPRIV_SHOW = SIOCIWFIRSTPRIV + 0x11,
    IWPRIV_GET_WSC_PROFILE = SIOCIWFIRSTPRIV + 0x12,
    IWPRIV_RF = SIOCIWFIRSTPRIV + 0x13,
    IWPRIV_GET_BA_TABLE = SIOCIWFIRSTPRIV + 0x16,
    IWPRIV_SET_WSC_OOB = SIOCIWFIRSTPRIV + 0x19,
    IWPRIV_RX = SIOCIWFIRSTPRIV + 0x1B,
    IWPRIV_GET_MAC_TABLE_STA_INFO = SIOCIWFIRSTPRIV + 0x1F,
};

static constexpr u16 TEXT = IW_PRIV_TYPE_CHAR;
static constexpr iw_priv_args ap_privtab[] = {
    {IWPRIV_SET, TEXT | 1536, 0, "set"},
    {IWPRIV_SHOW, TEXT | 1024, 0, "show"},
    {IWPRIV_GET_SITE_SURVEY, TEXT | 1024, TEXT | 2047, "get_site_survey"},
    {IWPRIV_SET_WSC_OOB, TEXT | 1024, TEXT | 1024, "set_wsc_oob"},
    {IWPRIV_GET_MAC_TABLE, TEXT | 1024, TEXT | 1024, "get_mac_table"},
    {IWPRIV_E2P, TEXT | 1024, TEXT | 1024, "e2p"},
    {IWPRIV_BBP, TEXT | 1024, TEXT | 1024, "bbp"},
    {IWPRIV_MAC, TEXT | 1024, TEXT | 1024, "mac"},
    {IWPRIV_RF, TEXT | 1024, TEXT | 1024, "rf"},
    {IWPRIV_GET_WSC_PROFILE, TEXT | 1024, TEXT | 1024, "get_wsc_profile"},
    {IWPRIV_GET_BA_TABLE, TEXT | 1024, TEXT | 1024, "get_ba_table"},
    {IWPRIV_STAT, TEXT | 1024, TEXT | 2047, "stat"},
    {IWPRIV_RX, TEXT | 1024, TEXT | 1024, "rx"},
};
static_assert(sizeof ap_privtab == 312);

// --- ioctls that are handled here ------------------------------------------------------------------------------
struct REQUEST {
    VSMP_ADAPTER *pAd;
    NetDevice *net_dev;
    iwreq_data &user; // parameters of the ioctl, as the process sent them. Some handlers write their response here
    // address and length of the request's buffer in user memory; both are 0 for an ioctl with IN_RECORD
    IOCTL_REQ_DATA data;
    u32 priv_flags; // IOCTL_IF_TYPE_* of the device
    u32 index;      // index of the BSS or client link that the request is for
};

static int call_ap_ioctl(REQUEST &r, u32 code, void *data, uptr extra = 0)
{
    return VSMP_AP_IoctlHandle(r.pAd, &r.data, code, 0, data, extra);
}

static int get_protocol_name(REQUEST &r)
{
    LOG(LOG_CFG, LOG_TRACE, "IOCTL::SIOCGIWNAME\n");
    return run_internal_ioctl(r.pAd, CMD_VSPRIV_IOCTL_SIOCGIWNAME, r.user.name);
}

static int get_frequency(REQUEST &r)
{
    u32 channel = 0;
    run_internal_ioctl(r.pAd, CMD_VSPRIV_IOCTL_CHANNEL_GET, &channel, r.index);
    r.user.freq = {};
    r.user.freq.m = s32(channel);
    return 0;
}

static int get_operating_mode(REQUEST &r)
{
    r.user.mode = IW_MODE_INFRA;
    return 0;
}

static int get_wireless_range(REQUEST &r)
{
    iw_range *range = os_alloc_zeroed<iw_range>(r.pAd);
    if (!range) {
        LOG(LOG_CFG, LOG_ERROR, "%s: Allocate memory fail!!!\n", "vs54xx_ap_ioctl");
        return -T_ENOMEM;
    }
    range->we_version_compiled = 22;
    range->we_version_source = 14;
    range->max_qual.qual = 100;
    const bool copied = copy_to_user(r.data.pointer, range, std::min<u32>(r.data.length, sizeof *range));
    os_free_mem(range);
    return copied ? 0 : -T_EFAULT;
}

static int get_private_commands(REQUEST &r)
{
    if (!r.data.pointer)
        return 0;
    if (r.data.length < std::size(ap_privtab))
        return -T_E2BIG;
    r.data.length = std::size(ap_privtab);
    return copy_to_user(r.data.pointer, ap_privtab, sizeof ap_privtab) ? 0 : -T_EFAULT;
}

static int get_ap_address(REQUEST &r)
{
    r.user.ap_addr.sa_family = ARPHRD_ETHER;
    return call_ap_ioctl(r, CMD_VSPRIV_IOCTL_SIOCGIWAP, r.user.ap_addr.sa_data, r.priv_flags);
}

static int ignore_set_ssid_request(REQUEST &) { return 0; }

static int get_ssid(REQUEST &r)
{
    SSID_REQ ssid = {.priv_flags = r.priv_flags, .index = r.index};
    call_ap_ioctl(r, CMD_VSPRIV_IOCTL_SIOCGIWESSID, &ssid);
    const u32 room = std::exchange(r.data.length, u16(ssid.length));
    r.user.essid.flags = 1;
    if (!r.data.pointer || !ssid.ssid)
        return 0;
    return copy_to_user(r.data.pointer, ssid.ssid, std::min(ssid.length, room)) ? 0 : -T_EFAULT;
}

static int get_max_bit_rate(REQUEST &r)
{
    MAX_RATE_REQ rate = {.priv_flags = r.priv_flags, .rate = 0};
    const int status = run_internal_ioctl(r.pAd, CMD_VSPRIV_IOCTL_MAX_RATE_GET, &rate);
    constexpr u32 most = 2147483647; // highest value of iw_param::value
    r.user.bitrate = {};
    r.user.bitrate.value = s32(std::min(rate.rate, most));
    return status;
}

static int get_hardware_address(REQUEST &r)
{
    LOG(LOG_CFG, LOG_TRACE, "IOCTLIOCTLIOCTL::SIOCGIFHWADDR\n");
    return call_ap_ioctl(r, CMD_VSPRIV_IOCTL_SIOCGIFHWADDR, nullptr);
}

// --- table of all ioctls ---------------------------------------------------------------------------------------
enum : u8 {
    IN_RECORD = 0x01,          // the request has no buffer: its response is stored in iwreq_data itself
    NEEDS_NO_INTERFACE = 0x02, // the ioctl is for no interface in particular, and also works while the card is closed
    WHOLE_BUFFER = 0x04,       // the request fails unless its whole buffer is readable and writable
    // The process needs CAP_NET_ADMIN. Of the private ioctls, the kernel checks this only for those with an even
    // number. The driver checks it here for two ioctls with odd numbers.
    ADMIN = 0x08,
};
struct IOCTL_ROW {
    u16 number;
    u8 needs;
    int (*handle_ioctl)(REQUEST &);
    u32 code = 0; // code with which VSMP_AP_IoctlHandle() is called if handle_ioctl is null: CMD_VSPRIV_IOCTL_*
    u16 room = 0; // size of the response buffer; 0: the length that the caller declared
};
static constexpr u16 WHOLE_RECORD = 0xFFFF; // the response is a record whose size the caller knows
static constexpr IOCTL_ROW kIoctls[] = {
    {SIOCGIWNAME, IN_RECORD, get_protocol_name},
    {SIOCGIWFREQ, IN_RECORD, get_frequency},
    {SIOCGIWMODE, IN_RECORD, get_operating_mode},
    {SIOCGIWRANGE, WHOLE_BUFFER, get_wireless_range},
    {SIOCGIWPRIV, NEEDS_NO_INTERFACE, get_private_commands},
    {SIOCGIWAP, IN_RECORD, get_ap_address},
    {SIOCSIWESSID, 0, ignore_set_ssid_request},
    {SIOCGIWESSID, 0, get_ssid},
    {SIOCGIWRATE, IN_RECORD, get_max_bit_rate},
    {SIOCGIFHWADDR, 0, get_hardware_address},
    {IWPRIV_OID, ADMIN, nullptr, CMD_VSPRIV_IOCTL_INFORMATION, WHOLE_RECORD},
    {IWPRIV_SET, WHOLE_BUFFER, nullptr, CMD_VSPRIV_IOCTL_PRIV_SET},
    {IWPRIV_BBP, 0, nullptr, CMD_VSPRIV_IOCTL_BBP},
    {IWPRIV_MAC, 0, nullptr, CMD_VSPRIV_IOCTL_MAC, 1024},
    {IWPRIV_E2P, 0, nullptr, CMD_VSPRIV_IOCTL_E2P, 1024},
    {IWPRIV_PQT, 0, nullptr, CMD_VSPRIV_IOCTL_PQT_CMD, 2060},
    {IWPRIV_STAT, 0, nullptr, CMD_VSPRIV_IOCTL_STATISTICS, 2047},
    {IWPRIV_GET_SITE_SURVEY, 0, nullptr, CMD_VSPRIV_IOCTL_GET_SITE_SURVEY, 2047},
    {IWPRIV_OID_2, 0, nullptr, CMD_VSPRIV_IOCTL_INFORMATION, WHOLE_RECORD},
    {IWPRIV_GET_MAC_TABLE, 0, nullptr, CMD_VSPRIV_IOCTL_GET_MAC_TABLE, 3004},
    {IWPRIV_SHOW, WHOLE_BUFFER, nullptr, CMD_VSPRIV_IOCTL_PRIV_SHOW},
    {IWPRIV_GET_WSC_PROFILE, 0, nullptr, CMD_VSPRIV_IOCTL_GET_WSC_PROFILE, WHOLE_RECORD},
    {IWPRIV_RF, 0, nullptr, CMD_VSPRIV_IOCTL_RF},
    {IWPRIV_GET_BA_TABLE, 0, nullptr, CMD_VSPRIV_IOCTL_GET_BA_TABLE, 3074},
    {IWPRIV_SET_WSC_OOB, ADMIN, nullptr, CMD_VSPRIV_IOCTL_SET_WSC_OOB, 1024},
    {IWPRIV_RX, 0, nullptr, CMD_VSPRIV_IOCTL_RX_STATISTICS, 2047},
    {IWPRIV_GET_MAC_TABLE_STA_INFO, 0, nullptr, CMD_VSPRIV_IOCTL_GET_MAC_TABLE_STAINFO, 1024},
};

static const IOCTL_ROW *find_ioctl(int number)
{
    const auto row = std::find_if(std::begin(kIoctls), std::end(kIoctls), [=](auto &r) { return r.number == number; });
    return row == std::end(kIoctls) ? nullptr : row;
}

static int to_errno(int status)
{
    switch (status) {
    case IOCTL_STATUS_EINVAL:
        return -T_EINVAL;
    case IOCTL_STATUS_EOPNOTSUPP:
        return -T_EOPNOTSUPP;
    case IOCTL_STATUS_EFAULT:
        return -T_EFAULT;
    case IOCTL_STATUS_E2BIG:
        return -T_E2BIG;
    case IOCTL_STATUS_ENOMEM:
        return -T_ENOMEM;
    case IOCTL_STATUS_EAGAIN:
        return -T_EAGAIN;
    case IOCTL_STATUS_ENOTCONN:
        return -T_ENOTCONN;
    default:
        return status;
    }
}

// Finds the interface that the request is for, and stores its index in r.index. Returns 0 or an error code.
static int resolve_ioctl_interface(REQUEST &r)
{
    IOCTL_TARGET_QUERY query = {
        .net_dev = r.net_dev,
        .wdev = VsmpOsGetNetDevWdev(r.net_dev),
        .priv_flags = r.priv_flags,
        .pData = r.data.pointer,
        .command = IWPRIV_SET,
        .if_dev = r.net_dev,
    };
    const int refused = VSMP_AP_IoctlHandle(r.pAd, nullptr, CMD_VSPRIV_IOCTL_PREPARE, 0, &query, 0);
    r.index = query.index;
    return refused ? to_errno(query.status) : 0;
}

static int handle_ioctl(const IOCTL_ROW &row, REQUEST &r)
{
    if ((row.needs & WHOLE_BUFFER) && !is_user_memory_accessible(r.data.pointer, r.data.length))
        return -T_EFAULT;
    if (row.handle_ioctl)
        return row.handle_ioctl(r);
    const u32 subcode = row.code == CMD_VSPRIV_IOCTL_INFORMATION ? r.user.data.flags : 0;
    return to_errno(VSMP_AP_IoctlHandle(r.pAd, &r.data, row.code, subcode, nullptr, 0));
}

int vs54xx_ap_ioctl(NetDevice *net_dev, iwreq *request, int cmd)
{
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(net_dev);
    if (!pAd)
        return -T_ENETDOWN;

    const IOCTL_ROW *row = find_ioctl(cmd);
    const iw_point &buffer = request->u.data;
    REQUEST r = {pAd, net_dev, request->u, {}, VsmpDevPrivFlagsGet(net_dev), 0};
    if (!row || !(row->needs & IN_RECORD))
        r.data = {buffer.pointer, buffer.length, row && row->room ? row->room : buffer.length};

    const int unresolved = row && (row->needs & NEEDS_NO_INTERFACE) ? 0 : resolve_ioctl_interface(r);
    if (unresolved)
        return unresolved;
    if (!row)
        return -T_EOPNOTSUPP;
    if ((row->needs & ADMIN) && !kern::capable_net_admin())
        return -T_EPERM;

    const int result = handle_ioctl(*row, r);
    if (result == 0 && !(row->needs & IN_RECORD))
        request->u.data.length = r.data.length;
    return result;
}

int VsPrivIoctlSetVal() { return IWPRIV_SET; }

void AP_E2PROM_IOCTL_PostCtrl(IOCTL_REQ_DATA *request, const char *text)
{
    const u32 room = request->room;
    request->length = u16(std::min<std::size_t>(std::strlen(text), room));
    if (is_user_memory_accessible(request->pointer, request->length) &&
        !copy_to_user(request->pointer, text, request->length))
        LOG(LOG_OS, LOG_TRACE, "%s: copy_to_user() fail\n", __func__);
}

// --- handlers of the wireless extensions -----------------------------------------------------------------------

// Returns the maximum number of bytes that the kernel copies from a handler's buffer to the calling process.
static u32 max_ioctl_reply_size(u16 cmd)
{
    if (cmd == SIOCGIWRANGE)
        return sizeof(iw_range);
    if (cmd == SIOCGIWESSID)
        return IW_ESSID_MAX_SIZE;
    for (const iw_priv_args &row : ap_privtab)
        if (row.cmd == cmd)
            return row.get_args & IW_PRIV_SIZE_MASK;
    return 0;
}

static int vs54xx_ap_iw_handler(NetDevice *net_dev, kern::WirelessInfo *info, iwreq_data *data, char *extra)
{
    // "data" is the union in an iwreq. The iwreq begins with the interface's name.
    auto *request = reinterpret_cast<iwreq *>(reinterpret_cast<char *>(data) - IFNAMSIZ);
    const int result = vs54xx_ap_ioctl(net_dev, request, info->cmd);

    const u32 answered = std::min<u32>(data->data.length, max_ioctl_reply_size(info->cmd));
    if (extra && answered && data->data.pointer)
        copy_from_user(extra, data->data.pointer, answered);
    return result;
}

template <std::size_t N>
struct SameHandler {
    kern::WirelessHandler slot[N];
    constexpr SameHandler() : slot{} { std::fill(std::begin(slot), std::end(slot), vs54xx_ap_iw_handler); }
};
static constexpr SameHandler<53> standard_handlers;
static constexpr SameHandler<30> private_handlers;

const kern::WirelessHandlers vs54xx_ap_iw_handler_def = {
    .standard = standard_handlers.slot,
    .num_standard = std::size(standard_handlers.slot),
    .num_private = std::size(private_handlers.slot),
    .priv = private_handlers.slot,
    .private_args = ap_privtab,
    .num_private_args = std::size(ap_privtab),
    .get_wireless_stats = vs54xx_get_wireless_stats,
};
