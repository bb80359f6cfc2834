// Work that waits for a thread of its own: a thread that sleeps until it is woken, and a queue in front of it.
//
//     static int VSPCICmdThread(void *task) { serve_until_stopped(task, CMDHandler); ... return 0; }
//
//     start_task(pAd, &queue.task, "VsmpCmdQTask", VSPCICmdThread);
//     if (append(queue, element)) VsmpOsCmdUp(&queue.task);     // from any context
//     close_queue(queue, CMDQ_EXITING); stop_task(&queue.task); // then free what take() still gives
//
// A task with a queue of another kind, such as a ring, uses the three functions about tasks alone.
#pragma once

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/records/task.h"

int start_task(VSMP_ADAPTER *, VSMP_OS_TASK *, const char *name, int (*body)(void *task)); // 0, or 1: no thread
int stop_task(VSMP_OS_TASK *); // waits for its end. 0, also when none runs, or 1

// The thread's body: `serve` runs after each wake-up and does all that waits. Afterwards the adapter counts as halting.
void serve_until_stopped(void *task, void (*serve)(VSMP_ADAPTER *));

// --- the queue: elements linked by `next`, each owned by it from append() to take() ------------------------------
template <class Element>
void open_queue(TASK_QUEUE<Element> &queue)
{
    IrqLock guard{queue.lock};
    queue.head = queue.tail = nullptr;
    queue.size = queue.most = 0;
    queue.state = CMDQ_INITIALIZED;
}

// From now on append() refuses. Elements that wait stay until take().
template <class Element>
void close_queue(TASK_QUEUE<Element> &queue, u32 state)
{
    IrqLock guard{queue.lock};
    queue.state = state;
}

template <class Element>
bool is_open(const TASK_QUEUE<Element> &queue)
{
    return queue.state & (CMDQ_INITIALIZED | CMDQ_RUNNING);
}

// Called by the thread when it starts to run. A queue that was closed before that stays closed.
template <class Element>
void mark_running(TASK_QUEUE<Element> &queue)
{
    IrqLock guard{queue.lock};
    if (queue.state == CMDQ_INITIALIZED)
        queue.state = CMDQ_RUNNING;
}

// False: the queue is closed, and the element stays with the caller.
template <class Element>
bool append(TASK_QUEUE<Element> &queue, Element *element)
{
    IrqLock guard{queue.lock};
    if (!is_open(queue))
        return false;
    element->next = nullptr;
    (queue.tail ? queue.tail->next : queue.head) = element;
    queue.tail = element;
    if (++queue.size > queue.most)
        queue.most = queue.size;
    return true;
}

// The oldest one, or null. The caller holds the lock.
template <class Element>
Element *take_locked(TASK_QUEUE<Element> &queue)
{
    Element *element = queue.head;
    if (!element)
        return nullptr;
    queue.head = element->next;
    if (!queue.head)
        queue.tail = nullptr;
    queue.size--;
    return element;
}

template <class Element>
Element *take(TASK_QUEUE<Element> &queue)
{
    IrqLock guard{queue.lock};
    return take_locked(queue);
}
