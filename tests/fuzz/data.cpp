// Data and control frames of stations that are in, with anything behind their headers, and what the house's own network
// sends to them. There are agreements for some TIDs: frames also wait for others. Seeds: data.seeds
#include "tests/fuzz/neighbours.h"

struct Talkers : Neighbours {
    // Looks into IGMP, and cuts what goes down on 5 GHz into parts.
    Talkers() : Neighbours("HT_AutoBA=1\nIgmpSnEnable=1;1\nFragThreshold=2346;300\n") { agree(); }
    void agree()
    {
        for (u8 tid = 0; tid < 4; tid++) {
            friendly.proposeAgreement(tid, 8);
            guest.proposeAgreement(tid, 64);
        }
        board.kernel.run(10'000);
    }
};

extern "C" int LLVMFuzzerTestOneInput(const u8 *data, std::size_t size)
{
    live<Talkers>({data, size}, 2000, [](Talkers &street, Deed deed, std::span<const u8> content) {
        const bool from_house = (deed.kind & 3) == 3, control = (deed.kind & 3) == 1;
        deed.kind = u8((deed.kind & 0xF0) | (control ? 4 : 8));
        const bool other_way = deed.who == 0xAB; // without agreements datagrams are gathered
        if (other_way)
            street.board.set("vn0", deed.where & 1 ? "HtAutoBa=1" : "HtAutoBa=0");
        else if (from_house)
            street.board.kernel.send(street.devices[deed.where & 0x40 ? 2 : deed.where & 1], content);
        else
            street.send(deed, content);
        street.wait(deed.wait);
        if (!street.isIn(street.friendly) || !street.isIn(street.guest)) {
            street.settle();
            street.agree();
        }
        street.settle();
    });
    return 0;
}
