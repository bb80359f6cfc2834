// What a station's security does when its time has come. The context is the station's entry.
#pragma once

void WPAStartFor4WayExec(void *, void *context, void *, void *timer);
void WPAStartFor2WayExec(void *, void *context, void *, void *timer);
void WPAHandshakeMsgRetryExec(void *, void *context, void *, void *timer);
void PMF_SAQueryTimeOut(void *, void *context, void *, void *timer);
void PMF_SAQueryConfirmTimeOut(void *, void *context, void *, void *timer);
