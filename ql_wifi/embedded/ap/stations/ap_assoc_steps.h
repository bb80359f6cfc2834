// What the steps of a station's association share: the request as it is read, judged and taken into the station's
// entry.
#pragma once

#include "ql_wifi/embedded/ap/stations/ap_assoc_parse.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

struct Joining {
    VSMP_ADAPTER *pAd;
    MBSS_ENTRY *mbss;
    WDEV *wdev;
    MAC_TABLE_ENTRY *pEntry;
    TR_ENTRY *tr;
    bool is_reassoc, only_b;
    bool refused_by_acl; // by the access list. The station may still join for protected setup
    ASSOC_REQ_INFO info;
};

inline bool still_has_entry(const Joining &j)
{
    return j.pEntry->EntryType == ENTRY_TYPE_STA_CLIENT && os_equal_mem(j.pEntry->Addr, j.info.Addr2, ADDR_LEN);
}

// The fields that WPAValidateRSNIE writes. They are put back after a refusal: a station that is already associated
// stays as it was.
struct SavedSecurity {
    u32 AuthMode, PairwiseCipher, GroupCipher;
    u8 PmfInUse, Sha256InUse, WscCapable;

    explicit SavedSecurity(const MAC_TABLE_ENTRY *pEntry)
        : AuthMode(pEntry->SecConfig.AuthMode), PairwiseCipher(pEntry->SecConfig.PairwiseCipher),
          GroupCipher(pEntry->SecConfig.GroupCipher), PmfInUse(pEntry->SecConfig.PmfCfg.PmfInUse),
          Sha256InUse(pEntry->SecConfig.PmfCfg.Sha256InUse), WscCapable(pEntry->WscCapable)
    {
    }
    void put_back(MAC_TABLE_ENTRY *pEntry) const
    {
        pEntry->SecConfig.AuthMode = AuthMode;
        pEntry->SecConfig.PairwiseCipher = PairwiseCipher;
        pEntry->SecConfig.GroupCipher = GroupCipher;
        pEntry->SecConfig.PmfCfg.PmfInUse = PmfInUse;
        pEntry->SecConfig.PmfCfg.Sha256InUse = Sha256InUse;
        pEntry->WscCapable = WscCapable;
    }
};

// ap_assoc_judge.cpp: whether the station may join
bool offers_only_b(const ASSOC_REQ_INFO &);
bool names_this_ssid(const Joining &);
void begin_wps(Joining &);
bool is_admitted(const Joining &);
bool is_heard_well(const Joining &, const MLME_QUEUE_ELEM *);
u8 highest_rate(const Joining &);
u16 judge(Joining &); // the status for the answer

// ap_assoc_entry.cpp: fills the station's entry
void take_rates(Joining &);
bool begins_secured(const Joining &);
bool uses_wep(const Joining &);
void forget_last_association(Joining &, const SavedSecurity &before);
bool associate(Joining &); // false: the entry was deleted meanwhile
