// User processes: their memory, their rights, and their socket ioctls.
#include "platform/kernel/internal.h"

#include <cstring>
#include <linux/wireless.h>
#include <utility>

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(start, size) ((void)(start), (void)(size))
#define ASAN_UNPOISON_MEMORY_REGION(start, size) ((void)(start), (void)(size))
#endif

namespace kern {
namespace {

struct Region {
    std::vector<u8> bytes;
    std::size_t readable, writable;
};

struct Users {
    std::map<const u8 *, Region> memory; // the key is the start address
    bool memory_closed;
    Thread *unprivileged;
} state;

// Closes or opens the memory of user processes. During an ioctl, this memory is closed, and only the copy functions
// reach it. A driver that uses a user pointer directly then causes a report of the address sanitizer.
void set_user_memory_protected(bool close)
{
    state.memory_closed = close;
    for (auto &[start, region] : state.memory) {
        if (close)
            ASAN_POISON_MEMORY_REGION(start, region.bytes.size());
        else
            ASAN_UNPOISON_MEMORY_REGION(start, region.bytes.size());
    }
}

// Returns how many bytes, from this address on, a process may read or write. limit: &Region::readable or
// &Region::writable.
std::size_t accessible_bytes(const void *user, std::size_t Region::*limit)
{
    const auto *address = static_cast<const u8 *>(user);
    auto after = state.memory.upper_bound(address);
    if (after == state.memory.begin())
        return 0;
    const auto &[start, region] = *--after;
    const auto offset = std::size_t(address - start);
    return offset < region.*limit ? region.*limit - offset : 0;
}

void copy_user_bytes(void *to, const void *from, std::size_t length, const void *user)
{
    if (!length)
        return;
    ASAN_UNPOISON_MEMORY_REGION(user, length);
    std::memcpy(to, from, length);
    if (state.memory_closed)
        ASAN_POISON_MEMORY_REGION(user, length);
}

} // namespace

bool is_user_memory_accessible(const void *user, std::size_t length)
{
    return std::min(accessible_bytes(user, &Region::readable), accessible_bytes(user, &Region::writable)) >= length;
}

std::size_t copy_from_user(void *to, const void *user, std::size_t length)
{
    might_sleep("copy_from_user");
    const std::size_t copied = std::min(length, accessible_bytes(user, &Region::readable));
    copy_user_bytes(to, user, copied, user);
    if (copied < length)
        std::memset(static_cast<u8 *>(to) + copied, 0, length - copied);
    return length - copied;
}

std::size_t copy_to_user(void *user, const void *from, std::size_t length)
{
    might_sleep("copy_to_user");
    const std::size_t copied = std::min(length, accessible_bytes(user, &Region::writable));
    copy_user_bytes(user, from, copied, user);
    return length - copied;
}

u8 *Kernel::mapUserMemory(std::size_t size, std::size_t readable, std::size_t writable)
{
    Region region = {std::vector<u8>(std::max<std::size_t>(size, 1)), std::min(readable, size),
                     std::min(writable, size)};
    u8 *start = region.bytes.data();
    state.memory.emplace(start, std::move(region));
    return start;
}

void Kernel::unmapUserMemory(u8 *start)
{
    if (!state.memory.erase(start))
        panic("userUnmap: %p was not mapped", static_cast<void *>(start));
}

bool capable_net_admin() { return !state.unprivileged || current() != state.unprivileged; }

void Kernel::runAsUser(bool administrator, const std::function<void()> &what)
{
    Thread *const before = std::exchange(state.unprivileged, administrator ? nullptr : current());
    what();
    state.unprivileged = before;
}

int Kernel::ioctl(const std::string &name, int command, iwreq &request)
{
    rtnl_lock();
    NetDevice *dev = device(name);
    iwreq copy = request;
    int result = -T_ENODEV;
    if (dev) {
        std::memcpy(copy.ifr_name, dev->name, sizeof copy.ifr_name);
        set_user_memory_protected(true);
        result = detail::device_ioctl(dev, command, copy);
        set_user_memory_protected(false);
    }
    rtnl_unlock();

    // A "set" request of the wireless extensions returns only its result. The caller's record stays unchanged.
    const bool wireless_set = command >= SIOCIWFIRST && command <= SIOCIWLAST && IW_IS_SET(command);
    if (result >= 0 && !wireless_set)
        request = copy;
    return result;
}

namespace detail {
const Part user_part = {
    .boot = [](const Options &) { state = {}; },
    .shutdown = [] { state = {}; },
    .count = [](Ledger &) {},
    .describe = [](std::string &) {},
};
} // namespace detail

} // namespace kern
