// What a frame costs on its way down to the air and up to the network stack, on a whole board with stations that joined
// and have block-ack agreements. ./bench runs it.
#include "board/board.h"

#include "platform/air/station.h"
#include "platform/chip/data_path.h"
#include "ql_wifi/os/linux/lock.h"

#include <benchmark/benchmark.h>
#include <cstdlib>
#include <cstring>
#include <new>

static u64 heap_blocks;

void *operator new(std::size_t size)
{
    heap_blocks++;
    if (void *block = std::malloc(size))
        return block;
    throw std::bad_alloc();
}
void operator delete(void *block) noexcept { std::free(block); }
void operator delete(void *block, std::size_t) noexcept { std::free(block); }

namespace {

constexpr std::size_t FRAME = 1500;
constexpr u32 FULL_HOUSE = 124;          // stations beside one BSS
constexpr u8 TID = 0, FIRST_BYTE = 0x02; // of each station's address

[[noreturn]] void fail(const char *what, const std::string &who)
{
    std::fprintf(stderr, "%s: %s\n", who.c_str(), what);
    std::exit(1);
}

// Acknowledges for stations that have joined: what they would do with each frame is not to be measured.
struct Crowd final : air::Listener {
    bool listens(u8) const override { return true; }
    bool is(const air::Address &address) const override { return address[0] == FIRST_BYTE; }
    void hear(const air::Frame &) override {}
    bool isWatched() const override { return false; }
};

// Frames go to the stations, and come from them, in turn.
struct Rig {
    explicit Rig(u32 number)
    {
        chip.listenTo(air);
        board.open("vn0");
        std::copy_n(board.kernel.device("vn0")->dev_addr, own.size(), own.begin());
        for (u32 i = 0; i < number; i++)
            welcome(i);
        air.join(crowd);
        board.kernel.onReceive = [this](kern::Packet *) { arrived++; };
        chip.data->onAir = [this](const chip::Sent &sent, std::span<const u8>) { arrived += sent.ethernet; };
    }
    ~Rig()
    {
        board.close("vn0");
        air.leave(crowd);
    }

    // Until everybody has had his first frames, which begin agreements.
    void warmUp(void (Rig::*way)(u32), u32 burst)
    {
        for (std::size_t frames = 0; frames < 2 * guests.size() + burst; frames += burst)
            (this->*way)(burst);
    }

    // As a router forwards what its Ethernet port brought: the driver's tasklet follows the whole burst.
    void down(u32 n)
    {
        {
            BhOff burst;
            for (u32 i = 0; i < n; i++) {
                const air::Bytes &frame = next().down;
                kern::Packet *packet = kern::packet_alloc(FRAME + 64);
                kern::packet_reserve(packet, 64);
                std::memcpy(kern::packet_put(packet, FRAME), frame.data(), FRAME);
                board.kernel.send("vn0", packet);
            }
        }
        arrive(n);
    }
    void up(u32 n)
    {
        for (u32 i = 0; i < n; i++) {
            Guest &from = next();
            from.up[22] = u8(from.number << 4), from.up[23] = u8(from.number >> 4);
            from.number = (from.number + 1) & 0xFFF;
            chip.data->receive(1, from.up, {.mode = 2, .mcs = 7});
        }
        arrive(n);
    }

    u64 allocations() const { return board.kernel.faults.allocations; }
    u64 arrived = 0;

  private:
    struct Guest {
        air::Bytes down, up;
        u16 number;
    };

    void welcome(u32 number)
    {
        const std::string name = "station " + std::to_string(number + 1);
        const air::Address its{FIRST_BYTE, 0x57, 0xA0, 0, 0, u8(number + 1)};
        air::Station station(air, name, its);
        if (!station.join("ci"))
            fail("can't join", name);
        station.proposeAgreement(TID);
        board.kernel.run(10'000);
        if (!station.granted.contains(TID) || station.granted[TID].status)
            fail("has no agreement", name);

        air::Bytes down = air::ethernet(its, own, std::string(FRAME - 14, 'd'));
        air::Bytes up = {air::QOS_DATA, air::TO_DS, 0, 0};
        for (const air::Address &address : {own, its, own})
            air::add(up, address);
        air::add16(up, 0);
        air::add16(up, TID);
        air::add(up, air::bodyOf(air::ethernet(own, its, std::string(FRAME - 14, 'u'))));
        guests.push_back({std::move(down), std::move(up), station.numbers[TID]});
    }
    Guest &next() { return guests[turn++ % guests.size()]; }

    void arrive(u32 n)
    {
        const u64 all = total += n;
        board.kernel.runUntil([&] { return arrived >= all; }, 1'000'000);
        board.kernel.run(1500); // the last tokens come back
        if (arrived != all)
            fail("frames are missing, or came twice", "burst of " + std::to_string(n));
    }

    air::Medium air; // ends after the board
    Crowd crowd;
    Board board{{.profile = "SSID=ci\n"}};
    chip::Chip &chip = board.chip();
    air::Address own{};
    std::vector<Guest> guests;
    u64 total = 0, turn = 0;
};

template <void (Rig::*Way)(u32)>
void frames(benchmark::State &state)
{
    Rig rig(u32(state.range(1)));
    const u32 burst = u32(state.range(0));
    rig.warmUp(Way, burst);
    const u64 before = heap_blocks, allocations = rig.allocations();
    for (auto _ : state)
        (rig.*Way)(burst);
    const auto count = double(state.iterations() * burst);
    state.counters["time/frame"] = benchmark::Counter(count, benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
    state.counters["heap/frame"] = double(heap_blocks - before) / count; // the chip model's and the board's
    // Down: the packet, which the network stack made. Up: the ring's next buffer, and the packet around the last one.
    state.counters["allocations/frame"] = double(rig.allocations() - allocations) / count;
}
BENCHMARK(frames<&Rig::down>)->Name("down, burst and stations")->ArgsProduct({{1, 64, 1000}, {1, FULL_HOUSE}});
BENCHMARK(frames<&Rig::up>)->Name("up, burst and stations")->ArgsProduct({{1, 64, 400}, {1, FULL_HOUSE}});

// Under callgrind, which counts from here on.
[[gnu::noinline]] void counted(Rig &rig, void (Rig::*way)(u32), u32 bursts, u32 burst)
{
    while (bursts--)
        (rig.*way)(burst);
}

} // namespace

int main(int argc, char **argv)
{
    if (argc == 5 && std::strcmp(argv[1], "--count") == 0) { // --count down|up BURST STATIONS
        const auto way = std::strcmp(argv[2], "up") == 0 ? &Rig::up : &Rig::down;
        const u32 burst = u32(std::atoi(argv[3]));
        Rig rig(u32(std::atoi(argv[4])));
        rig.warmUp(way, burst);
        counted(rig, way, 2000 / burst, burst);
        return 0;
    }
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
