// What a frame costs on its way down to the air and up to the network stack, on a whole board. ./bench runs it.
#include "board/board.h"

#include "platform/chip/data_path.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/netdev.h"
#include "tests/fixtures/station.h"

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
constexpr u8 STATION = 1; // its WCID

struct Rig {
    Rig()
    {
        board.open("vn0");
        WDEV &wdev = pAd->ApCfg.MBSSID[0].wdev;
        wdev.ForbidTx = 0;
        seat_station(pAd, STATION);
        board.kernel.onReceive = [this](kern::Packet *) { arrived++; };
        chip.data->onAir = [this](const chip::Sent &, std::span<const u8>) { arrived++; };
    }
    ~Rig() { board.close("vn0"); }

    // As a router forwards what its Ethernet port brought: the driver's tasklet follows the whole burst.
    void down(u32 n)
    {
        {
            BhOff burst;
            for (u32 i = 0; i < n; i++) {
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
        chip.data->receiveEthernet(n, frame, STATION);
        arrive(n);
    }

    u64 arrived = 0;

  private:
    void arrive(u32 n)
    {
        const u64 all = total += n;
        board.kernel.runUntil([&] { return arrived >= all; }, 1'000'000);
        board.kernel.run(1500); // the last tokens come back
        if (arrived != all)
            std::abort();
    }

    Board board;
    chip::Chip &chip = board.chip();
    VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(board.kernel.device("vn0"));
    std::vector<u8> frame = station_frame(FRAME);
    u64 total = 0;
};

template <void (Rig::*Way)(u32)>
void frames(benchmark::State &state)
{
    Rig rig;
    const u32 burst = u32(state.range(0));
    (rig.*Way)(burst);
    const u64 before = heap_blocks;
    for (auto _ : state)
        (rig.*Way)(burst);
    const auto count = double(state.iterations() * burst);
    state.counters["time/frame"] = benchmark::Counter(count, benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
    state.counters["heap/frame"] = double(heap_blocks - before) / count; // the chip model's and the board's too
}
BENCHMARK(frames<&Rig::down>)->Name("down, burst of")->Arg(1)->Arg(64)->Arg(1000);
BENCHMARK(frames<&Rig::up>)->Name("up, burst of")->Arg(1)->Arg(64)->Arg(400);

// Under callgrind, which counts from here on.
[[gnu::noinline]] void counted(Rig &rig, void (Rig::*way)(u32), u32 bursts, u32 burst)
{
    while (bursts--)
        (rig.*way)(burst);
}

} // namespace

int main(int argc, char **argv)
{
    if (argc == 4 && std::strcmp(argv[1], "--count") == 0) { // --count down|up BURST
        const auto way = std::strcmp(argv[2], "up") == 0 ? &Rig::up : &Rig::down;
        const u32 burst = u32(std::atoi(argv[3]));
        Rig rig;
        (rig.*way)(burst);
        counted(rig, way, 2000 / burst, burst);
        return 0;
    }
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
