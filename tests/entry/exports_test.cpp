#include <gtest/gtest.h>

#include <dlfcn.h>

// The modules are written in C, so the names must not contain the C++ types of the arguments.
TEST(Exports, OtherKernelModulesFindFunctionsByPlainNames)
{
    for (const char *name :
         {"VsmpOsGetNetDevPriv", "VsmpOsMemIORead", "VsmpOsRfRead", "VsmpOsRfTest", "VsmpOsTxRxHookRegister",
          "VsmpOsTxRxHookUnRegister", "AsicSwitchChannel", "wifi_dump_info"})
        EXPECT_TRUE(dlsym(RTLD_DEFAULT, name)) << name;
}
