// The steps of an association, which ap_assoc.cpp calls one after another, and the data that they share.
#pragma once

#include "ql_wifi/embedded/ap/stations/ap_assoc_parse.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

struct AssocContext {
    VSMP_ADAPTER *pAd;
    MBSS_ENTRY *mbss;
    WDEV *wdev;
    MAC_TABLE_ENTRY *pEntry;
    TR_ENTRY *tr;
    bool is_reassoc, only_b;
    bool refused_by_acl; // The access control list refuses the station. It may still join for WPS.
    ASSOC_REQ_INFO info;
};

inline bool is_entry_still_valid(const AssocContext &context)
{
    return context.pEntry->EntryType == ENTRY_TYPE_STA_CLIENT &&
           os_equal_mem(context.pEntry->Addr, context.info.Addr2, ADDR_LEN);
}

// Saves the fields that the checks of an association request overwrite. They are restored after a refusal, so that a
// station that is already associated keeps its security settings.
struct SavedSecurity {
    u32 AuthMode, PairwiseCipher, GroupCipher;
    u8 PmfInUse, Sha256InUse, WscCapable;

    explicit SavedSecurity(const MAC_TABLE_ENTRY *pEntry)
        : AuthMode(pEntry->SecConfig.AuthMode), PairwiseCipher(pEntry->SecConfig.PairwiseCipher),
          GroupCipher(pEntry->SecConfig.GroupCipher), PmfInUse(pEntry->SecConfig.PmfCfg.PmfInUse),
          Sha256InUse(pEntry->SecConfig.PmfCfg.Sha256InUse), WscCapable(pEntry->WscCapable)
    {
    }
    void restore_security(MAC_TABLE_ENTRY *pEntry) const
    {
        pEntry->SecConfig.AuthMode = AuthMode;
        pEntry->SecConfig.PairwiseCipher = PairwiseCipher;
        pEntry->SecConfig.GroupCipher = GroupCipher;
        pEntry->SecConfig.PmfCfg.PmfInUse = PmfInUse;
        pEntry->SecConfig.PmfCfg.Sha256InUse = Sha256InUse;
        pEntry->WscCapable = WscCapable;
    }
};

// ap_assoc_check.cpp: checks whether the station may join
bool has_only_11b_rates(const ASSOC_REQ_INFO &);
bool has_ssid_of_bss(const AssocContext &);
void update_station_wps_capability(AssocContext &);
bool is_admitted_by_acl_or_wps(const AssocContext &);
bool has_sufficient_rssi(const AssocContext &, const MLME_QUEUE_ELEM *);
u8 highest_rate_index(const AssocContext &);
u16 check_assoc_and_store_security(AssocContext &); // returns the status code for the association response

// ap_assoc_entry.cpp: fills in the station's entry
void store_station_rates(AssocContext &);
bool opens_port_at_once(const AssocContext &);
bool uses_wep(const AssocContext &);
void end_previous_association(AssocContext &, const SavedSecurity &before);
bool associate_station(AssocContext &); // False: the entry was deleted meanwhile
