#pragma once
#include "platform/chip/chip.h"
#include <map>
namespace chip {
struct Fake {
    std::map<u32, u32> words, far;
    std::multimap<u64, std::function<void()>> events;
    u64 now = 0;
    std::vector<std::vector<u8>> up;
    void run(Chip &, u64 us);
};
extern Fake fake;
}
