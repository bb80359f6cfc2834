// Tests of the capture files that contain the frames of the air, and of the encryption of captured frames. The ciphers
// are compared with the test vectors of their standard.
#include "platform/air/capture.h"

#include "platform/air/medium.h"
#include "platform/air/wep.h"
#include "platform/kernel/world.h"
#include "ql_wifi/embedded/security/crypto/crypt_wep_tkip.h"

#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>
#include <iterator>
#include <system_error>
#include <unistd.h>

namespace {

using air::Bytes;
using air::Cipher;

Bytes hex(std::string text)
{
    std::erase(text, ' ');
    Bytes bytes;
    for (std::size_t i = 0; i < text.size(); i += 2)
        bytes.push_back(u8(std::stoul(text.substr(i, 2), nullptr, 16)));
    return bytes;
}

} // namespace

TEST(AirCapture, RecordsTimeChannelRateAndSignal)
{
    std::string name = (std::filesystem::temp_directory_path() / "capture-XXXXXX").string();
    close(mkstemp(name.data()));
    kern::Kernel kernel;
    air::Medium medium;
    {
        air::Capture capture(medium, name);
        const Bytes frame = hex("d0000000 ffffffffffff 025700000001 025700000001 1000 7f");
        kernel.run(1'500'000);
        medium.tap({.bytes = frame, .channel = 36, .rate = {.mcs = 4}, .dbm = {-60, -41, -70, -70}});
        medium.tap({.bytes = frame, .channel = 6, .rate = {.mode = 0, .mcs = 2}, .broken = true});
        medium.tap({.bytes = frame,
                    .channel = 11,
                    .rate = {.mode = 2, .mcs = 7, .streams = 2, .bandwidth = 1, .short_gi = true}});
        medium.tap({.bytes = frame, .channel = 100, .rate = {.mode = 4, .mcs = 9, .streams = 3, .bandwidth = 2}});
        EXPECT_TRUE(capture.hasAllFrames());
    }
    EXPECT_FALSE(medium.tap);

    std::ifstream in(name, std::ios::binary);
    const Bytes file{std::istreambuf_iterator<char>(in), {}};
    std::filesystem::remove(name);
    const std::string time = "01000000 20a10700", body = "d0000000ffffffffffff0257000000010257000000011000 7f";
    EXPECT_EQ(hex("d4c3b2a1 0200 0400 00000000 00000000 00000400 7f000000" + time +
                  "28000000 28000000 0000 0f00 2e000000 00 30 3c14 4001 d7" + body + time +
                  "28000000 28000000 0000 0f00 2e000000 40 0b 8509 a000 ce" + body + time +
                  "2b000000 2b000000 0000 1200 2a000800 00 00 9e09 c000 ce 3f 05 0f" + body + time +
                  "35000000 35000000 0000 1c00 2a002000 00 00 7c15 4001 ce 00 4500 00 04 93000000 00 00 0000" + body),
              file);

    EXPECT_THROW(air::Capture(medium, name + "/nowhere"), std::system_error);
}

TEST(AirCapture, ProtectedFramesAreRecordedEncrypted)
{
    air::FrameEncryptor encryptor;
    const std::string head = "0848c32c 0fd2e128a57c 5030f1844408 abaea5b8fcba 8033";
    EXPECT_EQ(hex(head + "0ce70020769703b5 f3d0a2fe9a3dbf2342a643e43246e80c3c04d019 7845ce0b16f97623"),
              encryptor.protectFrame({.bytes = hex(head + "f8ba1a55d02f85ae967bb62fb6cda8eb7e78a050"),
                                      .key = {.cipher = Cipher::Ccmp, .bytes = hex("c97c1f67ce371185514a8a19f2bdd52f")},
                                      .number = 0xB5039776E70C}));

    // TKIP: the frame must be encrypted with the per-packet ARC4 key from the standard's test vector. A function of the
    // driver checks the MIC behind the data.
    const std::string from_ap = "08420000 020000000001 102233445566 020000000002 0000";
    const Bytes sealed = encryptor.protectFrame(
        {.bytes = hex(from_ap + "aaaa030000000800"),
         .key = {.cipher = Cipher::Tkip,
                 .id = 1,
                 .bytes = hex("000102030405060708090a0b0c0d0e0f 1011121314151617 0000000000000000")}});
    ASSERT_EQ(24u + 8 + 8 + 8 + 4, sealed.size());
    EXPECT_EQ(hex("0020006000000000"), Bytes(sealed.begin() + 24, sealed.begin() + 32));
    const Bytes plain = air::arc4(hex("00200033ea8d2f60ca6d1374234a660b"), std::span(sealed).subspan(32));
    EXPECT_EQ(hex("aaaa030000000800"), Bytes(plain.begin(), plain.begin() + 8));
    EXPECT_TRUE(VSMPTkipCompareMICValue(nullptr, plain.data(), hex("020000000001").data(), hex("020000000002").data(),
                                        hex("1011121314151617").data(), 0, 8));
    const u32 sum = air::computeCrc32(std::span(plain).first(16));
    EXPECT_EQ(sum, air::get16(plain, 16) | u32(air::get16(plain, 18)) << 16);
}
