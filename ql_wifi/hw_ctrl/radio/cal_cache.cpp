#include "ql_wifi/hw_ctrl/radio/cal_cache.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

// Describes where RLM_CAL_CACHE stores the result of a calibration item, and the item's log lines. The item RxFD has a
// result for each of nine channel groups: kRxFd describes the first, and rx_fd_item_of_group() any of them.
struct CAL_ITEM {
    u32 offset, size, done;
    u32 header; // length of the header, which the dump leaves out
    const char *mismatch, *status, *title;
};
#define ITEM(member) offsetof(RLM_CAL_CACHE, member), sizeof(RLM_CAL_CACHE::member)
static constexpr CAL_ITEM kTxLpf{
    ITEM(txlpf), CAL_DONE_TXLPF, 8, "P_TXLPF_CAL_INFO_T: length mismatch=%d", "TxLPF Cal Done::(%c)", "TxLpf"};
static constexpr CAL_ITEM kTxIq{
    ITEM(txiq), CAL_DONE_TXIQ, 4, "P_TXIQ_CAL_INFO_T: length mismatch=%d", "TxIQ Cal Done::(%c)", "TxIq"};
static constexpr CAL_ITEM kTxDc{
    ITEM(txdc), CAL_DONE_TXDC, 4, "P_TXDC_CAL_INFO_T: length mismatch=%d", "TxDC Cal Done::(%c)", "TxDc"};
static constexpr CAL_ITEM kRxFi{
    ITEM(rxfi), CAL_DONE_RXFI, 4, "P_RXFI_CAL_INFO_T: length mismatch=%d", "RxFI Cal Done::(%c)", "RxFi"};
static constexpr CAL_ITEM kRxFd{
    ITEM(rxfd[0]), CAL_DONE_RXFD, 8, "P_RXFD_CAL_INFO_T: length mismatch=%d", "RxFD(%d) Cal Done::(%c)", "RxFd"};
#undef ITEM
static constexpr const CAL_ITEM *kItems[] = {&kTxLpf, &kTxIq, &kTxDc, &kRxFi};

static constexpr CAL_ITEM rx_fd_item_of_group(u32 group)
{
    CAL_ITEM item = kRxFd;
    item.offset += group * item.size;
    item.done <<= group;
    return item;
}

static const u8 *cached_cal_item(const RLM_CAL_CACHE *cache, const CAL_ITEM &item)
{
    return reinterpret_cast<const u8 *>(cache) + item.offset;
}

// --- the cache ---------------------------------------------------------------------------------------------------
bool rlmCalCacheInit(VSMP_ADAPTER *pAd, RLM_CAL_CACHE **cache)
{
    *cache = os_alloc_zeroed<RLM_CAL_CACHE>(pAd);
    if (!*cache)
        LOG(LOG_HW, LOG_OFF, "fail to alloca rlmCalCache size=%zd", sizeof(RLM_CAL_CACHE));
    return *cache != nullptr;
}

bool rlmCalCacheDeinit(RLM_CAL_CACHE **cache)
{
    if (!*cache)
        return false;
    os_free_mem(*cache);
    *cache = nullptr;
    return true;
}

bool rlmCalCacheDone(const RLM_CAL_CACHE *cache)
{
    constexpr u32 needed = CAL_DONE_RXFI | CAL_DONE_RXFD_ALL;
    return cache && (cache->done & needed) == needed;
}

// --- results that the firmware reports ---------------------------------------------------------------------------
static bool is_valid_cal_result(const CAL_ITEM &item, const void *payload, u32 len)
{
    if (len != item.size) {
        LOG(LOG_ANY, LOG_INFO, item.mismatch, len);
        return false;
    }
    return payload != nullptr;
}

static bool store_cal_result(RLM_CAL_CACHE *cache, const CAL_ITEM &item, const void *payload, u32 len)
{
    if (!cache || !is_valid_cal_result(item, payload, len))
        return false;
    os_move_mem(reinterpret_cast<u8 *>(cache) + item.offset, payload, len);
    cache->done |= item.done;
    return true;
}

bool RlmCalCacheTxLpfInfo(RLM_CAL_CACHE *cache, const void *payload, u32 len)
{
    return store_cal_result(cache, kTxLpf, payload, len);
}
bool RlmCalCacheTxIqInfo(RLM_CAL_CACHE *cache, const void *payload, u32 len)
{
    return store_cal_result(cache, kTxIq, payload, len);
}
bool RlmCalCacheTxDcInfo(RLM_CAL_CACHE *cache, const void *payload, u32 len)
{
    return store_cal_result(cache, kTxDc, payload, len);
}
bool RlmCalCacheRxFiInfo(RLM_CAL_CACHE *cache, const void *payload, u32 len)
{
    return store_cal_result(cache, kRxFi, payload, len);
}

bool RlmCalCacheRxFdInfo(RLM_CAL_CACHE *cache, const void *payload, u32 len)
{
    if (!is_valid_cal_result(kRxFd, payload, len))
        return false;
    const u32 group = static_cast<const RXFD_CAL_INFO_T *>(payload)->channel_group;
    return group < CAL_GROUP_NUM ? store_cal_result(cache, rx_fd_item_of_group(group), payload, len) : false;
}

// --- results that the firmware gets back -------------------------------------------------------------------------
static u32 alloc_payload_copy(VSMP_ADAPTER *pAd, const void *from, u32 size, void **payload)
{
    if (os_alloc_mem(pAd, payload, size) != STATUS_OK)
        return 0;
    os_move_mem(*payload, from, size);
    return size;
}

static u32 alloc_cal_result_copy(VSMP_ADAPTER *pAd, const RLM_CAL_CACHE *cache, const CAL_ITEM &item, void **payload)
{
    *payload = nullptr;
    if (!cache || !(cache->done & item.done))
        return 0;
    return alloc_payload_copy(pAd, cached_cal_item(cache, item), item.size, payload);
}

u32 TxLpfCalInfoAlloc(VSMP_ADAPTER *pAd, const RLM_CAL_CACHE *cache, void **payload)
{
    return alloc_cal_result_copy(pAd, cache, kTxLpf, payload);
}
u32 TxIqCalInfoAlloc(VSMP_ADAPTER *pAd, const RLM_CAL_CACHE *cache, void **payload)
{
    return alloc_cal_result_copy(pAd, cache, kTxIq, payload);
}
u32 TxDcCalInfoAlloc(VSMP_ADAPTER *pAd, const RLM_CAL_CACHE *cache, void **payload)
{
    return alloc_cal_result_copy(pAd, cache, kTxDc, payload);
}
u32 RxFiCalInfoAlloc(VSMP_ADAPTER *pAd, const RLM_CAL_CACHE *cache, void **payload)
{
    return alloc_cal_result_copy(pAd, cache, kRxFi, payload);
}
u32 RxFdCalInfoAlloc(VSMP_ADAPTER *pAd, const RLM_CAL_CACHE *cache, void **payload, u32 channel_group)
{
    *payload = nullptr;
    return channel_group < CAL_GROUP_NUM
               ? alloc_cal_result_copy(pAd, cache, rx_fd_item_of_group(channel_group), payload)
               : 0;
}
u32 RlmPorCalInfoAlloc(VSMP_ADAPTER *pAd, const RLM_CAL_CACHE *, void **payload)
{
    constexpr RLM_POR_CAL_INFO_T power_on_reset{.cold_boot = 1};
    return alloc_payload_copy(pAd, &power_on_reset, sizeof power_on_reset, payload);
}

// --- log output --------------------------------------------------------------------------------------------------
void rlmCalCacheStatus(const RLM_CAL_CACHE *cache)
{
    if (!cache)
        return;
    const auto mark = [cache](const CAL_ITEM &item) { return cache->done & item.done ? 'T' : 'F'; };
    for (const CAL_ITEM *item : kItems)
        LOG(LOG_CFG, LOG_OFF, item->status, mark(*item));
    for (u32 group = 0; group < CAL_GROUP_NUM; group++)
        LOG(LOG_CFG, LOG_OFF, kRxFd.status, group, mark(rx_fd_item_of_group(group)));
}

static void dump_cal_result(const RLM_CAL_CACHE *cache, const CAL_ITEM &item)
{
    hex_dump(item.title, cached_cal_item(cache, item) + item.header, item.size - item.header);
}

void rlmCalCacheDump(const RLM_CAL_CACHE *cache)
{
    if (!cache)
        return;
    for (const CAL_ITEM *item : kItems)
        if (cache->done & item->done)
            dump_cal_result(cache, *item);
    for (u32 group = 0; group < CAL_GROUP_NUM; group++)
        if (cache->done & rx_fd_item_of_group(group).done) {
            LOG(LOG_CFG, LOG_TRACE, "RxFD(%d)", group);
            dump_cal_result(cache, rx_fd_item_of_group(group));
        }
}
