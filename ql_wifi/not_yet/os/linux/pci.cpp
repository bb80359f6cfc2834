#include "ql_wifi/os/linux/module.h"

#include "platform/kernel/world.h"

const kern::Module ql5290_module{.name = "ql5290", .init = [] { return 0; }, .exit = [] {}};
const char *module_param_mac = "";
