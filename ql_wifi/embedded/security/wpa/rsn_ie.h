// The WPA and the RSN element: what an interface announces, and whether a peer's fits it.
#pragma once

#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/os/linux/types.h"

struct SEC_CONFIG;

enum : u16 { RSN_CAP_PREAUTH = 0x01, RSN_CAP_MFPR = 0x40, RSN_CAP_MFPC = 0x80 };

// Into RSNE_Type, RSNE_EID, RSNE_Len and RSNE_Content: slot 0 for WPA, slot 1 for RSN. Type 0: there is none.
void WPAMakeRSNIE(u32 wdev_type, SEC_CONFIG *);
int PMF_MakeRsnIeGMgmtCipher(SEC_CONFIG *, u32 slot, u32 *len); // appends the suite; TRUE

enum : u32 { // parts of an element
    RSNIE_GROUP_CIPHER = 0,
    RSNIE_PAIRWISE_LIST = 1,
    RSNIE_AKM_LIST = 2,
    RSNIE_CAPABILITIES = 3,
    RSNIE_PMKID_LIST = 4,
    RSNIE_GROUP_MGMT_CIPHER = 5,
};
// The part's place in the element, which begins with its id and is "len" bytes long. Null, count 0: it isn't there.
const u8 *WPA_ExtractSuiteFromRSNIE(const u8 *element, u32 len, u32 part, u32 *count);

// Judges the element of an association request, and returns the 802.11 status code for the answer. Fills in the peer's
// ciphers and modes; after a refusal these are incomplete.
u16 WPAValidateRSNIE(const SEC_CONFIG *bss, SEC_CONFIG *peer, const u8 *element, u32 len);
int WPACheckGroupCipher(const SEC_CONFIG *bss, SEC_CONFIG *peer, const u8 *element); // TRUE: fits; and the two below
int WPACheckUcast(const SEC_CONFIG *bss, SEC_CONFIG *peer, const u8 *element);
int WPACheckAKM(const SEC_CONFIG *bss, SEC_CONFIG *peer, const u8 *element);
// TRUE: the peer breaks the policy of protected management frames.
int PMF_RsnCapableValidation(const u8 *element, u32 len, u8 mfpc, u8 mfpr, SEC_CONFIG *peer);

void WpaShowAllsuite(const u8 *element, u32 len);
