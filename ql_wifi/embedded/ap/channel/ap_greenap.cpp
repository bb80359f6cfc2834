#include "ql_wifi/embedded/ap/channel/ap_greenap.h"

#include "ql_wifi/records/ap.h"

void greenap_init(GREENAP_CTRL *ctrl)
{
    ctrl->greenap_cap = ctrl->greenap_allow = FALSE;
    ctrl->suspend = 0;
}

void greenap_set_capability(GREENAP_CTRL *ctrl, u8 on) { ctrl->greenap_cap = on; }
u8 greenap_get_capability(const GREENAP_CTRL *ctrl) { return ctrl->greenap_cap; }
