#include "ql_wifi/embedded/common/tasks/task_queue.h"

#include "ql_wifi/os/linux/task.h"
#include "ql_wifi/records/adapter.h"

Status start_task(VSMP_ADAPTER *pAd, VSMP_OS_TASK *task, const char *name, int (*body)(void *))
{
    VsmpOSTaskInit(task, name, pAd);
    return VsmpOSTaskAttach(task, body, task);
}

bool stop_task(VSMP_OS_TASK *task) { return !task->kthread_task || VsmpOSTaskKill(task); }

void run_task_then_set_halt_flag(void *argument, void (*serve)(VSMP_ADAPTER *))
{
    VSMP_OS_TASK *task = static_cast<VSMP_OS_TASK *>(argument);
    VSMP_ADAPTER *pAd = task->owner;
    if (!pAd)
        return;

    VsmpOSTaskCustomize(task);
    s32 status;
    while (VsmpOSTaskWait(pAd, task, &status))
        serve(pAd);
    flags_set(&pAd->Flags, fVSMP_ADAPTER_HALT_IN_PROGRESS);
    VsmpOSTaskNotifyToExit(task);
}
