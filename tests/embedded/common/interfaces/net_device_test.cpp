#include "ql_wifi/embedded/common/interfaces/net_device.h"

#include "board/board.h"
#include "ql_wifi/entry/pci.h"

#include <gtest/gtest.h>

TEST(NetDev, DeviceGetsTheFirstFreeNameAndStartsWithoutCarrier)
{
    Board board({.load_driver = false});
    board.kernel.addDevice("vn0");
    board.kernel.loadModule(ql5290_module);
    NetDevice *dev = board.kernel.device("vn1");
    ASSERT_TRUE(dev);
    EXPECT_FALSE(kern::carrier_ok(dev));
    EXPECT_TRUE(kern::queue_stopped(dev));

    board.open("vn1");
    EXPECT_TRUE(kern::carrier_ok(dev));
    EXPECT_FALSE(kern::queue_stopped(dev));
}
