// Files of the board's root file system, from thread context. A path stays below the root: ".." and links
// that lead out are refused.
#pragma once

#include "platform/kernel/types.h"

namespace kern {

struct File {
    u64 size; // when it was opened
    u64 position;
    int host; // the kernel's
};

// T_O_* flags. Files are created with mode 0600. Null and -T_... in *error when it can't be opened.
File *file_open(const char *path, u32 flags, int *error);
s64 file_read(File *, void *, std::size_t);        // bytes, 0 at the end, or -T_...
s64 file_write(File *, const void *, std::size_t); // bytes or -T_...
void file_seek(File *, s64 position);
bool file_is_regular(const File *);  // no device, pipe or folder
int file_set_mode(File *, u32 mode); // who may read and write it; 0 or -T_...
int file_close(File *);              // 0 or -T_...: a write may fail as late as here

} // namespace kern
