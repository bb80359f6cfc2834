// Timer callbacks for the WPA handshakes and SA Queries with a peer. context: the peer's MAC_TABLE_ENTRY.
#pragma once

void WPAStartFor4WayExec(void *, void *context, void *, void *timer);
void WPAStartFor2WayExec(void *, void *context, void *, void *timer);
void WPAHandshakeMsgRetryExec(void *, void *context, void *, void *timer);
void PMF_SAQueryTimeOut(void *, void *context, void *, void *timer);
void PMF_SAQueryConfirmTimeOut(void *, void *context, void *, void *timer);
