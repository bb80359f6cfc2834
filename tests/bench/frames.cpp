// Measures time, memory allocations and register accesses per frame, on the transmit path and on the receive path. The
// frames pass through a whole board whose stations have joined and have block-ack sessions. ./bench runs this program.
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
constexpr u32 MAX_STATIONS = 124;        // the largest number of stations that can join a single BSS
constexpr u32 SUBFRAMES = 2;             // subframes in each A-MSDU
constexpr u8 TID = 0, FIRST_BYTE = 0x02; // FIRST_BYTE: first byte of each station's address

[[noreturn]] void fail(const char *what, const std::string &who)
{
    std::fprintf(stderr, "%s: %s\n", who.c_str(), what);
    std::exit(1);
}

// Acknowledges frames in place of the stations. The Station objects are destroyed after they have joined, so that their
// own work is not measured.
struct Acknowledger final : air::Listener {
    bool isTunedTo(u8) const override { return true; }
    bool hasAddress(const air::Address &address) const override { return address[0] == FIRST_BYTE; }
    void receiveFrame(const air::Frame &) override {}
    bool isWatched() const override { return false; }
};

// A board, and stations that send and receive frames in turn.
struct Rig {
    explicit Rig(u32 number)
    {
        chip.attachToMedium(air);
        board.open("vn0");
        std::copy_n(board.kernel.device("vn0")->dev_addr, own.size(), own.begin());
        for (u32 i = 0; i < number; i++)
            addStation(i);
        air.join(acknowledger);
        board.kernel.onReceive = [this](kern::Packet *) { arrived++; };
        chip.data->onAir = [this](const chip::Sent &sent, std::span<const u8>) { arrived += sent.ethernet; };
    }
    ~Rig()
    {
        board.close("vn0");
        air.leave(acknowledger);
    }

    // Sends or receives at least two frames for each station: the first frames start the driver's block-ack sessions.
    void warmUp(void (Rig::*way)(u32), u32 burst)
    {
        for (std::size_t frames = 0; frames < 2 * guests.size() + burst; frames += burst)
            (this->*way)(burst);
    }

    void down(u32 n) { send(n, &BenchStation::down); }
    void sendToGroup(u32 n) { send(n, &BenchStation::to_all); }
    void up(u32 n) { receiveFrame(n, &BenchStation::up, 1); }
    void across(u32 n) { receiveFrame(n, &BenchStation::across, 1); } // from each station to another station
    void parts(u32 n) { receiveFrame(n, &BenchStation::buildAmsdu, SUBFRAMES); }

    u64 allocations() const { return board.kernel.faults.allocations; }
    u64 accesses() const { return chip.accesses(); } // number of register reads and writes
    u64 arrived = 0;

  private:
    struct BenchStation {
        air::Bytes down, to_all, up, across, buildAmsdu;
        u16 number;
    };

    // Sends a burst with bottom halves disabled, as a router forwards frames from its Ethernet port. The driver's
    // tasklet runs after the whole burst.
    void send(u32 n, air::Bytes BenchStation::*which)
    {
        {
            BhOff burst;
            for (u32 i = 0; i < n; i++) {
                const air::Bytes &frame = next().*which;
                kern::Packet *packet = kern::packet_alloc(FRAME + 64);
                kern::packet_reserve(packet, 64);
                std::memcpy(kern::packet_put(packet, FRAME), frame.data(), FRAME);
                board.kernel.send("vn0", packet);
            }
        }
        waitForFrames(n);
    }
    void receiveFrame(u32 n, air::Bytes BenchStation::*which, u32 parts)
    {
        for (u32 i = 0; i < n; i += parts) {
            BenchStation &from = next();
            air::Bytes &frame = from.*which;
            frame[22] = u8(from.number << 4), frame[23] = u8(from.number >> 4);
            from.number = (from.number + 1) & 0xFFF;
            chip.data->receiveFromAir(1, frame, {.mode = 2, .mcs = 7});
        }
        waitForFrames(n);
    }

    void addStation(u32 number)
    {
        const std::string name = "station " + std::to_string(number + 1);
        const air::Address its{FIRST_BYTE, 0x57, 0xA0, 0, 0, u8(number + 1)};
        air::Station station(air, name, its);
        if (!station.join("ci"))
            fail("can't join", name);
        station.sendAddbaRequest(TID);
        board.kernel.run(10'000);
        if (!station.granted.contains(TID) || station.granted[TID].status)
            fail("has no agreement", name);

        air::Address neighbour = its;
        neighbour[5] = number ? u8(number) : u8(2);
        const auto frame = [&](const air::Address &to, const air::Address &from, char letter) {
            return air::buildEthernetFrame(to, from, std::string(FRAME - 14, letter));
        };
        const auto on_air = [&](const air::Address &to, u16 control, const air::Bytes &body) {
            air::Bytes bytes = {air::QOS_DATA, air::TO_DS, 0, 0};
            for (const air::Address &address : {own, its, to})
                air::add(bytes, address);
            air::add16(bytes, 0);
            air::add16(bytes, control);
            air::add(bytes, body);
            return bytes;
        };
        guests.push_back({.down = frame(its, own, 'd'),
                          .to_all = frame(air::BROADCAST_ADDRESS, own, 'e'),
                          .up = on_air(own, TID, air::toSnapBody(frame(own, its, 'u'))),
                          .across = on_air(neighbour, TID, air::toSnapBody(frame(neighbour, its, 'a'))),
                          .buildAmsdu = on_air(own, TID | air::QOS_AMSDU_PRESENT,
                                               air::buildAmsdu(std::vector(SUBFRAMES, frame(own, its, 'p')))),
                          .number = station.numbers[TID]});
    }
    BenchStation &next() { return guests[turn++ % guests.size()]; }

    void waitForFrames(u32 n)
    {
        const u64 all = total += n;
        board.kernel.runUntil([&] { return arrived >= all; }, 1'000'000);
        board.kernel.run(1500); // the chip returns the last tokens
        if (arrived != all)
            fail("frames are missing, or came twice", "burst of " + std::to_string(n));
    }

    air::Medium air; // declared before the board, and so destroyed after it
    Acknowledger acknowledger;
    // Without this long IdleTimeout, the driver would remove stations as idle: each of 124 gets only a few frames.
    Board board{{.profile = "SSID=ci\nIdleTimeout=1000000\n"}};
    chip::Chip &chip = board.chip();
    air::Address own{};
    std::vector<BenchStation> guests;
    u64 total = 0, turn = 0;
};

template <void (Rig::*Way)(u32)>
void measureFrames(benchmark::State &state)
{
    Rig rig(u32(state.range(1)));
    const u32 burst = u32(state.range(0));
    rig.warmUp(Way, burst);
    const u64 before = heap_blocks, allocations = rig.allocations(), accesses = rig.accesses();
    for (auto _ : state)
        (rig.*Way)(burst);
    const auto count = double(state.iterations() * burst);
    state.counters["time/frame"] = benchmark::Counter(count, benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
    // Includes blocks of the chip model and of the kernel layer.
    state.counters["heap/frame"] = double(heap_blocks - before) / count;
    // Counts allocations of kernel memory. For a sent frame, the network stack allocates the packet. For a received
    // frame, the driver allocates a new buffer for the ring, and a packet that wraps the received buffer.
    state.counters["allocations/frame"] = double(rig.allocations() - allocations) / count;
    state.counters["registers/frame"] = double(rig.accesses() - accesses) / count;
}
BENCHMARK(measureFrames<&Rig::down>)->Name("down, burst and stations")->ArgsProduct({{1, 64, 1000}, {1, MAX_STATIONS}});
BENCHMARK(measureFrames<&Rig::up>)->Name("up, burst and stations")->ArgsProduct({{1, 64, 400}, {1, MAX_STATIONS}});
BENCHMARK(measureFrames<&Rig::across>)->Name("from station to station, burst and stations")->Args({64, 2});
BENCHMARK(measureFrames<&Rig::parts>)->Name("A-MSDU parts up, burst and stations")->Args({64, 1});
BENCHMARK(measureFrames<&Rig::sendToGroup>)->Name("to a group, burst and stations")->Args({64, 1});

constexpr struct {
    const char *name;
    void (Rig::*way)(u32);
} kWays[] = {
    {"down", &Rig::down},         {"up", &Rig::up}, {"across", &Rig::across}, {"parts", &Rig::parts},
    {"group", &Rig::sendToGroup},
};

// ./bench lets callgrind count the instructions in this function only. It finds the function by "counted" in the name.
[[gnu::noinline]] void run_counted_bursts(Rig &rig, void (Rig::*way)(u32), u32 bursts, u32 burst)
{
    while (bursts--)
        (rig.*way)(burst);
}

} // namespace

int main(int argc, char **argv)
{
    if (argc == 5 && std::strcmp(argv[1], "--count") == 0) { // --count WAY BURST STATIONS
        void (Rig::*way)(u32) = nullptr;
        for (const auto &known : kWays)
            if (std::strcmp(argv[2], known.name) == 0)
                way = known.way;
        if (!way)
            fail("no such way", argv[2]);
        const u32 burst = u32(std::atoi(argv[3]));
        Rig rig(u32(std::atoi(argv[4])));
        rig.warmUp(way, burst);
        run_counted_bursts(rig, way, 2000 / burst, burst);
        return 0;
    }
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
