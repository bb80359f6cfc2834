// Reads and writes profile files. Their text contains keys and passphrases, so the memory for it is cleared before it
// is freed.
#pragma once

#include "ql_wifi/embedded/common/profile/profile_text.h"
#include "ql_wifi/os/linux/memory.h"

// A buffer for secret text. It begins with zeros, and is cleared again before it is freed. It is null if memory was
// short, so check it before use.
class SecretText {
  public:
    SecretText(VSMP_ADAPTER *pAd, u32 size) : size(size)
    {
        if (os_alloc_mem_suspend(pAd, &text, size) == STATUS_OK)
            os_zero_mem(text, size);
    }
    ~SecretText()
    {
        if (!text)
            return;
        os_zero_mem(text, size);
        os_free_mem(text);
    }
    SecretText(const SecretText &) = delete;
    operator char *() const { return text; }

  private:
    char *text = nullptr;
    const u32 size;
};

constexpr Status PROFILE_MISSING = Status(2);

// Reads up to PROFILE_TEXT_SIZE - 1 bytes of a file, which may be empty. Returns PROFILE_MISSING if there is no such
// file.
Status read_profile(const char *path, char *text);
// Writes a profile file that only its owner can read. is_own: the driver writes this file at each start, creates it if
// it is missing, and accepts no symbolic link. Otherwise the file belongs to the administrator: it must exist, may be a
// link, and is safe from a power failure once this function has returned STATUS_OK.
Status write_profile(const char *path, const char *text, bool is_own = false);
