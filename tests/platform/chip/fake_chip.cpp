// Until chip.cpp is there.
#include "tests/platform/chip/fake_chip.h"
#include "platform/chip/chip.h"
#include "platform/chip/data_path.h"
#include "platform/chip/firmware.h"
#include "platform/chip/mac_tables.h"
#include <map>
#include <queue>

namespace chip {
Fake fake;
struct DataPath::Inside {};
DataPath::DataPath(Chip &) {}
DataPath::~DataPath() = default;
void DataPath::reset() {}
void DataPath::fromHost(Down, std::span<const u8>) {}
struct Chip::Inside {};
class HostDma {};
class Efuse {};
class Recovery {};
Chip::Chip(Options) : in(new Inside) {}
Chip::~Chip() = default;
void Chip::plugged(kern::Bus &) {}
u32 Chip::config(u32) const { return 0; }
u32 Chip::barSize() const { return 0; }
u32 Chip::read(u32 o) { return fake.words[o]; }
void Chip::write(u32 o, u32 v) { fake.words[o] = v; }
u32 Chip::peek(u32 o) const { return fake.words[o]; }
void Chip::poke(u32 o, u32 v) { fake.words[o] = v; }
u32 Chip::peekAt(u32 o) const { return fake.far[o]; }
void Chip::pokeAt(u32 o, u32 v) { fake.far[o] = v; }
void Chip::toHost(Up, std::span<const u8> b, bool) { fake.up.push_back({b.begin(), b.end()}); }
void Chip::later(u64 us, std::function<void()> f) { fake.events.emplace(fake.now + us, std::move(f)); }
u64 Chip::now() const { return fake.now; }
void Fake::run(Chip &, u64 us)
{
    const u64 end = now + us;
    while (!events.empty() && events.begin()->first <= end) {
        auto e = events.extract(events.begin());
        now = e.key();
        e.mapped()();
    }
    now = end;
}
} // namespace chip
