#include "ql_wifi/embedded/common/profile/profile_file.h"

#include "ql_wifi/os/linux/file.h"
#include "ql_wifi/os/linux/log.h"

#include <algorithm>
#include <cstring>

static Status open_file(OS_FILE *file, const char *path, u32 flags)
{
    const int error = os_file_open(file, path, flags, 0);
    if (error == 0)
        return STATUS_OK;
    LOG(LOG_CFG, LOG_ERROR, "Open file \"%s\" failed!\n", path);
    return error == -T_ENOENT ? PROFILE_MISSING : STATUS_FAIL;
}

// Closes the file. An error of an earlier write may be reported only now.
static Status close_file(OS_FILE *file, const char *path)
{
    if (os_file_close(file) == 0)
        return STATUS_OK;
    LOG(LOG_CFG, LOG_ERROR, "Close file \"%s\" failed(errCode=%d)!\n", path, STATUS_FAIL);
    return STATUS_FAIL;
}

// True: the file contains zeros where text should be, as after a power cut during a write. Such a file is refused: if
// it has lost the line with a passphrase, a network would start without encryption. Zeros behind a complete line are
// allowed, and so is a single zero at the end of the file, which only ends the string.
static bool has_zeroed_text(const char *text, s32 bytes)
{
    const s32 len = s32(std::strlen(text));
    return len < bytes && (len == 0 || (len + 1 < bytes && text[len - 1] != '\n'));
}

Status read_profile(const char *path, char *text)
{
    OS_FILE file;
    if (const Status status = open_file(&file, path, OS_FILE_RDONLY); status != STATUS_OK)
        return status;

    constexpr u64 room = PROFILE_TEXT_SIZE - 1;
    const s32 bytes = os_file_read(&file, text, u32(file.size ? std::min(file.size, room) : room));
    if (bytes <= 0)
        LOG(LOG_CFG, LOG_ERROR, "Read file \"%s\" failed(errCode=%d)!\n", path, bytes);
    const Status closed = close_file(&file, path);
    if (has_zeroed_text(text, bytes)) {
        LOG(LOG_CFG, LOG_ERROR, "\"%s\" holds zeros: it was lost while somebody wrote it\n", path);
        return STATUS_FAIL;
    }
    if (std::strchr(text, '\r'))
        LOG(LOG_CFG, LOG_ERROR, "\"%s\" has another system's line ends: names and passphrases have them, too\n", path);
    if (std::strlen(text) >= room)
        LOG(LOG_CFG, LOG_ERROR, "\"%s\" is too long: what stands behind its first %d bytes doesn't count\n", path,
            room);
    return bytes < 0 ? STATUS_FAIL : closed;
}

// Writes the text. Returns 0, an error, or the number of bytes if only a part was written.
static s32 write_all(OS_FILE *file, const char *text, u32 len)
{
    const s32 written = os_file_write(file, text, len);
    return written == s32(len) ? 0 : written ? written : -T_EIO;
}

// Overwrites the rest of an older, longer text with empty lines. With T_O_SYNC, each write takes milliseconds, so the
// lines are written in large pieces.
static s32 overwrite_rest_with_newlines(OS_FILE *file, u64 len)
{
    char lines[256];
    os_fill_mem(lines, sizeof lines, '\n');
    s32 failed = 0;
    for (u64 at = len; at < file->size && !failed; at += sizeof lines)
        failed = write_all(file, lines, u32(std::min<u64>(file->size - at, sizeof lines)));
    return failed;
}

// Writes over the old text. If the file were truncated first, a full disk could lose both the old and the new text.
Status write_profile(const char *path, const char *text, bool is_own)
{
    OS_FILE file;
    if (const Status status = open_file(&file, path, T_O_WRONLY | (is_own ? T_O_CREAT | T_O_NOFOLLOW : T_O_SYNC));
        status != STATUS_OK)
        return status;

    u32 len = u32(std::strlen(text));
    // ignores empty lines at the end, which overwrite_rest_with_newlines() has written
    while (len > 1 && text[len - 1] == '\n' && text[len - 2] == '\n')
        len--;
    s32 failed = os_file_set_mode(&file, FILE_MODE_OWNER_ONLY); // an older file may be readable for others
    if (!failed)
        failed = write_all(&file, text, len);
    if (!failed)
        failed = overwrite_rest_with_newlines(&file, len);
    if (failed)
        LOG(LOG_CFG, LOG_ERROR, "Write file \"%s\" failed(errCode=%d)!\n", path, failed);
    const Status closed = close_file(&file, path);
    return failed ? STATUS_FAIL : closed;
}
