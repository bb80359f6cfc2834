// PINs of WPS: generates and checks them, and sets the PIN of a WPS exchange. Also generates the passphrase of a new
// network.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WSC_CTRL;

bool ValidateChecksum(u32 pin);  // True: the last of eight digits is the check digit of the others
u32 ComputeChecksum(u32 digits); // returns the check digit for seven digits

// Returns a PIN of eight digits, made from the MAC address of the BSS or client link.
u32 GenerateWpsPinCode(VSMP_ADAPTER *, u8 is_apcli, u8 idx);
u32 WscRandomGeneratePinCode(VSMP_ADAPTER *);
u32 WscRandomGen4digitPinCode(VSMP_ADAPTER *);
void generate_own_pin(VSMP_ADAPTER *, WSC_CTRL *); // generates a new PIN of the interface (WscEnrolleePinCode)

// Sets the PIN of the current WPS exchange (RegData.PIN), with 4 or 8 digits. With a push button, the PIN is eight
// zeros. WscPinCode, the PIN that the user has entered for a station, does not change.
void WscGetRegDataPIN(WSC_CTRL *, u32 pin, u8 len);

// True: the push button was pressed, and a registrar may configure the interface without knowing its PIN. A BSS accepts
// only a registrar whose messages the WPS daemon delivers: a registrar that sends Wi-Fi frames could be any device in
// range. In addition, the BSS must be unconfigured, and no station may have announced that its push button was pressed.
bool accepts_pbc_registrar(const WSC_CTRL &);
// Sets the PIN that a registrar has to know: the PIN of the interface, or zeros if the push button is enough.
void set_required_registrar_pin(WSC_CTRL *);

// True: the PIN is refused, because a station may have found out its first half or all of it in an unfinished exchange.
// The PIN stays refused until the driver is loaded again, or until eight other PINs were disclosed in this way.
bool is_pin_disclosed(u32 pin);
// Stores a PIN that a station may have found out, so that is_pin_disclosed() still refuses it. If WscPinFailed is 1,
// call this function before WscLastPinCode changes.
void remember_disclosed_pin(VSMP_ADAPTER *, u32 pin);

// Generates the passphrase or PSK of a new network.
void WscGenRandomKey(VSMP_ADAPTER *, const WSC_CTRL *, u8 (&key)[64], u16 *len);
