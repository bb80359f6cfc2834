// Starts, wakes and stops the driver's kernel threads.
#pragma once

#include "ql_wifi/records/task.h"

#include "platform/kernel/sched.h"

void VsmpOSTaskInit(VSMP_OS_TASK *, const char *name, VSMP_ADAPTER *);
// Starts a thread that calls body(argument). Fails if the task has a thread already, or if there is no memory.
Status VsmpOSTaskAttach(VSMP_OS_TASK *, int (*body)(void *task), void *argument);
// Sleeps until the thread is woken or has to end. Returns at once if the thread was woken since the last call. Returns
// false if the thread has to end.
bool VsmpOSTaskWait(VSMP_ADAPTER *, VSMP_OS_TASK *, s32 *status);
// These functions wake the task's thread. If no thread is running, VsmpOsTaskWakeUp() does nothing, VsmpOsMlmeUp() logs
// an error, and VsmpOsCmdUp() keeps the wake-up for the next thread.
void VsmpOsTaskWakeUp(VSMP_OS_TASK *);
void VsmpOsMlmeUp(VSMP_OS_TASK *);
void VsmpOsCmdUp(VSMP_OS_TASK *);
bool VsmpOSTaskKill(VSMP_OS_TASK *); // waits until the thread has ended; returns false if no thread was running
void VsmpOSTaskNotifyToExit(VSMP_OS_TASK *);
void VsmpOSTaskCustomize(VSMP_OS_TASK *);
inline bool is_current(const VSMP_OS_TASK &task) { return task.kthread_task && task.kthread_task == kern::current(); }
