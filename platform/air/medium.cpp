#include "platform/air/medium.h"

#include <algorithm>

namespace air {

Medium::Medium()
{
    event = {.run = [](void *self) { static_cast<Medium *>(self)->work(); }, .owner = this};
}

Medium::~Medium() { kern::event_cancel(event); }

void Medium::join(Listener &listener) { present.push_back(&listener); }

void Medium::leave(Listener &listener)
{
    std::erase(present, &listener);
    departures++;
    forget(&listener);
}

bool Medium::isPresent(const Listener *listener) const
{
    return std::find(present.begin(), present.end(), listener) != present.end();
}

bool Medium::inUse(u8 channel) const
{
    return std::any_of(present.begin(), present.end(), [&](const Listener *l) { return l->listens(channel); });
}

bool Medium::send(const Listener &from, Frame frame)
{
    sent++;
    if (from.isWatched())
        watcher.see(frame, present);
    if (tap)
        tap(frame);

    const u32 dice = fate || !(weather.lost + weather.repeated) ? 1000 : random() % 1000;
    const Fate now = fate                                     ? fate(frame)
                     : dice < weather.lost                    ? Fate::IsLost
                     : dice < weather.lost + weather.repeated ? Fate::ComesTwice
                                                              : Fate::Arrives;
    const bool heard = frame.toGroup() || std::any_of(present.begin(), present.end(), [&](const Listener *l) {
                           return l != &from && l->listens(frame.channel) && l->is(frame.address(1));
                       });
    if (now == Fate::IsLost)
        return frame.toGroup();

    const u64 wait = weather.delay_us + (weather.jitter_us ? random() % weather.jitter_us : 0);
    Frame again = now == Fate::ComesTwice ? frame : Frame{};
    later(this, wait, [this, whose = &from, frame = std::move(frame)] { deliver(whose, frame); });
    if (again.bytes.size() > 1) { // before its sender goes on to the next one
        again.bytes[1] |= RETRY;
        later(this, wait, [this, whose = &from, again = std::move(again)] { deliver(whose, again); });
    }
    return heard;
}

// Whoever hears a frame may make others come and go.
void Medium::deliver(const Listener *from, const Frame &frame)
{
    const auto now = present;
    const u64 before = departures;
    for (Listener *listener : now)
        if (listener != from && (departures == before || isPresent(listener)) && listener->listens(frame.channel))
            listener->hear(frame);
}

void Medium::radar(u8 channel)
{
    for (Listener *listener : present)
        listener->hearRadar(channel);
}

void Medium::later(const void *owner, u64 us, std::function<void()> run)
{
    deeds.push_back({kern::now_us() + us, sequence++, owner, std::move(run)});
    std::push_heap(deeds.begin(), deeds.end());
    arm();
}

void Medium::forget(const void *owner)
{
    std::erase_if(deeds, [&](const Deed &deed) { return deed.owner == owner; });
    std::make_heap(deeds.begin(), deeds.end());
}

void Medium::arm()
{
    const u64 now = kern::now_us();
    if (!deeds.empty())
        kern::event_in(event, deeds.front().at > now ? deeds.front().at - now : 0);
}

void Medium::work()
{
    while (!deeds.empty() && deeds.front().at <= kern::now_us()) {
        std::pop_heap(deeds.begin(), deeds.end());
        const auto run = std::move(deeds.back().run);
        deeds.pop_back();
        run();
    }
    arm();
}

} // namespace air
