// A minimal wireless driver, with one network device and a few private commands. It is used to test the network devices
// of the kernel layer, and the board's shell.
#pragma once

#include "platform/kernel/world.h"

struct SmallDriver {
    kern::NetDevice *dev;
    int open_result, init_result;
    std::vector<std::string> calls; // calls of the driver's functions: "open", "stop", "set Channel=36"
    std::vector<std::size_t> sent;  // lengths of the transmitted packets
    std::size_t room;               // number of packets after which the driver stops its queue; 0: never
    void *leak;                     // not null: the driver's exit() stores memory here that it never frees
    bool follows_user_pointers;     // true: the command "show" reads user memory without the copy functions
};
extern SmallDriver small_driver;
extern const kern::Module small_module;

// Numbers of the driver's private commands. "set" accepts up to 16 characters, "stat" returns up to 8.
constexpr int SMALL_SET = 0x8BE2, SMALL_SHOW = 0x8BE3, SMALL_STAT = 0x8BE5, SMALL_WITHOUT_HANDLER = 0x8BFF;
