#include "ql_wifi/os/linux/memory.h"

#include "ql_wifi/os/linux/log.h"

#include "platform/kernel/memory.h"

Status os_alloc_mem(VSMP_ADAPTER *, void **mem, u32 size)
{
    *mem = kern::alloc_atomic(size);
    return *mem ? STATUS_OK : STATUS_FAIL;
}

Status os_alloc_mem_suspend(VSMP_ADAPTER *, void **mem, u32 size)
{
    *mem = kern::alloc(size);
    return *mem ? STATUS_OK : STATUS_FAIL;
}

void os_free_mem(void *mem)
{
    ASSERT(mem);
    if (mem)
        kern::free(mem);
}

void *VsmpOsVmalloc(u32 size) { return kern::valloc(size); }

void VsmpOsVfree(void *mem)
{
    if (mem)
        kern::vfree(mem);
}

void os_zero_mem(void *buf, u32 len) { os_fill_mem(buf, len, 0); }
void os_fill_mem(void *buf, u32 len, u8 value)
{
    if (len)
        __builtin_memset(buf, value, len);
}

void VSMPZeroMemory(void *buf, u32 len) { os_zero_mem(buf, len); }

void VSMPMoveMemory(void *dest, const void *src, u32 len)
{
    ASSERT_TEXT(len == 0 || (dest && src), "(Length==0) || (pDest && pSrc)");
    if (dest && src)
        os_move_mem(dest, src, len);
}

u32 VSMPCompareMemory(const void *a, const void *b, u32 len)
{
    const int order = os_cmp_mem(a, b, len);
    return order == 0 ? 0 : order > 0 ? 1 : 2;
}
