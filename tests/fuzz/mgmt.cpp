// Fuzzes management frames that any device nearby may send, with any sender address, to an access point with stations.
// The driver's reactions run, too: replies, timeouts and scans. Seeds: mgmt.seeds
#include "tests/fuzz/fuzz_testbed.h"

extern "C" int LLVMFuzzerTestOneInput(const u8 *data, std::size_t size)
{
    runSteps<FuzzNetworks>({data, size}, 2000, [](FuzzNetworks &testbed, FuzzStep step, std::span<const u8> content) {
        const bool starts_scan = (step.kind & 0xF0) == 0xF0; // a scan, which evaluates the beacons of the input
        step.kind &= 0xF0;
        if (starts_scan) {
            testbed.board.set(step.where & 1 ? "vn1" : "vn0", "SiteSurvey=");
            testbed.away_until = testbed.board.chip().now() + 10'000'000;
        } else {
            testbed.send(step, content);
        }
        testbed.wait(step.wait);

        // The station "guest" has protected management frames, so frames of other devices must not end its association.
        // During a scan, however, the access point misses the station's answer to an SA query.
        const bool can_answer = testbed.board.chip().now() > testbed.away_until;
        check(testbed.isAuthorized(testbed.sta) || FuzzNetworks::isSentByGuest(step) || !can_answer);
        testbed.restoreConnections();
    });
    return 0;
}
