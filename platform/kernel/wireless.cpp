// The kernel's part of the wireless extensions: checks the caller's rights, copies the payload, and calls the driver's
// handler for the command.
#include "platform/kernel/internal.h"
#include "platform/kernel/log.h"

#include <cstring>
#include <linux/sockios.h>
#include <linux/wireless.h>

namespace kern {
namespace {

// A standard command whose payload is behind a pointer. All other standard commands that the driver handles have their
// payload in the request record.
struct Payload {
    int command;
    u32 item, at_most;           // item: size of one item in bytes. at_most: maximum number of items
    bool caller_decides = false; // true: a "get" may return as many items as fit into the caller's buffer
};
constexpr u32 kStation = sizeof(sockaddr) + sizeof(iw_quality);
constexpr Payload kPayloads[] = {
    {SIOCGIWRANGE, 1, sizeof(iw_range)},
    {SIOCSIWSPY, sizeof(sockaddr), IW_MAX_SPY},
    {SIOCGIWSPY, kStation, IW_MAX_SPY},
    {SIOCSIWTHRSPY, sizeof(iw_thrspy), 1},
    {SIOCGIWTHRSPY, sizeof(iw_thrspy), 1},
    {SIOCSIWMLME, 1, sizeof(iw_mlme)},
    {SIOCGIWAPLIST, kStation, IW_MAX_AP, true},
    {SIOCSIWSCAN, 1, sizeof(iw_scan_req)},
    {SIOCGIWSCAN, 1, IW_SCAN_MAX_DATA, true},
    {SIOCSIWESSID, 1, IW_ESSID_MAX_SIZE},
    {SIOCGIWESSID, 1, IW_ESSID_MAX_SIZE},
    {SIOCSIWNICKN, 1, IW_ESSID_MAX_SIZE},
    {SIOCGIWNICKN, 1, IW_ESSID_MAX_SIZE},
    {SIOCSIWENCODE, 1, IW_ENCODING_TOKEN_MAX},
    {SIOCGIWENCODE, 1, IW_ENCODING_TOKEN_MAX},
    {SIOCSIWGENIE, 1, IW_GENERIC_IE_MAX},
    {SIOCGIWGENIE, 1, IW_GENERIC_IE_MAX},
    {SIOCSIWENCODEEXT, 1, sizeof(iw_encode_ext) + IW_ENCODING_TOKEN_MAX},
    {SIOCGIWENCODEEXT, 1, sizeof(iw_encode_ext) + IW_ENCODING_TOKEN_MAX},
    {SIOCSIWPMKSA, 1, sizeof(iw_pmksa)},
};

u32 private_item_size(u16 type)
{
    switch (type & IW_PRIV_TYPE_MASK) {
    case IW_PRIV_TYPE_BYTE:
    case IW_PRIV_TYPE_CHAR:
        return 1;
    case IW_PRIV_TYPE_INT:
        return 4;
    case IW_PRIV_TYPE_FLOAT:
        return sizeof(iw_freq);
    case IW_PRIV_TYPE_ADDR:
        return sizeof(sockaddr);
    default:
        return 0;
    }
}

// Returns the payload of a private command, as the driver's table declares it. An empty Payload: the handler works on
// the request record itself.
Payload private_payload(const WirelessHandlers &handlers, int command)
{
    for (const iw_priv_args &row : std::span(handlers.private_args, handlers.num_private_args)) {
        if (int(row.cmd) != command)
            continue;
        const u16 type = IW_IS_SET(command) ? row.set_args : row.get_args;
        const Payload payload = {command, private_item_size(type), u32(type & IW_PRIV_SIZE_MASK)};
        const bool in_record = (type & IW_PRIV_SIZE_FIXED) && payload.item * payload.at_most <= IFNAMSIZ;
        return in_record ? Payload{} : payload;
    }
    return {};
}

int call_handler_with_payload(NetDevice *dev, WirelessHandler handler, iwreq &request, const Payload &payload)
{
    iw_point &user = request.u.data;
    WirelessInfo info = {.cmd = u16(payload.command)};
    const bool set = IW_IS_SET(payload.command);
    const u32 room = user.length;

    u32 items = payload.at_most;
    if (!user.pointer && (room || !set))
        return -T_EFAULT;
    if (set && room > items)
        return -T_E2BIG;
    if (!set && payload.caller_decides)
        items = std::max(items, room);

    std::vector<char> extra(items * payload.item);
    if (set && copy_from_user(extra.data(), user.pointer, room * payload.item))
        return -T_EFAULT;

    const int result = handler(dev, &info, &request.u, extra.data());
    if (result < 0 || set)
        return result;

    const bool standard = payload.command < SIOCIWFIRSTPRIV;
    if (standard && user.length > room)
        return -T_E2BIG;
    const u32 filled = std::min<u32>(user.length, items) * payload.item;
    return copy_to_user(user.pointer, extra.data(), filled) ? -T_EFAULT : result;
}

int call_standard_handler(NetDevice *dev, WirelessHandler handler, int command, iwreq &request)
{
    for (const Payload &payload : kPayloads)
        if (payload.command == command)
            return call_handler_with_payload(dev, handler, request, payload);
    WirelessInfo info = {.cmd = u16(command)};
    return handler(dev, &info, &request.u, nullptr);
}

int call_private_handler(NetDevice *dev, WirelessHandler handler, int command, iwreq &request)
{
    const Payload payload = private_payload(*dev->wireless_handlers, command);
    if (payload.item && payload.at_most)
        return call_handler_with_payload(dev, handler, request, payload);
    WirelessInfo info = {.cmd = u16(command)};
    return handler(dev, &info, &request.u, reinterpret_cast<char *>(&request.u));
}

int copy_private_command_table(const WirelessHandlers &handlers, iw_point &user)
{
    const u32 room = user.length;
    user.length = handlers.num_private_args;
    if (!user.pointer)
        return -T_EFAULT;
    if (room < handlers.num_private_args)
        return -T_E2BIG;
    const std::size_t size = handlers.num_private_args * sizeof(iw_priv_args);
    return copy_to_user(user.pointer, handlers.private_args, size) ? -T_EFAULT : 0;
}

int copy_wireless_stats(NetDevice *dev, iw_point &user)
{
    const auto get = dev->wireless_handlers ? dev->wireless_handlers->get_wireless_stats : nullptr;
    iw_statistics *stats = get ? get(dev) : nullptr;
    if (!stats)
        return -T_EOPNOTSUPP;
    if (user.length < sizeof *stats)
        return -T_E2BIG;

    user.length = sizeof *stats;
    const bool copied = copy_to_user(user.pointer, stats, sizeof *stats) == 0;
    if (user.flags) // the caller requests that the values are marked as read
        stats->qual.updated &= u8(~IW_QUAL_ALL_UPDATED);
    return copied ? 0 : -T_EFAULT;
}

bool has_payload(u32 event)
{
    switch (event) {
    case SIOCGIWAP:
    case IWEVTXDROP:
    case IWEVQUAL:
    case IWEVREGISTERED:
    case IWEVEXPIRED:
        return false;
    default:
        return true;
    }
}

} // namespace

void wireless_send_event(NetDevice *dev, u32 event, const iwreq_data *data, const char *extra)
{
    static_assert(sizeof *data == 16);
    const u32 length = extra && has_payload(event) ? data->data.length : 0;
    if (length > (event == IWEVCUSTOM ? IW_CUSTOM_MAX : IW_GENERIC_IE_MAX)) {
        const Arg args[] = {dev->name, event, length};
        return log_write(0, 1, "%s: wireless event 0x%x is too big (%u bytes), dropped\n", args);
    }

    const auto *record = reinterpret_cast<const u8 *>(data);
    kernel().events.push_back(
        {dev->name, event, {record, record + sizeof *data}, std::string(extra ? extra : "", length)});
}

int detail::device_ioctl(NetDevice *dev, int command, iwreq &request)
{
    const WirelessHandlers *handlers = dev->wireless_handlers;
    const bool wireless = command >= SIOCIWFIRST && command <= SIOCIWLAST;

    if (wireless) {
        const bool shows_keys = command == SIOCGIWENCODE || command == SIOCGIWENCODEEXT;
        if ((IW_IS_SET(command) || shows_keys) && !capable_net_admin())
            return -T_EPERM;
        if (command == SIOCGIWSTATS)
            return copy_wireless_stats(dev, request.u.data);
        if (command == SIOCGIWPRIV && handlers)
            return copy_private_command_table(*handlers, request.u.data);
    }
    if (wireless && handlers) {
        const int slot = command - SIOCIWFIRST;
        const int private_slot = command - SIOCIWFIRSTPRIV;
        if (private_slot < 0 && slot < handlers->num_standard && handlers->standard[slot])
            return call_standard_handler(dev, handlers->standard[slot], command, request);
        if (private_slot >= 0 && private_slot < handlers->num_private && handlers->priv[private_slot])
            return call_private_handler(dev, handlers->priv[private_slot], command, request);
    }
    return dev->netdev_ops->do_ioctl ? dev->netdev_ops->do_ioctl(dev, &request, command) : -T_EOPNOTSUPP;
}

} // namespace kern
