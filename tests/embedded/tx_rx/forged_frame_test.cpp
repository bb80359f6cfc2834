// Any device nearby can send unencrypted frames under the address of a station that uses encryption. These frames must
// not make the driver drop the station's real frames.
#include "tests/fixtures/bytes.h"
#include "tests/fixtures/testbed.h"

#include "platform/air/passphrase.h"
#include "platform/chip/data_path.h"

#include <gtest/gtest.h>

namespace {

const Bytes kPlainText = parseHex("AAAA03000000 88B5");

// An attacker knows the phone's address, but not its key.
struct ForgedFrame : testing::Test {
    Testbed testbed{"SSID=ci\nAuthMode=WPA2PSK\nEncrypType=AES\nWPAPSK=open sesame\n"};
    Station &phone = testbed.station("phone");
    Stack lan = testbed.stack("vn0");

    void SetUp() override
    {
        ASSERT_EQ(0, testbed.open("vn0"));
        phone.supplicant = std::make_unique<air::Passphrase>("open sesame");
        ASSERT_TRUE(phone.join("ci"));
        testbed.wait(500);
        lan.takeReceivedFrames();
    }
    // Injects a frame under the phone's address. With "key", it is a real frame of the phone, else a forged one.
    void injectFrame(u8 flags, u16 number, u8 part, u8 tid, const Bytes &body, const air::Key *key = nullptr)
    {
        const Bytes header = air::header(air::QOS_DATA, flags, {phone.accessPoint(), phone.address(), lan.address()},
                                         u16(number << 4 | part));
        testbed.qchip.data->receiveFromAir(1, header + Bytes{tid, 0} + body, {.key = key});
        testbed.wait(1);
    }
};

} // namespace

TEST_F(ForgedFrame, RealFrameIsNotDroppedAsADuplicate)
{
    injectFrame(air::TO_DS, phone.numbers[5], 0, 5, kPlainText + Bytes(40));
    EXPECT_EQ(Texts{}, lan.receivedMessages());
    testbed.air.fate = [](const air::Frame &) { return air::Fate::IsLost; };
    phone.sendMessage(lan.address(), "once more", 5);
    testbed.air.fate = nullptr;
    phone.retransmitLastFrame();
    EXPECT_EQ(Texts{"once more"}, lan.receivedMessages());
}

TEST_F(ForgedFrame, UnencryptedFragmentDoesNotReplaceEncryptedFragment)
{
    const air::Key key = phone.pairwise;
    injectFrame(air::TO_DS | air::MORE_FRAGMENTS | air::PROTECTED, 50, 0, 5, kPlainText + Bytes(100, 'a'), &key);
    injectFrame(air::TO_DS | air::MORE_FRAGMENTS, 90, 0, 5, kPlainText + Bytes(100, 'z'));
    injectFrame(air::TO_DS | air::PROTECTED, 50, 1, 5, Bytes(100, 'b'), &key);
    EXPECT_EQ(Texts{std::string(100, 'a') + std::string(100, 'b')}, lan.receivedMessages());
}

// Any device can forge a block-ack request. After a request that is 2000 frames ahead, the driver must still accept the
// station's next frames, and not drop them as too old.
TEST_F(ForgedFrame, BlockAckRequestFarAheadSkipsNoFrames)
{
    phone.sendAddbaRequest(0);
    testbed.wait(20);
    phone.sendMessage(lan.address(), "before");
    phone.sendBlockAckRequest(0, (phone.numbers[0] + 2000) & 0xFFF); // an attacker can send the same frame
    testbed.wait(5);
    phone.sendMessage(lan.address(), "after");
    EXPECT_EQ((Texts{"before", "after"}), lan.receivedMessages());
}

TEST_F(ForgedFrame, EapolDoesNotMoveTheBlockAckWindow)
{
    phone.sendAddbaRequest(0);
    testbed.wait(20);
    ASSERT_TRUE(phone.granted.contains(0));
    phone.sendMessage(lan.address(), "before");
    EXPECT_EQ(Texts{"before"}, lan.receivedMessages());
    injectFrame(air::TO_DS, u16((phone.numbers[0] + 1000) & 0xFFF), 0, 0,
                parseHex("AAAA03000000 888E 02030004 00000000"));
    phone.sendMessage(lan.address(), "after");
    EXPECT_EQ(Texts{"after"}, lan.receivedMessages());
}
