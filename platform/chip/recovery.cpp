#include "platform/chip/recovery.h"

#include "platform/chip/host_dma.h"

namespace chip {
namespace {

constexpr u32 CAUSE = 0x4234, ANSWER = 0x41F8, STEP = 0x2204;
constexpr u32 MCU_SOURCE = 1u << 30;

struct Row {
    Recovery::Event told;
    u32 answer;
    Recovery::Event next;
    u32 after_us;
};
// The answer that the host must give to each event, and the event that follows after a delay. After Stop, the host
// blocks its register accesses for 100 ms, and an interrupt would unblock them too early. So the next event follows
// after 110 ms.
constexpr Row ROWS[] = {
    {Recovery::Stop, 1, Recovery::Reinit, 110'000},
    {Recovery::Reinit, 2, Recovery::Done, 1'000},
    {Recovery::Done, 8, Recovery::Resume, 1'000},
};

} // namespace

Recovery::Recovery(Chip &c) : chip(c)
{
    chip.onWrite(ANSWER, [this](u32, u32 written) { return handleHostAnswer(written); });
}

void Recovery::start()
{
    number++;
    notifyHost(Stop);
}

void Recovery::reset()
{
    event = None;
    chip.word(STEP) = 0;
    chip.word(CAUSE) = 0;
    chip.dma->setEnginesPaused(false);
}

// Sends an event to the host. No other bit may be set in the cause register: bit 0 would report that the host has the
// ownership of the chip again.
void Recovery::notifyHost(Event next)
{
    event = next;
    chip.word(STEP) = chip.word(CAUSE) = next;
    chip.raiseInterruptSources(MCU_SOURCE);
    if (next == Resume)
        event = None;
}

u32 Recovery::handleHostAnswer(u32 answer)
{
    for (const Row &row : ROWS)
        if (row.told == event && row.answer == answer) {
            if (event == Stop)
                chip.dma->setEnginesPaused(true);
            if (event != silent_after)
                chip.scheduleAction(row.after_us, [this, &row, own = number] {
                    // false: a reset has ended this recovery, or another recovery has replaced it
                    if (own == number && event == row.told)
                        notifyHost(row.next);
                });
        }
    return answer;
}

} // namespace chip
