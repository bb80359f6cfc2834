// The PINs of protected setup: how they are made and checked, and which one an exchange uses.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WSC_CTRL;

int ValidateChecksum(u32 pin);   // TRUE: the last of eight digits is the check digit of the others
u32 ComputeChecksum(u32 digits); // the check digit of seven digits

u32 GenerateWpsPinCode(VSMP_ADAPTER *, u8 is_apcli, u8 idx); // eight digits, from the address of the BSS or link
u32 WscRandomGeneratePinCode(VSMP_ADAPTER *);
u32 WscRandomGen4digitPinCode(VSMP_ADAPTER *);
void generate_own_pin(VSMP_ADAPTER *, WSC_CTRL *); // a new one for the interface

// Sets the PIN that this exchange is proved with, 4 or 8 digits long. In a run by button it is eight zeros. WscPinCode
// stays as it is.
void WscGetRegDataPIN(WSC_CTRL *, u32 pin, u8 len);

// True: a registrar may prove itself by a pushed button, without the interface's own PIN. Never on a configured BSS: a
// registrar may read and change all settings, and there a button only lets stations in.
bool accepts_pbc_registrar(const WSC_CTRL &);
// Sets the PIN that a registrar has to know: the interface's own, or zeros where a button is enough.
void set_required_registrar_pin(WSC_CTRL *);

// True: messages 4 and 6 of any BSS have told this PIN to a station that hasn't proved that it knows it. The PIN is
// refused from then on.
bool is_pin_disclosed(u32 pin);

void WscGenRandomKey(VSMP_ADAPTER *, const WSC_CTRL *, u8 (&key)[64], u16 *len); // of a new network
