// Memory. os_alloc_mem is for every context; the other two may sleep. Nothing comes zeroed.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int os_alloc_mem(VSMP_ADAPTER *pAd, void **mem, u32 size);         // 0, or 1 with an empty pointer
int os_alloc_mem_suspend(VSMP_ADAPTER *pAd, void **mem, u32 size); // the same, allowed to sleep
void os_free_mem(void *mem);
void *VsmpOsVmalloc(u32 size);
void VsmpOsVfree(void *mem);

template <class T>
int os_alloc_mem(VSMP_ADAPTER *pAd, T **mem, u32 size)
{
    void *raw = nullptr;
    const int status = os_alloc_mem(pAd, &raw, size);
    *mem = static_cast<T *>(raw);
    return status;
}
template <class T>
int os_alloc_mem_suspend(VSMP_ADAPTER *pAd, T **mem, u32 size)
{
    void *raw = nullptr;
    const int status = os_alloc_mem_suspend(pAd, &raw, size);
    *mem = static_cast<T *>(raw);
    return status;
}

void os_zero_mem(void *buf, u32 len);
void os_fill_mem(void *buf, u32 len, u8 value);

// In line, so that a length which the compiler knows costs a few moves. One of 0 may come with an empty pointer, which
// the library's functions don't take.
inline void os_move_mem(void *dest, const void *src, u32 len) // areas may overlap
{
    if (len)
        __builtin_memmove(dest, src, len);
}
inline int os_cmp_mem(const void *a, const void *b, u32 len) // negative, zero or positive
{
    return len ? __builtin_memcmp(a, b, len) : 0;
}
inline int os_equal_mem(const void *a, const void *b, u32 len) { return os_cmp_mem(a, b, len) == 0; } // TRUE when equal

void VSMPZeroMemory(void *buf, u32 len);
void VSMPMoveMemory(void *dest, const void *src, u32 len);
u32 VSMPCompareMemory(const void *a, const void *b, u32 len); // 0 equal, 1 when a is greater, 2 when smaller

// A record of its own, zeroed. Null when there is no memory.
template <class T>
T *os_alloc_zeroed(VSMP_ADAPTER *pAd)
{
    T *record = nullptr;
    if (os_alloc_mem(pAd, &record, sizeof(T)) == 0)
        os_zero_mem(record, sizeof(T));
    return record;
}
