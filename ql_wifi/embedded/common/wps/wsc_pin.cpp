#include "ql_wifi/embedded/common/wps/wsc_pin.h"

int ValidateChecksum(u32 pin)
{
    u32 sum = 0;
    for (u32 weight = 1; pin; pin /= 10, weight ^= 2) // 1 and 3 in turn, from the right
        sum += weight * (pin % 10);
    return sum % 10 == 0;
}
