#include "ql_wifi/mac/mbss_addr.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

constexpr u8 LOCALLY_ADMINISTERED = 0x02;

// The BSS's index stands in byte 3, from bit 4 on: the chip tells its own addresses apart by these bits.
static u8 index_mask(u8 bss_num)
{
    if (bss_num < 3)
        return 0xEF;
    if (bss_num <= 4)
        return 0xCF;
    return bss_num <= 8 ? 0x8F : 0x0F;
}

static void make_address(const VSMP_ADAPTER *pAd, int idx, u8 *addr)
{
    const u8 *card = pAd->CurrentAddress;
    const u8 keep = index_mask(pAd->ApCfg.BssidNum);
    os_move_mem(addr, card, ADDR_LEN);
    addr[0] |= LOCALLY_ADMINISTERED;
    addr[3] = u8((addr[3] & keep) | idx << 4);
    if (os_equal_mem(addr, card, ADDR_LEN)) // a local address that has this index already
        addr[3] &= keep;
}

void QlAsicSetMbssWdevIfAddrGen2(VSMP_ADAPTER *pAd, int idx, u8 *if_addr, int)
{
    constexpr u8 unset[ADDR_LEN] = {};
    const u8 *addr = pAd->CurrentAddress;
    if (idx > 0 && idx < int(MAX_MBSSID_NUM)) {
        u8 *own = pAd->ExtMbssAddr[idx];
        if (os_equal_mem(own, unset, ADDR_LEN))
            make_address(pAd, idx, own);
        addr = own;
    }
    os_move_mem(if_addr, addr, ADDR_LEN);
    LOG(LOG_FW, LOG_INFO, "%s-%s mbss_idx = %d, if_addr = %x %x %x %x %x %x\n", "mbss_addr.cpp", __func__, idx,
        if_addr[0], if_addr[1], if_addr[2], if_addr[3], if_addr[4], if_addr[5]);
}
