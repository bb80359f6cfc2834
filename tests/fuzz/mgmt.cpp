// Management frames that anybody near may send, in the name of whoever he likes, to an access point with stations. All
// that follows from them runs, too: answers, time-outs, searches. Seeds: mgmt.seeds
#include "tests/fuzz/neighbours.h"

extern "C" int LLVMFuzzerTestOneInput(const u8 *data, std::size_t size)
{
    live<Neighbours>({data, size}, 2000, [](Neighbours &street, Deed deed, std::span<const u8> content) {
        const bool looks_around = (deed.kind & 0xF0) == 0xF0; // for what beacons tell
        deed.kind &= 0xF0;
        if (looks_around) {
            street.board.set(deed.where & 1 ? "vn1" : "vn0", "SiteSurvey=");
            street.away_until = street.board.chip().now() + 10'000'000;
        } else {
            street.send(deed, content);
        }
        street.wait(deed.wait);

        // Its management is guarded: nobody else sends it away. Only an access point that is on another channel does
        // not hear that it is still there.
        const bool can_answer = street.board.chip().now() > street.away_until;
        check(street.isIn(street.guest) || Neighbours::saysItself(deed) || !can_answer);
        street.settle();
    });
    return 0;
}
