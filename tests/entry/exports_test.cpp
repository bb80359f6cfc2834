#include <gtest/gtest.h>

#include <dlfcn.h>

// Other kernel modules are written in C. They look for plain names, without the argument types that C++ adds.
TEST(Exports, OtherKernelModulesFindFunctionsByPlainNames)
{
    for (const char *name :
         {"VsmpOsGetNetDevPriv", "VsmpOsMemIORead", "VsmpOsRfRead", "VsmpOsRfTest", "VsmpOsTxRxHookRegister",
          "VsmpOsTxRxHookUnRegister", "AsicSwitchChannel", "wifi_dump_info"})
        EXPECT_TRUE(dlsym(RTLD_DEFAULT, name)) << name;
}
