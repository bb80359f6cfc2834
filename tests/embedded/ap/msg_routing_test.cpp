#include "tests/fixtures/bare_adapter.h"

#include "ql_wifi/embedded/ap/msg_routing.h"

#include <gtest/gtest.h>

// Any device can send any frame. A frame must reach the state machine that handles it, or none. Expected routes are
// written "state machine/message", and "-" stands for none.
TEST(MsgRouting, FrameTypeSelectsStateMachineAndMessage)
{
    BareAdapter board;
    struct Case {
        u8 first;
        std::vector<u8> body;
        const char *bss, *nobody, *link;
    };
    const Case cases[] = {
        {0x00, {}, "11/2", "-", "-"},
        {0x10, {}, "-", "-", "20/3"}, // an association response
        {0x20, {}, "11/3", "-", "-"},
        {0x40, {}, "14/0", "-", "-"},
        {0x50, {}, "14/2", "21/1", "-"},
        {0x80, {}, "14/1", "14/1", "-"},
        {0xA0, {}, "11/1", "-", "20/2"},
        {0xB0, {0, 0, 1, 0, 0, 0}, "12/3", "-", "-"},
        {0xB0, {1, 0, 3, 0, 0, 0}, "12/4", "-", "-"},
        {0xB0, {1, 0, 4, 0, 0, 0}, "-", "-", "19/2"},
        {0xB0, {0, 0, 2, 0, 0, 0}, "-", "-", "19/2"},
        {0xB0, {0, 0, 1, 0, 0}, "-", "-", "-"}, // shorter than an authentication frame
        {0xC0, {}, "12/2", "-", "19/3"},
        {0xD0, {}, "-", "-", "-"},
        {0xD0, {3}, "9/3", "-", "9/3"},
        {0xD0, {0x83}, "9/3", "-", "9/3"},
        {0xE0, {21}, "9/21", "-", "-"},
        // An action frame's category becomes the message number. Category 22 becomes the invalid number 27, because
        // message 22 makes the driver itself send an ADDBA request.
        {0xD0, {22}, "9/27", "-", "9/27"},
        {0xD0, {127}, "9/27", "-", "9/27"},
        {0xF0, {}, "-", "-", "-"},
        {0x84, {}, "-", "-", "-"},
        {0x08, {0xAA, 0xAA, 3, 0, 0, 0, 0x88, 0x8E, 1, 3}, "23/3", "-", "23/3"},
        {0x08, {0xAA, 0xAA, 3, 0, 0, 0, 0x88, 0x8E, 1, 5}, "-", "-", "-"},
        {0x08, {}, "-", "-", "-"},
    };
    for (const Case &c : cases) {
        std::vector<u8> frame(24);
        frame[0] = c.first;
        frame.insert(frame.end(), c.body.begin(), c.body.end());
        const auto route = [&](auto function) {
            u32 machine, msg;
            return function(board.pAd, frame, &machine, &msg) ? std::to_string(machine) + "/" + std::to_string(msg)
                                                              : std::string("-");
        };
        const int category = c.body.empty() ? -1 : c.body[0];
        EXPECT_EQ(c.bss, route(APMsgTypeSubst)) << int(c.first) << " " << category;
        EXPECT_EQ(c.nobody, route(preCheckMsgTypeSubset)) << int(c.first);
        EXPECT_EQ(c.link, route(ApCliMsgTypeSubst)) << int(c.first) << " " << category;
    }
}
