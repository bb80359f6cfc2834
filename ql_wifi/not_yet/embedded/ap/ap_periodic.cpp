#include "ql_wifi/embedded/ap/ap_periodic.h"

void Bss2040CoexistTimeOut(void *, void *, void *, void *) {}
