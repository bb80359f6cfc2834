#include "board/iwpriv.h"

#include <algorithm>
#include <cstring>
#include <linux/wireless.h>

using namespace kern;

namespace {

constexpr std::size_t kBufferSize = 4096; // bytes for a command's text, and for its answer

// Memory of a user process, for one ioctl.
class UserBuffer {
  public:
    UserBuffer(Kernel &kernel, std::size_t size) : kernel(kernel), start(kernel.mapUserMemory(size, size, size)) {}
    ~UserBuffer() { kernel.unmapUserMemory(start); }
    UserBuffer(const UserBuffer &) = delete;
    u8 *data() const { return start; }

  private:
    Kernel &kernel;
    u8 *start;
};

bool is_text_type(u16 type) { return (type & IW_PRIV_TYPE_MASK) == IW_PRIV_TYPE_CHAR && (type & IW_PRIV_SIZE_MASK); }

} // namespace

std::vector<PrivateCommand> private_commands(Kernel &kernel, const std::string &device)
{
    constexpr u16 rows = 128;
    const UserBuffer buffer(kernel, rows * sizeof(iw_priv_args));
    iwreq request = {};
    request.u.data = {.pointer = buffer.data(), .length = rows};
    if (kernel.ioctl(device, SIOCGIWPRIV, request) < 0)
        return {};

    std::vector<PrivateCommand> commands;
    for (u16 i = 0; i < request.u.data.length; i++) {
        iw_priv_args row;
        std::memcpy(&row, buffer.data() + i * sizeof row, sizeof row);
        commands.push_back({{row.name, strnlen(row.name, sizeof row.name)},
                            int(row.cmd),
                            is_text_type(row.set_args),
                            is_text_type(row.get_args)});
    }
    return commands;
}

PrivateAnswer iwpriv(Kernel &kernel, const std::string &device, const std::string &name, const std::string &text)
{
    const auto commands = private_commands(kernel, device);
    const auto command = std::find_if(commands.begin(), commands.end(), [&](auto &c) { return c.name == name; });
    if (command == commands.end())
        return {kernel.device(device) ? -T_EOPNOTSUPP : -T_ENODEV, {}};
    if (text.size() >= kBufferSize)
        return {-T_E2BIG, {}};

    const UserBuffer buffer(kernel, kBufferSize);
    std::copy(text.begin(), text.end(), buffer.data());
    iwreq request = {};
    request.u.data = {.pointer = buffer.data(), .length = u16(text.size() + 1)};
    const int result = kernel.ioctl(device, command->number, request);

    if (result < 0 || !command->gives_text)
        return {result, {}};
    const auto *answer = reinterpret_cast<const char *>(buffer.data());
    return {result, {answer, strnlen(answer, std::min<std::size_t>(request.u.data.length, kBufferSize))}};
}
