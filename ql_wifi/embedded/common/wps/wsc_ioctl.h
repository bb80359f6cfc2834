// Handles ioctl requests for WPS, which the WPS daemon and other programs send to an interface. Also reads the daemon's
// messages.
#pragma once

#include "ql_wifi/records/netdev.h"

#include <span>

struct INFO_REQUEST;
struct WSC_CTRL;

int VSMPIoctlSetWSCOOB(VSMP_ADAPTER *, IOCTL_REQ_DATA *); // applies the factory settings to the BSS. May sleep
void VSMPGetCurrentCred(VSMP_ADAPTER *, IOCTL_REQ_DATA *);
int VSMPIoctlWscProfile(VSMP_ADAPTER *, IOCTL_REQ_DATA *);

// WscRxMsgTypeFromUpnp() and WscCheckEnrolleeNonceFromUpnp() read a WPS message that the WPS daemon has sent.
u8 WscRxMsgTypeFromUpnp(VSMP_ADAPTER *, std::span<const u8> message); // WSC_MSG_NONE: the message has no type
constexpr u8 WSC_MSG_NONE = 0xFF;
// True: the message contains this access point's enrollee nonce, or zeros in its place.
bool WscCheckEnrolleeNonceFromUpnp(VSMP_ADAPTER *, std::span<const u8> message, const WSC_CTRL *);

// Handlers for the daemon's requests to a BSS. Each returns 0 or a negative error (-T_*), and may sleep.
int set_selected_registrar(const INFO_REQUEST &);
int queue_daemon_message(const INFO_REQUEST &);
int configure_bss_from_ufd_file(const INFO_REQUEST &); // fails if the BSS is already configured
int write_settings_to_ufd_file(const INFO_REQUEST &);
