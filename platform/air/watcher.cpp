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

// Checks the channel and the width that a beacon announces. Stations adopt both, and would otherwise send where the
// access point does not receive.
void Watcher::checkBeacon(const Frame &frame)
{
    constexpr u8 DS_PARAMETER = 3, HT_OPERATION = 61, VHT_OPERATION = 192;
    const auto elements = std::span(frame.bytes).subspan(std::min<std::size_t>(frame.bytes.size(), 36));
    const auto ds = element(elements, DS_PARAMETER), ht = element(elements, HT_OPERATION),
               vht = element(elements, VHT_OPERATION);
    if ((!ds.empty() && ds[0] != frame.channel) || (!ht.empty() && ht[0] != frame.channel))
        reportViolation(frame, "its beacon names another channel");
    const Width promised = announcedWidth(frame.channel, ht, vht);
    const bool keeps = !frame.tuned || frame.tuned.coversWidth(promised);
    u32 &broken = wrong_width_beacons[frame.address(2)];
    broken = keeps ? 0 : broken + 1;
    if (broken > 1) // the first beacon after the radio was tuned may still announce the old width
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

    // Checks rate, channel, power save and encryption for each receiver with a link to the sender. Broadcast probe
    // requests are left out, since a scan sends them on all channels. Stations that are still joining are left out,
    // since they may have changed the channel.
    bool anybody = false, listened_to = false;
    for (const Listener *listener : present) {
        if (frame.isGroupFrame() ? frame.kind() == PROBE_REQUEST : !listener->hasAddress(to))
            continue;
        const Link link = listener->linkTo(from);
        if (!link.joined)
            continue;
        if (!listener->supportsRate(frame.rate, frame.channel))
            reportViolation(frame, "at a rate that its receiver does not know, " + formatRate(frame.rate));
        // If all receivers of a group frame doze, nobody has to listen on its channel: they may have missed a
        // deauthentication, and still regard themselves as associated.
        anybody |= !link.dozes || !frame.isGroupFrame();
        listened_to |= listener->isTunedTo(frame.channel);
        if (frame.isGroupFrame())
            continue;
        // False: the sender has no entry for the station, so it knows neither the station's keys nor its power save
        // state.
        const bool known = !hasNotAssociatedReason(frame);
        if (!link.awake && known)
            reportViolation(frame, "it dozes");
        const bool eapol = frame.carriesData() && getNet16(frame.body(), 6) == EAPOL;
        if (link.key && frame.carriesData() && !eapol && !frame.key)
            reportViolation(frame, "in clear on a protected link");
        const bool robust =
            frame.kind() == DEAUTHENTICATION || frame.kind() == DISASSOCIATION || frame.kind() == ACTION;
        // A frame in clear is accepted until the sender has used the key. Before that, the sender may not have received
        // the last message of the handshake.
        if (link.protects_management && robust && !frame.key && known && numbers.contains({from, link.key.bytes}))
            reportViolation(frame, "a management frame in clear, though both sides protect them");
    }
    if (anybody && !listened_to)
        reportViolation(frame, "nobody listens there");
}

} // namespace air
