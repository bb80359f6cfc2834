// The driver's kernel threads.
#pragma once

#include "ql_wifi/records/task.h"

#include "platform/kernel/sched.h"

int VsmpOSTaskInit(VSMP_OS_TASK *, const char *name, VSMP_ADAPTER *);
int VsmpOSTaskAttach(VSMP_OS_TASK *, int (*body)(void *task), void *argument); // 0, or 1 when none was started
int VsmpOSTaskWait(VSMP_ADAPTER *, VSMP_OS_TASK *, s32 *status);               // FALSE: the thread is to end
int VsmpOsTaskWakeUp(VSMP_OS_TASK *);
void VsmpOsCmdUp(VSMP_OS_TASK *);
void VsmpOsMlmeUp(VSMP_OS_TASK *);
int VsmpOSTaskKill(VSMP_OS_TASK *); // 0, or 1 when none ran
int VsmpOSTaskNotifyToExit(VSMP_OS_TASK *);
void VsmpOSTaskCustomize(VSMP_OS_TASK *);
inline bool is_current(const VSMP_OS_TASK &task) { return task.kthread_task && task.kthread_task == kern::current(); }
