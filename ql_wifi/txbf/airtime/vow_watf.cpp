#include "ql_wifi/txbf/airtime/vow_watf.h"

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/txbf/airtime/vow.h"
#include "ql_wifi/txbf/airtime/vow_cmds.h"

// --- lists of stations ----------------------------------------------------------------------------------------------
static u8 *find_watf_entry(VOW_WATF_LIST &list, const u8 *addr) // returns null if the address is not in the list
{
    for (u32 i = 0; i < list.vow_watf_num; i++)
        if (os_equal_mem(list.addr[i], addr, ADDR_LEN))
            return list.addr[i];
    return nullptr;
}

// Parses "level-address". Each byte of the address has one or two digits.
static bool parse_watf_entry(const char *text, u32 *level, u8 *addr)
{
    char *at;
    *level = u32(os_str_tol(text, &at, 10));
    if (at == text || *level >= VOW_WATF_LEVEL_NUM)
        return false;
    for (u32 i = 0; i < ADDR_LEN; i++) {
        if (*at++ != (i ? ':' : '-') || BtoH(*at) == NOT_HEX)
            return false;
        addr[i] = BtoH(*at++);
        if (BtoH(*at) != NOT_HEX)
            addr[i] = u8(addr[i] << 4 | BtoH(*at++));
    }
    return at[os_str_spn(at, " \t\r")] == 0;
}

static bool parse_watf_entry_or_log(const char *text, u32 *level, u8 *addr)
{
    if (text && parse_watf_entry(text, level, addr))
        return true;
    LOG(LOG_CFG, LOG_ERROR,
        "Wrong format, vow_watf_add_entry=[Level]-[Addr]:[Addr]:[Addr]:[Addr]:[Addr]:[Addr]\n[Level] should be among 0 "
        "to 3 !\n");
    return false;
}

bool set_vow_watf_add_entry(VSMP_ADAPTER *pAd, char *text)
{
    u32 level;
    u8 addr[ADDR_LEN];
    if (!parse_watf_entry_or_log(text, &level, addr))
        return false;
    for (VOW_WATF_LIST &list : pAd->vow_watf_list)
        if (find_watf_entry(list, addr)) {
            LOG(LOG_CFG, LOG_ERROR, "This MAC Address %pM is duplicate.\n", addr);
            return true;
        }

    VOW_WATF_LIST &list = pAd->vow_watf_list[level];
    if (list.vow_watf_num == VOW_WATF_ENTRY_NUM)
        return false;
    os_move_mem(list.addr[list.vow_watf_num++], addr, ADDR_LEN);
    LOG(LOG_CFG, LOG_ERROR, "The entry Level %d - %pM is set complete! \n", level, addr);
    return true;
}

bool set_vow_watf_del_entry(VSMP_ADAPTER *pAd, char *text)
{
    u32 level;
    u8 addr[ADDR_LEN];
    if (!parse_watf_entry_or_log(text, &level, addr))
        return false;
    VOW_WATF_LIST &list = pAd->vow_watf_list[level];
    u8 *entry = find_watf_entry(list, addr);
    if (!entry) {
        LOG(LOG_CFG, LOG_ERROR, "The entry %pM is not in the list!\n", addr);
        return true;
    }
    LOG(LOG_CFG, LOG_ERROR, "The entry %pM founded will be deleted!\n", addr);
    u8 *last = list.addr[--list.vow_watf_num];
    os_move_mem(entry, entry + ADDR_LEN, u32(last - entry));
    os_zero_mem(last, ADDR_LEN);
    return true;
}

// Clears the station lists of weighted airtime fairness (WATF) when the card closes or a factory test starts, if WATF
// is on. The restart of a band keeps the lists, because it doesn't read the profile again.
void vow_reset_watf(VSMP_ADAPTER *pAd)
{
    const bool runs = flags_any(&pAd->Flags, fVSMP_ADAPTER_MLME_INITIALIZED);
    if (pAd->vow_cfg.vow_watf_en && !runs)
        os_zero_mem(pAd->vow_watf_list, sizeof pAd->vow_watf_list);
}

// --- quanta of the levels -------------------------------------------------------------------------------------------
bool vow_watf_is_enabled(VSMP_ADAPTER *pAd) { return pAd->vow_cfg.vow_watf_en; }

void set_vow_watf_sta_dwrr(VSMP_ADAPTER *pAd, const u8 *addr, u8 wcid)
{
    if (!pAd->vow_cfg.vow_watf_en || wcid >= MAX_LEN_OF_MAC_TABLE)
        return;
    u8 level = 0;
    bool is_listed = false;
    for (u8 i = 0; i < VOW_WATF_LEVEL_NUM && !is_listed; i++)
        if (find_watf_entry(pAd->vow_watf_list[i], addr)) {
            LOG(LOG_CFG, LOG_ERROR, "This MAC Address %pM is found in list.\n", addr);
            is_listed = true;
            level = i;
        }
    os_fill_mem(pAd->vow_sta_cfg[wcid].dwrr_quantum, WMM_QUE_NUM, level);
    LOG(LOG_CFG, LOG_ERROR,
        is_listed ? "Update STA %d's DWRR quantum with LV%d\n" : "Update STA %d's DWRR quantum with default LV%d\n",
        wcid, level);
}

bool set_vow_watf_q(VSMP_ADAPTER *pAd, char *text)
{
    if (!pAd->vow_cfg.vow_watf_en)
        return false;
    s32 n[2];
    if (!text || parse_number_list(text, n) != 2) {
        LOG(LOG_CFG, LOG_ERROR,
            "Wrong format, vow_watf_q=[Level]-[Quantum]\n[Level] should be among 0 to 3 !\n[Quantum] unit is 256us.\n");
        return false;
    }
    const auto [level, quantum] = n;
    if (level < 0 || quantum < 0)
        return false;
    if (level >= s32(VOW_WATF_LEVEL_NUM)) {
        LOG(LOG_CFG, LOG_ERROR, "vow_watf_q_lv is setting fail.\n");
        return true;
    }
    if (!set_vow_sta_dwrr_quantum(pAd, text)) // WATF level n uses quantum n, so the same text sets this quantum
        return false;
    pAd->vow_cfg.vow_watf_q_lv[level] = u8(quantum);
    LOG(LOG_CFG, LOG_ERROR, "vow_watf_q_lv%d is set to %d\n", level, pAd->vow_cfg.vow_watf_q_lv[level]);
    return true;
}

bool show_vow_watf_info(VSMP_ADAPTER *pAd, char *)
{
    const VOW_FEATURE_CFG &cfg = pAd->vow_cfg;
    LOG(LOG_CFG, LOG_ERROR, "======== WATF Information ========\n");
    LOG(LOG_CFG, LOG_ERROR, "vow_watf_en: %d\n", cfg.vow_watf_en);
    for (u32 level = 0; level < VOW_WATF_LEVEL_NUM; level++)
        LOG(LOG_CFG, LOG_ERROR, "vow_watf_q_lv%d: %d\n", level, cfg.vow_watf_q_lv[level]);
    for (u32 level = 0; level < VOW_WATF_LEVEL_NUM; level++) {
        LOG(LOG_CFG, LOG_ERROR, "======== WATF LV%d's MAC Address List ========\n", level);
        const VOW_WATF_LIST &list = pAd->vow_watf_list[level];
        for (u32 i = 0; i < list.vow_watf_num; i++) {
            LOG(LOG_CFG, LOG_ERROR, "Entry %d: %pM\n", i, list.addr[i]);
        }
    }
    return true;
}
