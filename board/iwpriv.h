// Lists and runs a driver's private commands, as the program iwpriv does on a router.
#pragma once

#include "platform/kernel/world.h"

struct PrivateCommand {
    std::string name;
    int number;
    bool takes_text, gives_text;
};
std::vector<PrivateCommand> private_commands(kern::Kernel &, const std::string &device);

struct PrivateAnswer {
    int result; // 0 or -T_...; -T_EOPNOTSUPP if the device has no such command
    std::string text;
};
PrivateAnswer iwpriv(kern::Kernel &, const std::string &device, const std::string &command, const std::string &text);
