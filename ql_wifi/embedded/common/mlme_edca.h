// The access parameters that hold where none are configured.
#pragma once

#include "ql_wifi/records/hdev.h"

void set_default_ap_edca_param(EDCA_SET *);
void set_default_sta_edca_param(EDCA_SET *);
