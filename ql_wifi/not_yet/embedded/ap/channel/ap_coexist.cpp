#include "ql_wifi/embedded/ap/channel/ap_coexist.h"

#include "ql_wifi/os/linux/memory.h"

void APOverlappingBSSScan(VSMP_ADAPTER *) {}
int GetBssCoexEffectedChRange(VSMP_ADAPTER *, WDEV *, COEX_RANGE *range, u8)
{
    os_zero_mem(range, sizeof *range);
    return TRUE;
}
