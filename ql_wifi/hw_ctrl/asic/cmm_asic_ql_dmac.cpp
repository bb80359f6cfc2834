#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_dmac.h"

#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/log.h"

namespace {

// One offset delays an additional BSS's beacons after those of the main BSS. Another offset delays its TIM frames.
// OFFSET_GROUP_ENABLE exists only in the registers of BSS 1, and enables the offsets of all additional BSSs.
constexpr u32 OFFSET_ENABLE = 0xC0000000;
constexpr u32 OFFSET_GROUP_ENABLE = 1 << 29;
constexpr u32 REG_MBSS_OFFSET = 0x242A0; // beacon offset of BSS 1; the registers of the next BSSs follow
constexpr u32 REG_MBSS_ENABLE = 0x21458;
constexpr u32 MBSS_OFFSET_STEP = 0x1014, MBSS_OFFSET_MASK = 0xFFFFC;
constexpr u32 TTTT_OFFSET = 0x2800;

constexpr u32 kTtttRegs[] = {0,       0x24200, 0x24204, 0x24208, 0x2420C, 0x24254, 0x24258, 0x24264,
                             0x24268, 0x2426C, 0x24270, 0x24274, 0x24278, 0x24280, 0x24284, 0x2428C};
static_assert(std::size(kTtttRegs) == MAX_MBSSID_NUM);

constexpr u32 REG_TSF_CTRL = 0x24210, REG_TSF_LOW = 0x24218, REG_TSF_HIGH = 0x2421C;

void set_beacon_enabled(VSMP_ADAPTER *pAd, WDEV *wdev, u8 on)
{
    wdev->bcn_buf.bBcnSntReq = on;
    UpdateBeaconHandler(pAd, wdev, BCN_REASON_STATE_CHANGE);
}

// Sets OFFSET_GROUP_ENABLE if at least one additional BSS has an offset for its beacons or TIM frames, and otherwise
// clears it. members: bit n is 1 if BSS n has an offset.
void update_mbss_offset_group_enable(VSMP_ADAPTER *pAd, u32 group_reg, u32 members)
{
    reg_update(pAd, group_reg, OFFSET_GROUP_ENABLE, members ? OFFSET_GROUP_ENABLE : 0);
}

} // namespace

void Ql5290DisableBcnSntReq(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    for (MBSS_ENTRY &bss : bss_list(pAd)) {
        if (wdev && HcGetBandByWdev(&bss.wdev) != HcGetBandByWdev(wdev))
            continue;
        if (bss.wdev.if_up_down_state == 1)
            set_beacon_enabled(pAd, &bss.wdev, 0);
    }
}

void Ql5290EnableBcnSntReq(VSMP_ADAPTER *pAd, WDEV *)
{
    for (MBSS_ENTRY &bss : bss_list(pAd))
        if (bss.wdev.if_up_down_state && !pAd->LastSwitch[HcGetBandByWdev(&bss.wdev)].bScan)
            set_beacon_enabled(pAd, &bss.wdev, 1);
}

void QlDmacSetExtMbssEnableCR(VSMP_ADAPTER *pAd, u8 mbss_idx, u8 enable)
{
    const u32 bit = 1u << (mbss_idx & 31);
    reg_update(pAd, REG_MBSS_ENABLE, bit, enable ? bit : 0);
}

bool QlDmacSetMbssHwCRSetting(VSMP_ADAPTER *pAd, u8 mbss_idx, u8 enable)
{
    return QlAsicSetMbssLPOffset(pAd, mbss_idx, enable);
}

bool QlAsicSetMbssLPOffset(VSMP_ADAPTER *pAd, u8 mbss_idx, u8 enable)
{
    ASSERT(mbss_idx >= 1);
    ASSERT(mbss_idx < MAX_MBSSID_NUM);
    if (mbss_idx < 1 || mbss_idx >= MAX_MBSSID_NUM)
        return false;

    const u32 reg = REG_MBSS_OFFSET + 4 * (mbss_idx - 1);
    if (enable == 1) {
        pAd->ExtMbssOffsetBitmap |= 1u << mbss_idx;
        update_mbss_offset_group_enable(pAd, REG_MBSS_OFFSET, pAd->ExtMbssOffsetBitmap);
        reg_update(pAd, reg, 0xC00FFFFF, OFFSET_ENABLE | (mbss_idx * MBSS_OFFSET_STEP & MBSS_OFFSET_MASK));
    } else {
        pAd->ExtMbssOffsetBitmap &= ~(1u << mbss_idx);
        update_mbss_offset_group_enable(pAd, REG_MBSS_OFFSET, pAd->ExtMbssOffsetBitmap);
        reg_update(pAd, reg, 0xC00FFFFF, 0);
    }
    return true;
}

bool QlDmacSetExtTTTTHwCRSetting(VSMP_ADAPTER *pAd, u8 idx, u8 enable)
{
    return QlAsicSetExtTTTTLPOffset(pAd, idx, enable);
}

bool QlAsicSetExtTTTTLPOffset(VSMP_ADAPTER *pAd, u8 idx, u8 enable)
{
    if (idx == 0 || idx >= MAX_MBSSID_NUM)
        return false;

    if (enable == 1) {
        pAd->ExtTtttOffsetBitmap |= 1u << idx;
        update_mbss_offset_group_enable(pAd, kTtttRegs[1], pAd->ExtTtttOffsetBitmap);
        reg_update(pAd, kTtttRegs[idx], OFFSET_ENABLE | 0x3FFFF, OFFSET_ENABLE | TTTT_OFFSET);
    } else {
        pAd->ExtTtttOffsetBitmap &= ~(1u << idx);
        update_mbss_offset_group_enable(pAd, kTtttRegs[1], pAd->ExtTtttOffsetBitmap);
        reg_update(pAd, kTtttRegs[idx], OFFSET_ENABLE, 0);
    }
    return true;
}

void QlAsicGetTsfTimeByDriver(VSMP_ADAPTER *pAd, u32 *high, u32 *low)
{
    // copies the TSF timer into the two registers below
    reg_write(pAd, REG_TSF_CTRL, (reg_read(pAd, REG_TSF_CTRL) & 0xC) | 3);
    *low = reg_read(pAd, REG_TSF_LOW);
    *high = reg_read(pAd, REG_TSF_HIGH);
}
