#include "ql_wifi/embedded/security/random_byte.h"

#include "ql_wifi/os/linux/random.h"

u8 RandomByte(VSMP_ADAPTER *)
{
    u8 byte;
    os_random_bytes(&byte, 1);
    return byte;
}
