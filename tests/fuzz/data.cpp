// Fuzzes data and control frames with any sender address, and Ethernet frames that the network stack sends to stations.
// Some TIDs have block-ack sessions, so that frames also wait in reorder lists. Seeds: data.seeds
#include "tests/fuzz/fuzz_testbed.h"

struct DataTestbed : FuzzNetworks {
    // Switches IGMP snooping on, and fragmentation of frames on 5 GHz.
    DataTestbed() : FuzzNetworks("HT_AutoBA=1\nIgmpSnEnable=1;1\nFragThreshold=2346;300\n") { startBlockAckSessions(); }
    void startBlockAckSessions()
    {
        for (u8 tid = 0; tid < 4; tid++) {
            friendly.sendAddbaRequest(tid, 8);
            sta.sendAddbaRequest(tid, 64);
        }
        board.kernel.run(10'000);
    }
};

extern "C" int LLVMFuzzerTestOneInput(const u8 *data, std::size_t size)
{
    runSteps<DataTestbed>({data, size}, 2000, [](DataTestbed &testbed, FuzzStep step, std::span<const u8> content) {
        const bool from_stack = (step.kind & 3) == 3, control = (step.kind & 3) == 1;
        step.kind = u8((step.kind & 0xF0) | (control ? 4 : 8));
        // This step switches automatic block-ack sessions on or off. While they are off, the driver collects all
        // fragments of an IP datagram before it sends the first of them.
        const bool toggles_auto_ba = step.who == 0xAB;
        if (toggles_auto_ba)
            testbed.board.set("vn0", step.where & 1 ? "HtAutoBa=1" : "HtAutoBa=0");
        else if (from_stack)
            testbed.board.kernel.send(testbed.devices[step.where & 0x40 ? 2 : step.where & 1], content);
        else
            testbed.send(step, content);
        testbed.wait(step.wait);
        if (!testbed.isAuthorized(testbed.friendly) || !testbed.isAuthorized(testbed.sta)) {
            testbed.restoreConnections();
            testbed.startBlockAckSessions();
        }
        testbed.restoreConnections();
    });
    return 0;
}
