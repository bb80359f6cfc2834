// The PIN that a Wi-Fi Protected Setup is entered with.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WSC_CTRL;

int ValidateChecksum(u32 pin);   // TRUE: the last of eight digits is the check digit of the others
u32 ComputeChecksum(u32 digits); // the check digit of seven digits

u32 GenerateWpsPinCode(VSMP_ADAPTER *, u8 is_apcli, u8 idx); // eight digits, from the address of the BSS or link
u32 WscRandomGeneratePinCode(VSMP_ADAPTER *);
u32 WscRandomGen4digitPinCode(VSMP_ADAPTER *);
void draw_own_pin(VSMP_ADAPTER *, WSC_CTRL *); // a new one for the interface

// The digits that the exchange proves itself with, 4 or 8 of them. 0, or a run by button: zeros. WscPinCode stays.
void WscGetRegDataPIN(WSC_CTRL *, u32 pin, u8 len);

// Whether a registrar may prove itself by a pushed button, and not by the interface's own PIN. It reads and changes
// everything: to a network that has its settings a button leads guests alone.
bool trusts_button(const WSC_CTRL &);
void expect_own_password(WSC_CTRL *); // the digits are those of a registrar

// On any BSS of the house, by messages 4 and 6, to somebody who never proved to know it. It opens nothing any more.
bool pin_was_told(u32 pin);

void WscGenRandomKey(VSMP_ADAPTER *, const WSC_CTRL *, u8 (&key)[64], u16 *len); // of a new network
