// Who may read and write a file.
#pragma once

#include "platform/kernel/file.h"

namespace kern {

int file_set_mode(File *, u32 mode); // 0 or -T_...

} // namespace kern
