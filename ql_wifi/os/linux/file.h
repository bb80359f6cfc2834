// Files of the root file system, from thread context, and images from the kernel's loader.
#pragma once

#include "ql_wifi/os/linux/types.h"

#include "platform/kernel/file.h"

struct VSMP_ADAPTER;

enum : u32 { // the driver's open codes; anything else is the kernel's own flags
    OS_FILE_RDONLY = 0xF01,
    OS_FILE_WRONLY = 0xF02,
    OS_FILE_CREATE = 0xF03,
    OS_FILE_TRUNC = 0xF04,
};
// What a dump below a world-writable folder is opened with: written anew, no link followed.
constexpr u32 OS_FILE_DUMP = T_O_WRONLY | T_O_CREAT | T_O_TRUNC | T_O_NOFOLLOW;

struct OS_FILE { // the handle record
    kern::File *file;
    u8 failed; // the open did
    u64 size;
};

int VsmpOSFileOpen(kern::File **, const char *path, u32 flags, u32 mode); // 0, or -T_... and null
int VsmpOSFileClose(kern::File *);                                        // a write may fail as late as here
void VsmpOSFileSeek(kern::File *, s32 position);
s32 VsmpOSFileRead(kern::File *, void *buf, u32 len); // bytes or -1
s32 VsmpOSFileWrite(kern::File *, const void *buf, u32 len);

int os_file_open(OS_FILE *, const char *path, u32 flags, u32 mode); // 0 or -T_...
int os_file_close(OS_FILE *);
s32 os_file_read(OS_FILE *, void *buf, u32 len); // bytes or negative
s32 os_file_write(OS_FILE *, const void *buf, u32 len);
void os_file_seek(OS_FILE *, s32 position);
inline bool os_file_is_regular(const OS_FILE *handle) { return kern::file_is_regular(handle->file); }

constexpr u32 FILE_MODE_OWNER_ONLY = 0600;
inline int os_file_set_mode(OS_FILE *handle, u32 mode) // 0 or -T_...
{
    return kern::file_set_mode(handle->file, mode);
}

// 0 or -T_...; the caller frees the buffer with os_free_mem. Null without an image.
int os_load_code_from_bin(VSMP_ADAPTER *, u8 **image, const char *name, u32 *length);
