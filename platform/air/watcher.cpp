#include "platform/air/watcher.h"

#include "platform/air/medium.h"

#include <cstdio>

namespace air {

void Watcher::reportViolation(const Frame &frame, const std::string &what)
{
    char head[40];
    std::snprintf(head, sizeof head, "frame %02x%02x on channel %u, ", frame.kind(), frame.flags(), frame.channel);
    const std::string text = head + name(frame.address(2)) + " to " + name(frame.address(1)) + ": " + what;
    if (violations.empty() || violations.back() != text)
        violations.push_back(text);
}

// Stations follow its word: they would send where nobody listens.
void Watcher::checkBeacon(const Frame &frame)
{
    constexpr u8 DS_PARAMETER = 3, HT_OPERATION = 61, VHT_OPERATION = 192;
    const auto elements = std::span(frame.bytes).subspan(std::min<std::size_t>(frame.bytes.size(), 36));
    const auto ds = findElementBody(elements, DS_PARAMETER), ht = findElementBody(elements, HT_OPERATION),
               vht = findElementBody(elements, VHT_OPERATION);
    if ((!ds.empty() && ds[0] != frame.channel) || (!ht.empty() && ht[0] != frame.channel))
        reportViolation(frame, "its beacon names another channel");
    const Width promised = announcedWidth(frame.channel, ht, vht);
    const bool keeps = !frame.tuned || frame.tuned.coversWidth(promised);
    u32 &broken = wrong_width_beacons[frame.address(2)];
    broken = keeps ? 0 : broken + 1;
    if (broken > 1) // one may leave between the command that tunes the radio and the new beacon
        reportViolation(frame,
                        "its beacon promises " + formatWidth(promised) + ", its radio has " + formatWidth(frame.tuned));
}

void Watcher::checkFrameRules(const Frame &frame, const std::vector<Listener *> &present)
{
    if (!watches || frame.bytes.size() < 16)
        return;

    const Address to = frame.address(1), from = frame.address(2);
    if (frame.kind() == BEACON)
        checkBeacon(frame);
    if (frame.key) {
        u64 &newest = numbers[{from, frame.key.bytes}];
        if (frame.number < newest + !(frame.flags() & RETRY))
            reportViolation(frame, "its packet number was used before under this key");
        newest = std::max(newest, frame.number);
    }

    // A search goes to all channels, and who joins may be elsewhere by now.
    bool anybody = false, listened_to = false;
    for (const Listener *listener : present) {
        if (frame.isGroupFrame() ? frame.kind() == PROBE_REQUEST : !listener->hasAddress(to))
            continue;
        const Link link = listener->linkTo(from);
        if (!link.joined)
            continue;
        if (!listener->supportsRate(frame.rate, frame.channel))
            reportViolation(frame, "at a rate that its receiver does not know, " + formatRate(frame.rate));
        anybody |= !link.dozes || !frame.isGroupFrame(); // who dozes may have missed the farewell
        listened_to |= listener->isTunedTo(frame.channel);
        if (frame.isGroupFrame())
            continue;
        const bool known = !hasNotAssociatedReason(frame); // with its keys and its sleep
        if (!link.awake && known)
            reportViolation(frame, "it dozes");
        const bool eapol = frame.carriesData() && getNet16(frame.body(), 6) == EAPOL;
        if (link.key && frame.carriesData() && !eapol && !frame.key)
            reportViolation(frame, "in clear on a protected link");
        const bool robust =
            frame.kind() == DEAUTHENTICATION || frame.kind() == DISASSOCIATION || frame.kind() == ACTION;
        // Until it uses the key, it may not have heard the end of the handshake.
        if (link.protects_management && robust && !frame.key && known && numbers.contains({from, link.key.bytes}))
            reportViolation(frame, "a management frame in clear, though both sides protect them");
    }
    if (anybody && !listened_to)
        reportViolation(frame, "nobody listens there");
}

} // namespace air
