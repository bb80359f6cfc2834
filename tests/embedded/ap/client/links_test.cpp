#include "tests/embedded/ap/client/next_door.h"

TEST(Links, JoinAnOpenNetwork)
{
    NextDoor house({.ssid = "next door"});
    ASSERT_TRUE(house.join()) << house.link.CtrlState;
    house.talk();
}
