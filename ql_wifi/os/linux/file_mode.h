// Who may read and write a file.
#pragma once

#include "ql_wifi/os/linux/file.h"

#include "platform/kernel/file_mode.h"

constexpr u32 FILE_MODE_OWNER_ONLY = 0600;

inline int os_file_set_mode(OS_FILE *handle, u32 mode)
{
    return kern::file_set_mode(handle->file, mode);
} // 0 or -T_...
