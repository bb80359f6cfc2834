#include "platform/air/medium.h"

#include <algorithm>

namespace air {

Medium::Medium()
{
    event = {.run = [](void *self) { static_cast<Medium *>(self)->runDueActions(); }, .owner = this};
}

Medium::~Medium() { kern::event_cancel(event); }

void Medium::join(Listener &listener) { present.push_back(&listener); }

void Medium::leave(Listener &listener)
{
    std::erase(present, &listener);
    departures++;
    cancelActions(&listener);
}

bool Medium::isPresent(const Listener *listener) const
{
    return std::find(present.begin(), present.end(), listener) != present.end();
}

bool Medium::isChannelUsed(u8 channel) const
{
    return std::any_of(present.begin(), present.end(), [&](const Listener *l) { return l->isTunedTo(channel); });
}

static bool canReceive(const Listener &listener, const Frame &frame)
{
    return listener.isTunedTo(frame.channel) && listener.detectsFrame(frame);
}

bool Medium::send(const Listener &from, Frame frame)
{
    sent++;
    if (from.isWatched())
        watcher.checkFrameRules(frame, present);
    if (tap)
        tap(frame);

    const u32 dice = fate || !(impairments.lost + impairments.repeated) ? 1000 : random() % 1000;
    const Fate now = fate                                             ? fate(frame)
                     : dice < impairments.lost                        ? Fate::IsLost
                     : dice < impairments.lost + impairments.repeated ? Fate::IsDuplicated
                                                                      : Fate::Arrives;
    const bool is_received =
        frame.isGroupFrame() || std::any_of(present.begin(), present.end(), [&](const Listener *l) {
            return l != &from && canReceive(*l, frame) && l->hasAddress(frame.address(1));
        });
    if (now == Fate::IsLost)
        return frame.isGroupFrame();

    const u64 wait = impairments.delay_us + (impairments.jitter_us ? random() % impairments.jitter_us : 0);
    Frame again = now == Fate::IsDuplicated ? frame : Frame{};
    scheduleAction(this, wait, [this, whose = &from, frame = std::move(frame)] { deliver(whose, frame); });
    if (again.bytes.size() > 1) { // the duplicate arrives directly after the original
        again.bytes[1] |= RETRY;
        scheduleAction(this, wait, [this, whose = &from, again = std::move(again)] { deliver(whose, again); });
    }
    return is_received;
}

// Delivers a frame to all listeners on its channel, except the sender. A listener that handles the frame may make other
// listeners join or leave the medium. So the loop uses a copy of the list, and skips listeners that have left.
void Medium::deliver(const Listener *from, const Frame &frame)
{
    const auto now = present;
    const u64 before = departures;
    for (Listener *listener : now)
        if (listener != from && (departures == before || isPresent(listener)) && canReceive(*listener, frame))
            listener->receiveFrame(frame);
}

void Medium::radar(u8 channel)
{
    for (Listener *listener : present)
        listener->hearRadar(channel);
}

void Medium::scheduleAction(const void *owner, u64 us, std::function<void()> run)
{
    actions.push_back({kern::now_us() + us, sequence++, owner, std::move(run)});
    std::push_heap(actions.begin(), actions.end());
    scheduleNextAction();
}

void Medium::cancelActions(const void *owner)
{
    std::erase_if(actions, [&](const TimedAction &deed) { return deed.owner == owner; });
    std::make_heap(actions.begin(), actions.end());
}

void Medium::scheduleNextAction()
{
    const u64 now = kern::now_us();
    if (!actions.empty())
        kern::schedule_event_in(event, actions.front().at > now ? actions.front().at - now : 0);
}

void Medium::runDueActions()
{
    while (!actions.empty() && actions.front().at <= kern::now_us()) {
        std::pop_heap(actions.begin(), actions.end());
        const auto run = std::move(actions.back().run);
        actions.pop_back();
        run();
    }
    scheduleNextAction();
}

} // namespace air
