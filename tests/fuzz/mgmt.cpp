// Management frames that anybody near may send, in the name of whoever he likes, to an access point with stations. All
// that follows from them runs, too: answers, time-outs, searches. Seeds: mgmt.seeds
#include "tests/fuzz/fuzz_testbed.h"

extern "C" int LLVMFuzzerTestOneInput(const u8 *data, std::size_t size)
{
    runSteps<FuzzNetworks>({data, size}, 2000, [](FuzzNetworks &testbed, FuzzStep step, std::span<const u8> content) {
        const bool looks_around = (step.kind & 0xF0) == 0xF0; // for what beacons tell
        step.kind &= 0xF0;
        if (looks_around) {
            testbed.board.set(step.where & 1 ? "vn1" : "vn0", "SiteSurvey=");
            testbed.away_until = testbed.board.chip().now() + 10'000'000;
        } else {
            testbed.send(step, content);
        }
        testbed.wait(step.wait);

        // Its management is guarded: nobody else sends it away. Only an access point that is on another channel does
        // not hear that it is still there.
        const bool can_answer = testbed.board.chip().now() > testbed.away_until;
        check(testbed.isAuthorized(testbed.guest) || FuzzNetworks::isSentByGuest(step) || !can_answer);
        testbed.restoreConnections();
    });
    return 0;
}
