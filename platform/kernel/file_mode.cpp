#include "platform/kernel/file_mode.h"

#include <cerrno>
#include <sys/stat.h>

namespace kern {

int file_set_mode(File *file, u32 mode)
{
    return fchmod(file->host, mode) == 0 ? 0 : errno == EPERM ? -T_EPERM : -T_EIO;
}

} // namespace kern
