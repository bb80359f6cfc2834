#include "ql_wifi/embedded/common/profile/profile_file.h"

#include "ql_wifi/os/linux/file.h"
#include "ql_wifi/os/linux/log.h"

#include <algorithm>
#include <cstring>

static int open_file(OS_FILE *file, const char *path, u32 flags)
{
    const int error = os_file_open(file, path, flags, 0);
    if (error == 0)
        return STATUS_OK;
    LOG(LOG_CFG, LOG_ERROR, "Open file \"%s\" failed!\n", path);
    return error == -T_ENOENT ? PROFILE_MISSING : STATUS_FAIL;
}

// A write may fail as late as here.
static int close_file(OS_FILE *file, const char *path)
{
    if (os_file_close(file) == 0)
        return STATUS_OK;
    LOG(LOG_CFG, LOG_ERROR, "Close file \"%s\" failed(errCode=%d)!\n", path, STATUS_FAIL);
    return STATUS_FAIL;
}

int read_profile(const char *path, char *text)
{
    OS_FILE file;
    if (const int status = open_file(&file, path, OS_FILE_RDONLY))
        return status;

    constexpr u64 room = PROFILE_TEXT_SIZE - 1;
    const s32 bytes = os_file_read(&file, text, u32(file.size ? std::min(file.size, room) : room));
    if (bytes <= 0)
        LOG(LOG_CFG, LOG_ERROR, "Read file \"%s\" failed(errCode=%d)!\n", path, bytes);
    const int closed = close_file(&file, path);
    return bytes < 0 ? bytes : closed;
}

int write_profile(const char *path, const char *text)
{
    OS_FILE file;
    if (const int status = open_file(&file, path, T_O_WRONLY | T_O_CREAT | T_O_TRUNC | T_O_NOFOLLOW))
        return status;

    const s32 len = s32(std::strlen(text));
    s32 written = os_file_set_mode(&file, FILE_MODE_OWNER_ONLY); // it may have been there before
    if (written == 0)
        written = os_file_write(&file, text, u32(len));
    if (written != len)
        LOG(LOG_CFG, LOG_ERROR, "Write file \"%s\" failed(errCode=%d)!\n", path, written);
    const int closed = close_file(&file, path);
    return written != len ? STATUS_FAIL : closed;
}
