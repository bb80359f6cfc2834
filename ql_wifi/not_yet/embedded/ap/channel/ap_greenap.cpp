#include "ql_wifi/embedded/ap/channel/ap_greenap.h"

void greenap_check_when_if_down_up(VSMP_ADAPTER *, GREENAP_CTRL *, u8) {}
void greenap_check_peer_connection_at_link_up_down(VSMP_ADAPTER *, WDEV *, GREENAP_CTRL *) {}

void enable_greenap(VSMP_ADAPTER *, u8) {}
void disable_greenap(VSMP_ADAPTER *, u8) {}
void greenap_show(VSMP_ADAPTER *, const GREENAP_CTRL *) {}
void greenap_check_allow_status(VSMP_ADAPTER *, GREENAP_CTRL *) {}
void greenap_check_peer_connection_status(VSMP_ADAPTER *, u8, u8, u8) {}
void greenap_exit(VSMP_ADAPTER *, WDEV *, GREENAP_CTRL *) {}
void greenap_proc(VSMP_ADAPTER *, GREENAP_CTRL *ctrl, u8 on) { greenap_set_capability(ctrl, on); }
void greenap_suspend(VSMP_ADAPTER *, GREENAP_CTRL *, u32) {}
void greenap_resume(VSMP_ADAPTER *, GREENAP_CTRL *, u32) {}
