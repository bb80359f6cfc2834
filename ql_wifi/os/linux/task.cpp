#include "ql_wifi/os/linux/task.h"

#include "ql_wifi/os/linux/log.h"

#include "platform/kernel/sched.h"

#include <cstring>

void VsmpOSTaskInit(VSMP_OS_TASK *task, const char *name, VSMP_ADAPTER *owner)
{
    ASSERT(task);
    if (!task)
        return;

    std::strncpy(task->name, name, sizeof task->name - 1);
    task->name[sizeof task->name - 1] = 0;
    task->owner = owner;
    kern::waitqueue_init(task->kthread_q);
}

static Status start_thread(VSMP_OS_TASK *task, int (*body)(void *), void *argument)
{
    if (task->kthread_task) {
        LOG(LOG_OS, LOG_ERROR, "%s non-null kthread_task %s\n", "VsmpOSTaskAttach", task->name);
        return STATUS_FAIL;
    }
    task->kthread_task = kern::thread_run(body, argument, task->name);
    if (!task->kthread_task) {
        LOG(LOG_OS, LOG_ERROR, "%s kthread_run %s err %ld\n", "VsmpOSTaskAttach", task->name, -T_ENOMEM);
        return STATUS_FAIL;
    }
    return STATUS_OK;
}

Status VsmpOSTaskAttach(VSMP_OS_TASK *task, int (*body)(void *), void *argument)
{
    task->killed = 0;
    const Status status = start_thread(task, body, argument);
    LOG(LOG_OS, LOG_TRACE, "%s %s end %d\n", __func__, task->name, status);
    return status;
}

bool VsmpOSTaskWait(VSMP_ADAPTER *, VSMP_OS_TASK *task, s32 *status)
{
    kern::wait_event_interruptible(task->kthread_q, [task] { return task->woken != 0; });
    task->woken = 0;
    const bool stop = kern::thread_should_stop();
    *status = stop ? -1 : 0;
    return !stop && !task->killed;
}

void VsmpOsTaskWakeUp(VSMP_OS_TASK *task)
{
    if (task->kthread_task)
        VsmpOsCmdUp(task);
}

void VsmpOsCmdUp(VSMP_OS_TASK *task)
{
    task->woken = 1;
    kern::wake_up(task->kthread_q);
}

void VsmpOsMlmeUp(VSMP_OS_TASK *task)
{
    if (task && task->kthread_task)
        VsmpOsCmdUp(task);
    else
        LOG(LOG_OS, LOG_ERROR, "%s invalid pTask 0x%p or kthread_task 0x%p\n", __func__, task,
            task ? task->kthread_task : nullptr);
}

bool VsmpOSTaskKill(VSMP_OS_TASK *task)
{
    if (!task->kthread_task) {
        LOG(LOG_OS, LOG_WARN, "%s null kthread_task %s\n", __func__, task->name);
        return false;
    }
    kern::thread_stop(task->kthread_task);
    task->kthread_task = nullptr;
    return true;
}

void VsmpOSTaskNotifyToExit(VSMP_OS_TASK *) {}
void VsmpOSTaskCustomize(VSMP_OS_TASK *) {}
