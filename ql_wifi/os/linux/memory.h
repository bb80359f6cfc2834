// Allocates, copies and compares memory. os_alloc_mem never sleeps; os_alloc_mem_suspend and VsmpOsVmalloc may sleep.
// Only os_alloc_zeroed returns zeroed memory.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

Status os_alloc_mem(VSMP_ADAPTER *pAd, void **mem, u32 size);         // on failure, *mem is null
Status os_alloc_mem_suspend(VSMP_ADAPTER *pAd, void **mem, u32 size); // on failure, *mem is null. May sleep
void os_free_mem(void *mem);
void *VsmpOsVmalloc(u32 size);
void VsmpOsVfree(void *mem);

template <class T>
Status os_alloc_mem(VSMP_ADAPTER *pAd, T **mem, u32 size)
{
    void *raw = nullptr;
    const Status status = os_alloc_mem(pAd, &raw, size);
    *mem = static_cast<T *>(raw);
    return status;
}
template <class T>
Status os_alloc_mem_suspend(VSMP_ADAPTER *pAd, T **mem, u32 size)
{
    void *raw = nullptr;
    const Status status = os_alloc_mem_suspend(pAd, &raw, size);
    *mem = static_cast<T *>(raw);
    return status;
}

void os_zero_mem(void *buf, u32 len);
void os_fill_mem(void *buf, u32 len, u8 value);

// os_move_mem, os_cmp_mem and os_equal_mem are inline, so that a copy of constant length becomes a few moves. With
// length 0 the pointers may be null, which memmove and memcmp don't allow.
inline void os_move_mem(void *dest, const void *src, u32 len) // the two areas may overlap
{
    if (len)
        __builtin_memmove(dest, src, len);
}
// Returns a negative value, 0 or a positive value, as memcmp does.
inline int os_cmp_mem(const void *a, const void *b, u32 len) { return len ? __builtin_memcmp(a, b, len) : 0; }
// True: both areas are equal
inline bool os_equal_mem(const void *a, const void *b, u32 len) { return os_cmp_mem(a, b, len) == 0; }

void VSMPZeroMemory(void *buf, u32 len);
void VSMPMoveMemory(void *dest, const void *src, u32 len);
// Returns 0 if the areas are equal, 1 if a is greater, 2 if a is smaller.
u32 VSMPCompareMemory(const void *a, const void *b, u32 len);

// Allocates a zeroed record. Returns null if there is no memory.
template <class T>
T *os_alloc_zeroed(VSMP_ADAPTER *pAd)
{
    T *record = nullptr;
    if (os_alloc_mem(pAd, &record, sizeof(T)) == STATUS_OK)
        os_zero_mem(record, sizeof(T));
    return record;
}
