// Work that waits for a thread of its own: a thread that sleeps until it is woken, and a queue in front of it.
//
//     static int VSPCICmdThread(void *task) { run_task_until_stopped(task, CMDHandler); ... return 0; }
//
//     start_task(pAd, &queue.task, "VsmpCmdQTask", VSPCICmdThread);
//     if (enqueue_element(queue, element)) VsmpOsCmdUp(&queue.task);     // from any context
//     close_task_queue(queue, CMDQ_EXITING); stop_task(&queue.task); // then free what dequeue_element() still gives
//
// A task with a queue of another kind, such as a ring, uses the three functions about tasks alone.
#pragma once

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/records/task.h"

int start_task(VSMP_ADAPTER *, VSMP_OS_TASK *, const char *name, int (*body)(void *task)); // 0, or 1: no thread
int stop_task(VSMP_OS_TASK *); // waits for its end. 0, also when none runs, or 1

// The thread's body: `serve` runs after each wake-up and does all that waits. Afterwards the adapter counts as halting.
void run_task_until_stopped(void *task, void (*serve)(VSMP_ADAPTER *));

// --- the queue: elements linked by `next`, each owned by it from enqueue_element() to dequeue_element() ------------------------------
template <class Element>
void open_task_queue(TASK_QUEUE<Element> &queue)
{
    IrqLock guard{queue.lock};
    queue.head = queue.tail = nullptr;
    queue.size = queue.most = 0;
    queue.state = CMDQ_INITIALIZED;
}

// From now on enqueue_element() refuses. Elements that wait stay until dequeue_element().
template <class Element>
void close_task_queue(TASK_QUEUE<Element> &queue, u32 state)
{
    IrqLock guard{queue.lock};
    queue.state = state;
}

template <class Element>
bool is_task_queue_open(const TASK_QUEUE<Element> &queue)
{
    return queue.state & (CMDQ_INITIALIZED | CMDQ_RUNNING);
}

// Called by the thread when it starts to run. A queue that was closed before that stays closed.
template <class Element>
void mark_queue_running_if_open(TASK_QUEUE<Element> &queue)
{
    IrqLock guard{queue.lock};
    if (queue.state == CMDQ_INITIALIZED)
        queue.state = CMDQ_RUNNING;
}

// False: the queue is closed, and the element stays with the caller.
template <class Element>
bool enqueue_element(TASK_QUEUE<Element> &queue, Element *element)
{
    IrqLock guard{queue.lock};
    if (!is_task_queue_open(queue))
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
Element *dequeue_element_locked(TASK_QUEUE<Element> &queue)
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
Element *dequeue_element(TASK_QUEUE<Element> &queue)
{
    IrqLock guard{queue.lock};
    return dequeue_element_locked(queue);
}
