// What the daemon and tools of protected setup ask of a BSS, and how its messages are looked into.
#pragma once

#include "ql_wifi/records/netdev.h"

#include <span>

struct INFO_REQUEST;
struct WSC_CTRL;

int VSMPIoctlSetWSCOOB(VSMP_ADAPTER *, IOCTL_REQ_DATA *); // the BSS is as it came out of its box. May sleep
void VSMPGetCurrentCred(VSMP_ADAPTER *, IOCTL_REQ_DATA *);
int VSMPIoctlWscProfile(VSMP_ADAPTER *, IOCTL_REQ_DATA *);

// A message that the daemon hands down.
u8 WscRxMsgTypeFromUpnp(VSMP_ADAPTER *, std::span<const u8> message); // WSC_MSG_NONE: it has none
constexpr u8 WSC_MSG_NONE = 0xFF;
int WscCheckEnrolleeNonceFromUpnp(VSMP_ADAPTER *, std::span<const u8> message, const WSC_CTRL *); // TRUE: it fits

// What the daemon sets, of a BSS. 0 or -T_... May sleep.
int set_selected_registrar(const INFO_REQUEST &);
int take_eap_message(const INFO_REQUEST &);
int read_wireless_profile(const INFO_REQUEST &); // for a BSS without settings
int write_wireless_profile(const INFO_REQUEST &);
