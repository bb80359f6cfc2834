// Files of the board's root file system. Only threads may call these functions. A path stays below the root: ".." in a
// path is refused, and so are symbolic links that lead out of the root.
#pragma once

#include "platform/kernel/types.h"

namespace kern {

struct File {
    u64 size; // size of the file in bytes when it was opened
    u64 position;
    int host; // file descriptor of the host machine, used only by file.cpp
};

// Opens a file. flags: T_O_*. A new file gets the mode 0600. Returns null if the file can't be opened, with an error
// number such as -T_ENOENT in *error.
File *file_open(const char *path, u32 flags, int *error);
// Returns the number of bytes, 0 at the end of the file, or an error number such as -T_EIO. As on Linux, one call may
// return only a part of the bytes, and an error in the rest of the file is reported by the next call. This kernel
// returns at most 4,096 bytes.
s64 file_read(File *, void *, std::size_t);
s64 file_write(File *, const void *, std::size_t); // returns the number of bytes, or an error such as -T_ENOSPC
void file_seek(File *, s64 position);
bool file_is_regular(const File *);  // false for a device, a pipe or a folder
int file_set_mode(File *, u32 mode); // mode: permission bits, such as 0600. Returns 0, -T_EPERM or -T_EIO
int file_close(File *);              // returns 0 or an error such as -T_EIO: an earlier write may fail only now

// Changes the files as a power failure does. Linux may keep written data in memory for half a minute, so a file that
// was last opened for writing without T_O_SYNC gets its old content back.
void lose_unsynced_writes();

} // namespace kern
