// Profiles as files. Their texts hold keys and passphrases: memory is cleared before it is given back.
#pragma once

#include "ql_wifi/embedded/common/profile/profile_text.h"
#include "ql_wifi/os/linux/memory.h"

// Zeroed to begin with, and zeroed again at the end. Check it before use: there may be no memory.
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

constexpr int PROFILE_MISSING = 2;

// The first PROFILE_TEXT_SIZE - 1 bytes of a file, which may be empty. 0, or the status of what went wrong.
int read_profile(const char *path, char *text);
// Readable for its owner only. The driver's own file is made when it is missing; one of the card's owner may be a link.
int write_profile(const char *path, const char *text, bool is_own = false);
