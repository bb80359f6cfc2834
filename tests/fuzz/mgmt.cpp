// What anybody near may send: management frames, data and keys, of a guest, of somebody who is half in, of strangers.
// An input is a row of frames, each with 5 bytes in front: who sends it to whom, the frame's kind, its flags, and how
// long its body is (2). Seeds: mgmt.seeds
#include "board/board.h"

#include "platform/air/passphrase.h"
#include "platform/air/station.h"

using air::Station;

namespace {

void check(bool sound)
{
    if (!sound)
        __builtin_trap();
}

constexpr char PROFILE[] = "BssidNum=2\nSSID1=open\nSSID2=closed\nWirelessMode=9\nChannel=6\nIEEE80211H=1\n"
                           "AuthMode=OPEN;WPA2PSK\nEncrypType=NONE;AES\nWPAPSK2=open sesame\nPMFMFPC=0;1\n";
const air::Bytes RSN = {0x30, 0x14, 1, 0, 0, 0x0F, 0xAC, 4, 1, 0, 0, 0x0F, 0xAC, 4, 1, 0, 0, 0x0F, 0xAC, 2, 0, 0};

struct Street {
    air::Medium air;
    Board board{BoardOptions{.profile = PROFILE, .debug = 0}};
    Station guest{air, "guest", {2, 0, 0, 0, 0, 1}}, member{air, "member", {2, 0, 0, 0, 0, 2}},
        halfway{air, "halfway", {2, 0, 0, 0, 0, 3}}, stranger{air, "stranger", {2, 0, 0, 0, 0, 4}};
    air::Address bss[2]{};
    std::optional<kern::Ledger> closed; // what is alive while the devices are down
    u16 number = 0;

    Street()
    {
        air.watcher.watches = false;
        board.chip().listenTo(air);
        member.supplicant = std::make_unique<air::Passphrase>("open sesame");
        halfway.habits.more_elements = RSN; // it never answers the handshake
        open();
    }

    void open()
    {
        check(board.open("vn0") == 0 && board.open("vn1") == 0);
        for (u32 i = 0; i < 2; i++)
            std::copy_n(board.kernel.device(i ? "vn1" : "vn0")->dev_addr, 6, bss[i].begin());
        board.kernel.run(200'000);
    }

    // Whoever was thrown out comes back.
    void gather()
    {
        if (!guest.joined())
            check(guest.join("open", 20'000));
        if (!member.joined())
            check(member.join("closed", 60'000));
        if (halfway.state() == Station::State::Away)
            halfway.seek("closed");
        stranger.follow(guest.channel());
        board.kernel.run(50'000);
    }

    // Nothing of all that may stay.
    void reopen()
    {
        for (Station *station : {&guest, &member, &halfway})
            station->vanish();
        board.close("vn1");
        board.close("vn0");
        if (!closed)
            closed = board.kernel.ledger();
        check(board.kernel.ledger() == *closed);
        open();
    }

    void send(const u8 *head, std::span<const u8> body)
    {
        Station *senders[] = {&guest, &member, &halfway, &stranger};
        Station &from = *senders[head[0] & 3];
        const air::Address &to = bss[head[0] >> 2 & 1];
        air::Frame frame{.channel = from.channel()};
        frame.bytes = {head[1], head[2], 0, 0};
        air::add(frame.bytes, head[0] & 8 ? air::EVERYONE : to);
        air::add(frame.bytes, from.address());
        air::add(frame.bytes, head[0] & 16 ? from.address() : to);
        air::add16(frame.bytes, u32(number++) << 4 | (head[0] >> 5 & 1));
        air::add(frame.bytes, body);
        if (head[2] & air::PROTECTED)
            frame.key = from.pairwise;
        air.send(from, std::move(frame));
        board.kernel.run(1'000);
    }
};

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8 *data, std::size_t size)
{
    constexpr std::size_t HEAD = 5, LONGEST = 2300;
    constexpr u32 A_DAY = 500;
    static Street *const street = new Street; // its end is the process's
    static u32 inputs = 0;
    if (inputs++ % A_DAY == 0)
        street->reopen();
    street->gather();

    std::span<const u8> input(data, size);
    while (input.size() > HEAD) {
        const u8 *head = input.data();
        input = input.subspan(HEAD);
        const std::size_t length = std::min<std::size_t>((head[3] | head[4] << 8) % LONGEST, input.size());
        street->send(head, input.first(length));
        input = input.subspan(length);
    }
    street->board.kernel.run(100'000);
    street->board.kernel.log.clear();
    street->board.kernel.events.clear();
    street->board.kernel.received("vn0");
    street->board.kernel.received("vn1");
    return 0;
}
