#include "ql_wifi/os/linux/timer.h"

#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/adapter.h"

// --- kernel timers ----------------------------------------------------------------------------------------

// Returns the time, in ticks, at which a timer expires. Rounds down: a timer of 9 ms expires at the next tick.
static u32 expiry(u32 ms) { return kern::jiffies() + ms / (1000 / OS_HZ); }

void VSMP_OS_Init_Timer(VSMP_ADAPTER *, kern::Timer *timer, void (*callback)(uptr), uptr data)
{
    if (!kern::timer_pending(*timer))
        kern::timer_init(*timer, callback, data);
}

void VSMP_OS_Add_Timer(kern::Timer *timer, u32 ms)
{
    if (!kern::timer_pending(*timer))
        kern::timer_add(*timer, expiry(ms));
}

void VSMP_SetPeriodicTimer(kern::Timer *timer, u32 ms) { VSMP_OS_Add_Timer(timer, ms); }
void VSMP_OS_Mod_Timer(kern::Timer *timer, u32 ms) { kern::timer_mod(*timer, expiry(ms)); }

void VSMP_OS_Del_Timer(kern::Timer *timer, u8 *cancelled)
{
    *cancelled = !kern::timer_pending(*timer) || kern::timer_del(*timer);
}

void VSMP_OS_Release_Timer(kern::Timer *) {}

void run_timer_handler_and_rearm(uptr data, TimerHandler handler)
{
    VSMP_TIMER *timer = reinterpret_cast<VSMP_TIMER *>(data);
    const bool periodic = timer->PeriodicType; // read here, because the handler may free a one-shot timer
    handler(nullptr, timer->cookie, nullptr, timer);
    if (periodic && timer->Repeat)
        VSMP_OS_Add_Timer(&timer->os_timer, timer->TimerValue);
}

// --- the adapter's list of timers; the caller holds TimerLock -----------------------------------------------

static bool VSMP_TimerListAdd(VSMP_ADAPTER *pAd, VSMP_TIMER *timer)
{
    TIMER_LIST &list = pAd->TimerList;
    for (TIMER_NODE *node = list.head; node; node = node->next)
        if (node->timer == timer)
            return true;

    TIMER_NODE *node = os_alloc_zeroed<TIMER_NODE>(pAd);
    if (!node) {
        LOG(LOG_OS, LOG_ERROR, "%s: alloc timer obj fail!\n", __func__);
        pAd->FwOpen.HasFailed = pAd->FwOpen.Depth != 0;
        return false;
    }
    node->timer = timer;
    (list.tail ? list.tail->next : list.head) = node;
    list.tail = node;
    list.count++;
    LOG(LOG_OS, LOG_INFO, "%s: add timer obj %lx!\n", __func__, uptr(timer));
    return true;
}

static void VSMP_TimerListRelease(VSMP_ADAPTER *pAd, VSMP_TIMER *timer)
{
    TIMER_LIST &list = pAd->TimerList;
    TIMER_NODE *before = nullptr;
    TIMER_NODE *node = list.head;
    while (node && node->timer != timer) {
        before = node;
        node = node->next;
    }
    if (!node)
        return;

    (before ? before->next : list.head) = node->next;
    if (list.tail == node)
        list.tail = before;
    list.count--;
    LOG(LOG_OS, LOG_INFO, "%s: release timer obj %lx!\n", __func__, uptr(timer));
    os_free_mem(node);
}

// --- driver timers ------------------------------------------------------------------------------------------

// Adds the timer to the adapter's list, through which the driver stops its timers when the card closes. If there is no
// memory for this, marks the timer as Unlisted. The timer is then not armed until it is in the list. The caller holds
// TimerLock.
static void add_to_timer_list(VSMP_ADAPTER *pAd, VSMP_TIMER *timer)
{
    timer->Valid = VSMP_TimerListAdd(pAd, timer);
    timer->Unlisted = !timer->Valid;
}

static bool add_timer_if_unlisted(VSMP_TIMER *timer)
{
    // While the card closes, the timer must not be added: the timers of the list may already have been released.
    if (timer->Unlisted && !flags_any(&timer->pAd->Flags, fVSMP_ADAPTER_GONE))
        add_to_timer_list(timer->pAd, timer);
    return timer->Valid;
}

void VSMPInitTimer(VSMP_ADAPTER *pAd, VSMP_TIMER *timer, void (*trampoline)(uptr), void *cookie, u8 periodic)
{
    timer->timer_lock = &pAd->TimerLock;
    BhLock guard{pAd->TimerLock};

    add_to_timer_list(pAd, timer);
    timer->State = 0;
    timer->PeriodicType = periodic;
    timer->cookie = cookie;
    timer->pAd = pAd;
    timer->pCaller = __builtin_return_address(0);
    VSMP_OS_Init_Timer(pAd, &timer->os_timer, trampoline, uptr(timer));
    LOG(LOG_OS, LOG_INFO, "%s: %lx\n", __func__, uptr(timer));
}

void VSMPSetTimer(VSMP_TIMER *timer, u32 ms)
{
    if (!timer->timer_lock)
        return;
    BhLock guard{*timer->timer_lock};

    if (!add_timer_if_unlisted(timer)) {
        LOG(LOG_OS, LOG_ERROR, "VSMPSetTimer failed, Timer hasn't been initialize!\n");
        return;
    }
    if (flags_any(&timer->pAd->Flags, fVSMP_ADAPTER_GONE)) {
        LOG(LOG_OS, LOG_ERROR, "VSMPSetTimer failed, Halt in Progress!\n");
        return;
    }

    timer->TimerValue = ms;
    timer->State = 0;
    timer->Repeat = timer->PeriodicType;
    if (timer->PeriodicType)
        VSMP_SetPeriodicTimer(&timer->os_timer, ms);
    else
        VSMP_OS_Add_Timer(&timer->os_timer, ms);
    LOG(LOG_OS, LOG_INFO, "%s: %lx\n", __func__, uptr(timer));
}

// Stops the timer. Repeat = 0 prevents a callback that runs at this moment from arming the timer again. Returns false
// for a timer that isn't valid, and then leaves *cancelled as it is.
static bool stop_valid_timer(VSMP_TIMER *timer, u8 *cancelled)
{
    u8 unread;
    if (!cancelled)
        cancelled = &unread;
    {
        BhLock guard{*timer->timer_lock};
        if (!timer->Valid)
            return false;
        if (timer->State == 0)
            timer->Repeat = 0;
    }
    VSMP_OS_Del_Timer(&timer->os_timer, cancelled);
    BhLock guard{*timer->timer_lock};
    if (*cancelled)
        timer->State = 1;
    return true;
}

void VSMPCancelTimer(VSMP_TIMER *timer, u8 *cancelled)
{
    if (!timer->timer_lock) {
        LOG(LOG_OS, LOG_INFO, "VSMPCancelTimer failed, Timer hasn't been initialize!\n");
        return;
    }
    stop_valid_timer(timer, cancelled);
    LOG(LOG_OS, LOG_INFO, "%s: %lx\n", __func__, uptr(timer));
}

void VSMPModTimer(VSMP_TIMER *timer, u32 ms)
{
    if (!timer->timer_lock)
        return;
    {
        BhLock guard{*timer->timer_lock};
        if (!add_timer_if_unlisted(timer)) {
            LOG(LOG_OS, LOG_ERROR, "VSMPModTimer failed, Timer hasn't been initialize!\n");
            return;
        }
        timer->TimerValue = ms;
        timer->State = 0;
        if (!timer->PeriodicType)
            // unlike VSMPSetTimer(), this also arms the timer while the card closes
            VSMP_OS_Mod_Timer(&timer->os_timer, ms);
    }
    if (timer->PeriodicType) {
        VSMPCancelTimer(timer, nullptr);
        VSMPSetTimer(timer, ms);
    }
    LOG(LOG_OS, LOG_INFO, "%s: %lx\n", __func__, uptr(timer));
}

void VSMPReleaseTimer(VSMP_TIMER *timer, u8 *cancelled)
{
    if (!timer->timer_lock) {
        LOG(LOG_OS, LOG_INFO, "VSMPReleasefailed, Timer hasn't been initialize!\n");
        return;
    }
    timer->Unlisted = FALSE;
    if (!stop_valid_timer(timer, cancelled))
        return;

    VSMP_OS_Release_Timer(&timer->os_timer);
    BhLock guard{*timer->timer_lock};
    timer->Valid = 0;
    VSMP_TimerListRelease(timer->pAd, timer);
    LOG(LOG_OS, LOG_INFO, "%s: %lx\n", __func__, uptr(timer));
}

void VSMP_AllTimerListRelease(VSMP_ADAPTER *pAd)
{
    TIMER_LIST &list = pAd->TimerList;
    LOG(LOG_OS, LOG_ERROR, "%s: Size=%d\n", __func__, list.count);
    while (list.head) {
        VSMP_TIMER *timer = list.head->timer;
        LOG(LOG_OS, LOG_ERROR, "%s: Cancel timer obj %lx!\n", __func__, uptr(timer));
        LOG(LOG_OS, LOG_ERROR, "%s: Timer is allocated by %pS,Valid:%d,Lock:%lx,State:%d\n", __func__, timer->pCaller,
            timer->Valid, uptr(timer->timer_lock), timer->State);
        VSMPReleaseTimer(timer, nullptr);

        BhLock guard{pAd->TimerLock};
        // VSMPReleaseTimer leaves the node in the list if the timer's record was zeroed meanwhile
        VSMP_TimerListRelease(pAd, timer);
    }
}

void VSMPShowTimerList(VSMP_ADAPTER *pAd)
{
    static constexpr char line[] = "=====================================\n";
    BhLock guard{pAd->TimerLock};
    LOG(LOG_ANY, LOG_OFF, "Timer List Size:%d\n", pAd->TimerList.count);
    LOG(LOG_ANY, LOG_OFF, line);
    for (const TIMER_NODE *node = pAd->TimerList.head; node; node = node->next) {
        const VSMP_TIMER &timer = *node->timer;
        LOG(LOG_ANY, LOG_OFF, "Valid:%d\n", timer.Valid);
        LOG(LOG_ANY, LOG_OFF, "pObj:%lx\n", uptr(&timer));
        LOG(LOG_ANY, LOG_OFF, "PeriodicType:%d\n", timer.PeriodicType);
        LOG(LOG_ANY, LOG_OFF, "Repeat:%d\n", timer.Repeat);
        LOG(LOG_ANY, LOG_OFF, "State:%d\n", timer.State);
        LOG(LOG_ANY, LOG_OFF, "TimerValue:%ld\n", timer.TimerValue);
        LOG(LOG_ANY, LOG_OFF, "timer_lock:%lx\n", uptr(timer.timer_lock));
        LOG(LOG_ANY, LOG_OFF, "pCaller:%pS\n", timer.pCaller);
        LOG(LOG_ANY, LOG_OFF, line);
    }
}
