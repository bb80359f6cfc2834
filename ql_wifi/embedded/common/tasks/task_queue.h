// A thread that sleeps until it is woken, and a queue of work for this thread:
//
//     static int VSPCICmdThread(void *task) { run_task_then_set_halt_flag(task, CMDHandler); ... return 0; }
//
//     start_task(pAd, &queue.task, "VsmpCmdQTask", VSPCICmdThread);
//     if (enqueue_element(queue, element)) VsmpOsCmdUp(&queue.task);     // from any context
//     close_task_queue(queue, CMDQ_EXITING); stop_task(&queue.task); // then free the elements that are still queued
//
// A task with another kind of queue, such as a ring, uses only start_task(), stop_task() and
// run_task_then_set_halt_flag().
#pragma once

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/records/task.h"

// Creates the task's thread, which calls body(task).
Status start_task(VSMP_ADAPTER *, VSMP_OS_TASK *, const char *name, int (*body)(void *task));
bool stop_task(VSMP_OS_TASK *); // waits until the thread has ended, if one is running. True: no thread runs any more

// The body of a task's thread. Calls serve() after each wake-up, to handle all waiting work. When the task is stopped,
// sets fVSMP_ADAPTER_HALT_IN_PROGRESS and returns.
void run_task_then_set_halt_flag(void *task, void (*serve)(VSMP_ADAPTER *));

// --- the queue. It owns an element from enqueue_element() until dequeue_element() ----------------------------------
template <class Element>
void open_task_queue(TASK_QUEUE<Element> &queue)
{
    IrqLock guard{queue.lock};
    queue.head = queue.tail = nullptr;
    queue.size = queue.most = 0;
    queue.state = CMDQ_INITIALIZED;
}

// Closes the queue: enqueue_element() refuses further elements. Queued elements stay until dequeue_element().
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

// Sets the state to CMDQ_RUNNING. The thread calls this when it starts. If the queue was closed before, it stays
// closed.
template <class Element>
void mark_queue_running_if_open(TASK_QUEUE<Element> &queue)
{
    IrqLock guard{queue.lock};
    if (queue.state == CMDQ_INITIALIZED)
        queue.state = CMDQ_RUNNING;
}

// Appends an element. False: the queue is closed, and the caller keeps the element.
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

// Removes and returns the oldest element, or null. The caller holds the queue's lock.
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
