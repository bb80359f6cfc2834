/*
 * The handshake and SA Query timers expire without effect: no message is repeated and no station
 * is removed.
 */
#include "ql_wifi/embedded/security/station_timers.h"

void WPAStartFor4WayExec(void *, void *, void *, void *) {}
void WPAStartFor2WayExec(void *, void *, void *, void *) {}
void WPAHandshakeMsgRetryExec(void *, void *, void *, void *) {}
void PMF_SAQueryTimeOut(void *, void *, void *, void *) {}
void PMF_SAQueryConfirmTimeOut(void *, void *, void *, void *) {}
