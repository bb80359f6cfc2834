#include "ql_wifi/embedded/security/random_byte.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/random.h"

u8 RandomByte(VSMP_ADAPTER *)
{
    u8 byte;
    os_random_bytes(&byte, 1);
    return byte;
}

u8 RandomByte2(VSMP_ADAPTER *)
{
    LOG(LOG_MGMT, LOG_OFF, "%s(%d): Not support for HIF_QL yet!\n", __func__, __LINE__);
    return 0;
}
