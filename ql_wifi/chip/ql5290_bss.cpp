#include "ql_wifi/chip/ql5290_bss.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"

void ql_chip_bcn_parameter_init(VSMP_ADAPTER *pAd)
{
    pAd->chipCap.mbss_max_num = MAX_MBSSID_NUM;
    pAd->chipCap.bcn_slot_num = MAX_MBSSID_NUM;
}

// Returns the bits of address byte 3 that a BSS takes over from the card's address. The other bits contain the index of
// the BSS.
static u8 bss_address_mask(u8 bss_num)
{
    if (bss_num < 3)
        return 0xEF;
    if (bss_num <= 4)
        return 0xCF;
    return bss_num <= 8 ? 0x8F : 0x0F;
}

static void derive_bss_address(VSMP_ADAPTER *pAd, u8 idx)
{
    const u8 *own = pAd->CurrentAddress;
    const u8 kept = bss_address_mask(pAd->ApCfg.BssidNum);
    u8 addr[ADDR_LEN];
    os_move_mem(addr, own, ADDR_LEN);
    addr[0] |= 0x02;
    addr[3] = u8((own[3] & kept) | idx << 4);
    if (os_equal_mem(addr, own, ADDR_LEN)) // the card's address already contains this index, so the BSS gets index 0
        addr[3] = own[3] & kept;
    os_move_mem(pAd->MbssAddress[idx], addr, ADDR_LEN);
}

// True: the card or an earlier BSS already has this address. The profile may contain one address twice, for example for
// a BSS on each band. No station could then join the second BSS.
static bool is_bss_address_taken(const VSMP_ADAPTER *pAd, int idx, const u8 *addr)
{
    bool taken = os_equal_mem(addr, pAd->CurrentAddress, ADDR_LEN);
    for (int i = 1; i < idx; i++)
        taken |= os_equal_mem(addr, pAd->MbssAddress[i], ADDR_LEN);
    return taken;
}

void QlAsicSetMbssWdevIfAddrGen2(VSMP_ADAPTER *pAd, int idx, u8 *if_addr, int)
{
    if (idx <= 0 || idx >= int(MAX_MBSSID_NUM)) {
        os_move_mem(if_addr, pAd->CurrentAddress, ADDR_LEN);
    } else {
        u8 *entry = pAd->MbssAddress[idx];
        if (is_zero_addr(entry) || is_bss_address_taken(pAd, idx, entry))
            derive_bss_address(pAd, u8(idx));
        os_move_mem(if_addr, entry, ADDR_LEN);
    }
    LOG(LOG_FW, LOG_INFO, "%s-%s mbss_idx = %d, if_addr = %x %x %x %x %x %x\n", "ql5290_bss", __func__, idx, if_addr[0],
        if_addr[1], if_addr[2], if_addr[3], if_addr[4], if_addr[5]);
}
