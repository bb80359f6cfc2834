#include "ql_wifi/txbf/mu_mimo.h"

int SetMuEnableProc(VSMP_ADAPTER *, char *) { return 1; }
