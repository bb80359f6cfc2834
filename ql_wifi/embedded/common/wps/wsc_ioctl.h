// Requests of the daemon and of other programs to a BSS, and what is read from the daemon's messages.
#pragma once

#include "ql_wifi/records/netdev.h"

#include <span>

struct INFO_REQUEST;
struct WSC_CTRL;

int VSMPIoctlSetWSCOOB(VSMP_ADAPTER *, IOCTL_REQ_DATA *); // gives the BSS its factory settings. May sleep
void VSMPGetCurrentCred(VSMP_ADAPTER *, IOCTL_REQ_DATA *);
int VSMPIoctlWscProfile(VSMP_ADAPTER *, IOCTL_REQ_DATA *);

// A message that the daemon hands down.
u8 WscRxMsgTypeFromUpnp(VSMP_ADAPTER *, std::span<const u8> message); // WSC_MSG_NONE: it has none
constexpr u8 WSC_MSG_NONE = 0xFF;
int WscCheckEnrolleeNonceFromUpnp(VSMP_ADAPTER *, std::span<const u8> message, const WSC_CTRL *); // TRUE: it names ours

// The daemon's requests to a BSS. Each returns 0 or -T_... May sleep.
int set_selected_registrar(const INFO_REQUEST &);
int queue_daemon_message(const INFO_REQUEST &);
int configure_bss_from_ufd_file(const INFO_REQUEST &); // refused for a configured BSS
int write_settings_to_ufd_file(const INFO_REQUEST &);
