// Reads and writes files of the root file system, and loads firmware images with the kernel's firmware loader. These
// functions may sleep. -T_* stands for the kernel's error numbers, such as -T_ENOENT.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include "platform/kernel/file.h"

struct VSMP_ADAPTER;

enum : u32 { // open modes of the driver. Other values are passed to the kernel as T_O_* flags
    OS_FILE_RDONLY = 0xF01,
    OS_FILE_WRONLY = 0xF02,
    OS_FILE_CREATE = 0xF03,
    OS_FILE_TRUNC = 0xF04,
};
// Open flags for a dump file in a world-writable folder such as /tmp. An existing file is emptied, and a symbolic link
// is refused.
constexpr u32 OS_FILE_DUMP = T_O_WRONLY | T_O_CREAT | T_O_TRUNC | T_O_NOFOLLOW;

struct OS_FILE {
    kern::File *file;
    u8 failed; // 1: the file could not be opened
    u64 size;
};

int VsmpOSFileOpen(kern::File **, const char *path, u32 flags, u32 mode); // returns 0, or -T_* and a null file
int VsmpOSFileClose(kern::File *); // returns 0 or -T_*. Some write errors are reported only here
void VsmpOSFileSeek(kern::File *, s32 position);
// Reads len bytes, or fewer if the file ends before. Returns the number of bytes, or -1 if any of them can't be read.
s32 VsmpOSFileRead(kern::File *, void *buf, u32 len);
s32 VsmpOSFileWrite(kern::File *, const void *buf, u32 len);

int os_file_open(OS_FILE *, const char *path, u32 flags, u32 mode); // returns 0 or -T_*
int os_file_close(OS_FILE *);
s32 os_file_read(OS_FILE *, void *buf, u32 len); // returns the number of bytes, or -1
s32 os_file_write(OS_FILE *, const void *buf, u32 len);
void os_file_seek(OS_FILE *, s32 position);
inline bool os_file_is_regular(const OS_FILE *handle) { return kern::file_is_regular(handle->file); }

constexpr u32 FILE_MODE_OWNER_ONLY = 0600;
inline int os_file_set_mode(OS_FILE *handle, u32 mode) // returns 0 or -T_*
{
    return kern::file_set_mode(handle->file, mode);
}

// Copies the firmware image "name" into a new buffer, which the caller frees with VsmpOsVfree. Returns 0, or -T_* and a
// null buffer.
int os_load_code_from_bin(VSMP_ADAPTER *, u8 **image, const char *name, u32 *length);
