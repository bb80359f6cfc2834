// The board's file system is one folder of the host machine, and no access leaves this folder: resolve_path() checks
// each step of a path before the host machine follows it. A symbolic link with an absolute target starts again at the
// board's root, as on the board.
#include "platform/kernel/file.h"
#include "platform/kernel/internal.h"

#include <cerrno>
#include <climits>
#include <deque>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <list>
#include <map>
#include <sys/stat.h>
#include <unistd.h>

namespace kern {
namespace {

struct OpenFile : File {
    std::string path;
    const void *origin;
};

struct Image : Firmware {
    std::string name;
    const void *origin;
    std::vector<u8> bytes;
};

struct Files {
    std::string root;
    std::list<OpenFile> open;
    std::list<Image> images;
    // Old contents of files whose new content has not reached the flash yet. The keys are paths on the host machine.
    std::map<std::string, std::string> unsynced;
} state;

// Converts an error number of the host machine to a negative one of the target. Up to 34, the numbers are the same on
// both. Other numbers without a case here become -T_EIO.
int convert_host_errno(int host)
{
    switch (host) {
    case ENAMETOOLONG:
        return -T_ENAMETOOLONG;
    case ELOOP:
        return -T_ELOOP;
    default:
        return host <= 34 ? -host : -T_EIO;
    }
}

void prepend_path_steps(std::deque<std::string> &steps, std::string_view path)
{
    std::vector<std::string> more;
    while (!path.empty()) {
        const std::size_t end = std::min(path.find('/'), path.size());
        if (const auto step = path.substr(0, end); !step.empty() && step != ".")
            more.emplace_back(step);
        path.remove_prefix(std::min(end + 1, path.size()));
    }
    steps.insert(steps.begin(), more.begin(), more.end());
}

// Resolves a path of the board. "host" becomes the path on the host machine, without symbolic links. Returns 0 or -T_*.
int resolve_path(std::string_view path, bool follow_last, std::string &host)
{
    if (state.root.empty())
        return -T_ENOENT;

    std::deque<std::string> steps;
    prepend_path_steps(steps, path);
    if (std::find(steps.begin(), steps.end(), "..") != steps.end())
        return -T_EACCES;

    host = state.root;
    for (int links = 0; !steps.empty();) {
        const std::string step = std::move(steps.front());
        steps.pop_front();
        if (step == "..") { // comes from the target of a symbolic link: ".." in the path itself was refused above
            if (host.size() == state.root.size())
                return -T_EACCES;
            host.erase(host.rfind('/'));
            continue;
        }

        const std::string next = host + "/" + step;
        char target[PATH_MAX];
        const ssize_t length = readlink(next.c_str(), target, sizeof target);
        if (length < 0) {
            host = next;
            continue;
        }
        if (++links > 40 || (steps.empty() && !follow_last))
            return -T_ELOOP;
        if (length > 0 && target[0] == '/')
            host = state.root;
        prepend_path_steps(steps, {target, std::size_t(length)});
    }
    return 0;
}

int host_open_flags(u32 flags)
{
    int host = O_CLOEXEC | O_NOFOLLOW;
    host |= flags & T_O_RDWR ? O_RDWR : flags & T_O_WRONLY ? O_WRONLY : O_RDONLY;
    host |= flags & T_O_CREAT ? O_CREAT : 0;
    host |= flags & T_O_TRUNC ? O_TRUNC : 0;
    host |= flags & T_O_NONBLOCK ? O_NONBLOCK : 0;
    return host;
}

// Before a file is opened for writing, stores what the flash contains of it. lose_unsynced_writes() restores this.
// is_synced: the writes will reach the flash at once, so the old content is no longer needed.
void note_flash_content(const std::string &host, bool is_synced)
{
    if (is_synced) {
        state.unsynced.erase(host);
        return;
    }
    std::ifstream old;
    if (std::filesystem::is_regular_file(host))
        old.open(host, std::ios::binary);
    state.unsynced.try_emplace(host, std::istreambuf_iterator(old), std::istreambuf_iterator<char>());
}

int open_host_file(const char *path, u32 flags)
{
    std::string host;
    if (const int refused = resolve_path(path, !(flags & T_O_NOFOLLOW), host))
        return refused;
    if (flags & (T_O_WRONLY | T_O_RDWR))
        note_flash_content(host, flags & T_O_SYNC);
    const int fd = open(host.c_str(), host_open_flags(flags), 0600);
    return fd < 0 ? convert_host_errno(errno) : fd;
}

u64 file_size_of(int fd)
{
    struct stat about = {};
    return fstat(fd, &about) == 0 ? u64(about.st_size) : 0;
}

} // namespace

File *file_open(const char *path, u32 flags, int *error)
{
    might_sleep("file_open");
    if (detail::should_fail(&Faults::allocation, &Faults::allocations)) {
        *error = -T_ENOMEM;
        return nullptr;
    }

    const int fd = open_host_file(path, flags);
    *error = std::min(fd, 0);
    if (fd < 0)
        return nullptr;
    return &state.open.emplace_back(
        OpenFile{{.size = file_size_of(fd), .host = fd}, path, __builtin_return_address(0)});
}

s64 file_read(File *file, void *to, std::size_t length)
{
    might_sleep("file_read");
    if (detail::should_fail(&Faults::file_read))
        return -T_EIO;

    constexpr std::size_t page = 4096;
    const ssize_t n = pread(file->host, to, std::min(length, page), off_t(file->position));
    if (n < 0)
        return convert_host_errno(errno);
    file->position += u64(n);
    return n;
}

s64 file_write(File *file, const void *from, std::size_t length)
{
    might_sleep("file_write");
    if (detail::should_fail(&Faults::file_write))
        return -T_ENOSPC;

    const ssize_t n = pwrite(file->host, from, length, off_t(file->position));
    if (n < 0)
        return convert_host_errno(errno);
    file->position += u64(n);
    return n;
}

void file_seek(File *file, s64 position) { file->position = u64(position); }

bool file_is_regular(const File *file)
{
    struct stat about = {};
    return fstat(file->host, &about) == 0 && S_ISREG(about.st_mode);
}

int file_set_mode(File *file, u32 mode)
{
    return fchmod(file->host, mode) == 0 ? 0 : errno == EPERM ? -T_EPERM : -T_EIO;
}

int file_close(File *file)
{
    might_sleep("file_close");

    const auto open = std::find_if(state.open.begin(), state.open.end(), [&](OpenFile &f) { return &f == file; });
    if (open == state.open.end())
        panic("file_close: %p is no open file", static_cast<void *>(file));

    const int result = close(file->host) ? convert_host_errno(errno) : 0;
    state.open.erase(open);
    return kernel().faults.file_close ? -T_EIO : result;
}

void lose_unsynced_writes()
{
    for (const auto &[path, old] : state.unsynced)
        std::ofstream(path, std::ios::binary) << old;
    state.unsynced.clear();
}

int request_firmware(const Firmware **firmware, const char *name, Device *)
{
    might_sleep("request_firmware");
    *firmware = nullptr;

    const int fd = open_host_file((std::string("/lib/firmware/") + name).c_str(), T_O_RDONLY);
    if (fd < 0)
        return fd;

    Image image = {{}, name, __builtin_return_address(0), std::vector<u8>(file_size_of(fd))};
    const ssize_t n = pread(fd, image.bytes.data(), image.bytes.size(), 0);
    const int error = n < 0 ? convert_host_errno(errno) : 0;
    close(fd);
    if (error)
        return error;
    if (detail::should_fail(&Faults::allocation, &Faults::allocations))
        return -T_ENOMEM;

    state.images.push_back(std::move(image));
    Image &kept = state.images.back();
    kept.data = kept.bytes.data();
    kept.size = std::size_t(n);
    *firmware = &kept;
    return 0;
}

void release_firmware(const Firmware *firmware)
{
    if (firmware && !state.images.remove_if([&](const Image &image) { return &image == firmware; }))
        panic("release_firmware: %p is no image of the loader", static_cast<const void *>(firmware));
}

namespace detail {

static void boot(const Options &options)
{
    state.root = options.root;
    while (state.root.ends_with('/'))
        state.root.pop_back();
    if (state.root.empty() && !options.root.empty())
        state.root = "/.";
}

static void shutdown()
{
    for (const OpenFile &file : state.open)
        close(file.host);
    state = {};
}

static void describe(std::string &text)
{
    for (const OpenFile &file : state.open)
        text += "file " + file.path + ", opened by " + format_symbol(file.origin) + "\n";
    for (const Image &image : state.images)
        text += "firmware image " + image.name + ", requested by " + format_symbol(image.origin) + "\n";
}

const Part file_part = {
    .boot = boot,
    .shutdown = shutdown,
    .count = [](Ledger &ledger) { ledger.files += state.open.size() + state.images.size(); },
    .describe = describe,
};

} // namespace detail

} // namespace kern
