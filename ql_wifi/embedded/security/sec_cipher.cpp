#include "ql_wifi/embedded/security/sec_cipher.h"

#include "ql_wifi/records/security.h"

u8 SecHWCipherSuitMapping(u32 cipher)
{
    static constexpr struct {
        u32 ciphers;
        u8 suit;
    } kSuits[] = {{CIPHER_NONE, 0},     {CIPHER_WEP, 1},      {CIPHER_TKIP, 2},    {CIPHER_CCMP128, 4},
                  {CIPHER_CCMP256, 10}, {CIPHER_GCMP128, 11}, {CIPHER_GCMP256, 12}};
    for (const auto &row : kSuits)
        if (cipher & row.ciphers)
            return row.suit;
    return 0;
}
