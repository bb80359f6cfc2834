// The least that a wireless driver is: one device with a few private commands, to try the kernel's side of
// devices and the board's shell with.
#pragma once

#include "platform/kernel/world.h"

struct SmallDriver {
    kern::NetDevice *dev;
    int open_result, init_result;
    std::vector<std::string> calls; // "open", "stop", "set Channel=36"
    std::vector<std::size_t> sent;  // lengths
    std::size_t room;               // frames until it stops its queue; 0: no end
    void *leak;                     // left behind at its exit
    bool follows_user_pointers;     // "show" does, without the copy functions
};
extern SmallDriver small_driver;
extern const kern::Module small_module;

// Private numbers of the driver: "set" takes 16 characters, "stat" gives at most 8.
constexpr int SMALL_SET = 0x8BE2, SMALL_SHOW = 0x8BE3, SMALL_STAT = 0x8BE5, SMALL_WITHOUT_HANDLER = 0x8BFF;
