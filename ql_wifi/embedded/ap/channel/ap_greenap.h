// Green AP: saves power with fewer receive chains, while each station of a band needs only one.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct GREENAP_CTRL;
struct WDEV;

void greenap_init(GREENAP_CTRL *);
void greenap_set_capability(GREENAP_CTRL *, u8 on);
bool greenap_get_capability(const GREENAP_CTRL *);
// Switches Green AP on or off, for the private command "GreenAP".
void greenap_proc(VSMP_ADAPTER *, GREENAP_CTRL *, u8 on);
void greenap_suspend(VSMP_ADAPTER *, GREENAP_CTRL *, u32 reason); // GREENAP_REASON_*
void greenap_resume(VSMP_ADAPTER *, GREENAP_CTRL *, u32 reason);
void greenap_check_when_if_down_up(VSMP_ADAPTER *, GREENAP_CTRL *, u8 up);

void greenap_check_peer_connection_at_link_up_down(VSMP_ADAPTER *, WDEV *, GREENAP_CTRL *);

void enable_greenap(VSMP_ADAPTER *, u8 band);
void disable_greenap(VSMP_ADAPTER *, u8 band);
void greenap_show(VSMP_ADAPTER *, const GREENAP_CTRL *);

// Sets greenap_allow: TRUE while a BSS is up and no client link is up.
void greenap_check_allow_status(VSMP_ADAPTER *, GREENAP_CTRL *);
void greenap_check_peer_connection_status(VSMP_ADAPTER *, u8 band, u8 was_active, u8 allowed);
void greenap_exit(VSMP_ADAPTER *, WDEV *, GREENAP_CTRL *);
