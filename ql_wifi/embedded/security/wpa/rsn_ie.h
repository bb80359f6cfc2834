// WPA and RSN elements: builds the elements that an interface sends, and checks whether the element of a station fits
// its BSS. If the element does not fit, WPAValidateRSNIE() returns the status code with which the association is
// refused.
#pragma once

#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/os/linux/types.h"

struct SEC_CONFIG;

enum : u16 { RSN_CAP_PREAUTH = 0x01, RSN_CAP_MFPR = 0x40, RSN_CAP_MFPC = 0x80 };

// Builds the elements that an interface sends, in RSNE_Type, RSNE_EID, RSNE_Len and RSNE_Content. Index 0 is for WPA,
// index 1 for RSN. An RSNE_Type of 0 means that there is no such element.
void WPAMakeRSNIE(u32 wdev_type, SEC_CONFIG *);
void PMF_MakeRsnIeGMgmtCipher(SEC_CONFIG *, u32 slot, u32 *len); // appends the BIP cipher suite

enum : u32 { // parts of a WPA or RSN element
    RSNIE_GROUP_CIPHER = 0,
    RSNIE_PAIRWISE_LIST = 1,
    RSNIE_AKM_LIST = 2,
    RSNIE_CAPABILITIES = 3,
    RSNIE_PMKID_LIST = 4,
    RSNIE_GROUP_MGMT_CIPHER = 5,
};
// Returns a pointer to a part (RSNIE_*) of an element, and sets *count to the number of items in this part. "element"
// begins with the element ID, and "len" is its whole length. Null and a count of 0: the element is invalid, or doesn't
// contain this part.
const u8 *WPA_ExtractSuiteFromRSNIE(const u8 *element, u32 len, u32 part, u32 *count);

// Checks the element of an association request, and returns the 802.11 status code for the response. Stores the peer's
// ciphers and modes; after a refusal they are incomplete.
u16 WPAValidateRSNIE(const SEC_CONFIG *bss, SEC_CONFIG *peer, const u8 *element, u32 len);
// These functions return true if the element's group cipher, pairwise ciphers or AKMs fit the BSS. In `peer`, they
// store the ciphers or AKMs that both the BSS and the peer support.
bool WPACheckGroupCipher(const SEC_CONFIG *bss, SEC_CONFIG *peer, const u8 *element);
bool WPACheckUcast(const SEC_CONFIG *bss, SEC_CONFIG *peer, const u8 *element);
bool WPACheckAKM(const SEC_CONFIG *bss, SEC_CONFIG *peer, const u8 *element);
// Stores whether the association uses PMF, and whether it uses an AKM with SHA-256. True: the element violates the PMF
// settings of the BSS, or requires PMF without supporting it.
bool PMF_RsnCapableValidation(const u8 *element, u32 len, u8 mfpc, u8 mfpr, SEC_CONFIG *peer);

void WpaShowAllsuite(const u8 *element, u32 len);
