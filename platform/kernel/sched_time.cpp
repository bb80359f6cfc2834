// The virtual clock, and the queue of events outside the CPU.
#include "platform/kernel/sched_cpu.h"

#include <algorithm>

namespace kern {
using namespace detail;

// The tick counter starts 5 s before it wraps, so that tests also compare ticks from before and after the wrap.
constexpr u32 FIRST_TICK = u32(-5 * int(HZ));
constexpr u32 MAX_EVENTS_AT_ONCE = 1'000'000;

static std::vector<Event *> events; // a binary heap: the first event is due first
static u64 event_count;

static bool is_due_before(const Event *a, const Event *b)
{
    return a->at_us != b->at_us ? a->at_us < b->at_us : a->sequence < b->sequence;
}

static void place_event(Event *event, std::size_t at)
{
    events[at] = event;
    event->slot = s32(at) + 1;
}

static void sift_event_up(Event *event, std::size_t at)
{
    for (; at > 0 && is_due_before(event, events[(at - 1) / 2]); at = (at - 1) / 2)
        place_event(events[(at - 1) / 2], at);
    place_event(event, at);
}

static void sift_event_down(Event *event, std::size_t at)
{
    for (std::size_t child = 2 * at + 1; child < events.size(); child = 2 * at + 1) {
        if (child + 1 < events.size() && is_due_before(events[child + 1], events[child]))
            child++;
        if (is_due_before(event, events[child]))
            break;
        place_event(events[child], at);
        at = child;
    }
    place_event(event, at);
}

static void update_next_event_time() { cpu.next_event_ns = events.empty() ? NEVER : events[0]->at_us * 1000; }

void detail::schedule_event_at(Event &event, u64 at_us)
{
    event_cancel(event);
    event.at_us = at_us;
    event.sequence = event_count++;
    events.push_back(&event);
    sift_event_up(&event, events.size() - 1);
    update_next_event_time();
}

void schedule_event_in(Event &event, u64 us) { schedule_event_at(event, now_us() + us); }
bool event_pending(const Event &event) { return event.slot != 0; }

void event_cancel(Event &event)
{
    if (event.slot == 0)
        return;
    const std::size_t hole = std::size_t(event.slot) - 1;
    Event *last = events.back();
    events.pop_back();
    event.slot = 0;
    if (last != &event && hole > 0 && is_due_before(last, events[(hole - 1) / 2]))
        sift_event_up(last, hole);
    else if (last != &event)
        sift_event_down(last, hole);
    update_next_event_time();
}

static void run_event(Event &event)
{
    event_cancel(event);
    cpu.in_event = true;
    const Activity below = std::exchange(cpu.activity, {"event", reinterpret_cast<const void *>(event.run)});
    event.run(event.owner);
    cpu.activity = below;
    cpu.in_event = false;
}

// Runs the events that are due until "until_ns". The clock advances to the time of each event before the event runs,
// and to "until_ns" at the end.
void detail::advance_clock_and_run_events(u64 until_ns)
{
    if (cpu.in_event)
        panic("an event of the outside world reads a register or waits, as only driver code does");

    u32 at_once = 0;
    while (cpu.next_event_ns <= until_ns) {
        at_once = cpu.next_event_ns > cpu.now_ns ? 0 : at_once + 1;
        if (at_once > MAX_EVENTS_AT_ONCE)
            panic("events without end at one moment: time stands still");
        cpu.now_ns = std::max(cpu.now_ns, cpu.next_event_ns);
        run_event(*events[0]);
    }
    cpu.now_ns = std::max(cpu.now_ns, until_ns);
}

void detail::advance_to_next_event(u64 until_ns)
{
    const bool softirqs_left = !cpu.irq_off && cpu.busy == 0 && softirqs_due();
    advance_clock_and_run_events(std::min(until_ns, softirqs_left ? cpu.now_ns + PASS_NS : cpu.next_event_ns));
    serve_irqs_and_softirqs_if_due();
}

void advance_time_ns(u32 ns)
{
    const u64 until = cpu.now_ns + ns;
    if (until < cpu.next_event_ns && !cpu.in_event) [[likely]]
        cpu.now_ns = until;
    else
        advance_clock_and_run_events(until);
    allow_random_interrupt();
}

void udelay(u32 us)
{
    const u64 until = cpu.now_ns + u64(us) * 1000;
    serve_irqs_and_softirqs_if_due();
    while (cpu.now_ns < until)
        advance_to_next_event(until);
}

u64 now_us() { return cpu.now_ns / 1000; }
u32 jiffies() { return FIRST_TICK + u32(ticks_now()); }

// Removes all events from the queue, and marks them as not queued. The owner of an event may live longer than the
// kernel, and cancel the event afterwards.
void detail::clear_events()
{
    for (Event *event : events)
        event->slot = 0;
    events.clear();
    event_count = 0;
}

} // namespace kern
