#include "tests/fixtures/bare_adapter.h"

#include "ql_wifi/os/linux/event.h"
#include "ql_wifi/os/linux/file.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

#include <cstring>
#include <filesystem>
#include <gtest/gtest.h>
#include <linux/wireless.h>

TEST(LogLevel, LinesAboveTheLogLevelAreNotPrinted)
{
    BareAdapter board;
    int evaluated = 0;
    LOG(LOG_OS, LOG_INFO, "%d", ++evaluated);
    LOG_SUB(LOG_HIF, 0x2, LOG_ERROR, "one");
    DebugSubCategory[3] = 0x1;
    LOG_SUB(LOG_HIF, 0x2, LOG_ERROR, "two");
    hex_dump("key", "0123456789abcdefg", 17);
    EXPECT_EQ(0, evaluated);
    ASSERT_EQ(4u, board.kernel.log.size());
    EXPECT_EQ("one", board.kernel.log[0].text);
    EXPECT_EQ("0x0010 : 67 ", board.kernel.log[3].text);
}

// iwreq_data is a union, so an event contains either the address of a station, or the length and the flags of a text.
TEST(WirelessEvents, EventHoldsStationAddressOrText)
{
    BareAdapter board;
    NetDevice *dev = board.kernel.addDevice("vn0");
    const u8 station[] = {2, 0, 0, 0, 0, 7};
    const u8 *text = reinterpret_cast<const u8 *>("deauthenticated");
    VsmpOSWrielessEventSend(dev, VSMP_OS_WIRELESS_EVENT_EXPIRED, -1, station, nullptr, 0);
    VsmpOSWrielessEventSend(dev, VSMP_OS_WIRELESS_EVENT_CUSTOM, 0x203, station, text, 15);

    ASSERT_EQ(2u, board.kernel.events.size());
    iwreq_data expired, custom;
    std::memcpy(&expired, board.kernel.events[0].record.data(), sizeof expired);
    std::memcpy(&custom, board.kernel.events[1].record.data(), sizeof custom);
    EXPECT_EQ(u32(IWEVEXPIRED), board.kernel.events[0].code);
    EXPECT_EQ(0, std::memcmp(station, expired.ap_addr.sa_data, sizeof station));
    EXPECT_EQ(15, custom.data.length);
    EXPECT_EQ(0x203, custom.data.flags);
    EXPECT_EQ("deauthenticated", board.kernel.events[1].payload);
}

TEST(DriverFile, WrittenFileIsReadBackAndLoadedAsFirmware)
{
    char root[] = "/tmp/ql5290-XXXXXX";
    ASSERT_TRUE(mkdtemp(root));
    std::filesystem::create_directories(root + std::string("/lib/firmware"));
    {
        BareAdapter board{{.root = root}};
        OS_FILE file;
        ASSERT_EQ(0, os_file_open(&file, "/lib/firmware/a.bin", OS_FILE_DUMP, 0));
        EXPECT_EQ(10, os_file_write(&file, "0123456789", 10));
        EXPECT_EQ(-1, os_file_read(&file, root, 1)); // the file was opened only for writing
        EXPECT_EQ(0, os_file_close(&file));

        char text[8] = {};
        ASSERT_EQ(0, os_file_open(&file, "/lib/firmware/a.bin", OS_FILE_RDONLY, 0));
        EXPECT_EQ(10u, file.size);
        os_file_seek(&file, 7);
        EXPECT_EQ(3, os_file_read(&file, text, sizeof text));
        EXPECT_STREQ("789", text);
        EXPECT_EQ(0, os_file_close(&file));

        u32 length = 7;
        u8 *image = nullptr;
        os_load_code_from_bin(board.pAd, &image, "a.bin", &length);
        ASSERT_EQ(10u, length);
        EXPECT_EQ(0, std::memcmp("0123456789", image, 10));
        VsmpOsVfree(image);

        length = 7;
        os_load_code_from_bin(board.pAd, &image, "none.bin", &length);
        EXPECT_EQ(nullptr, image);
        EXPECT_EQ(7u, length);
        EXPECT_EQ(-T_ENOENT, os_file_open(&file, "/etc/none", OS_FILE_RDONLY, 0));
        EXPECT_EQ(1, file.failed);
        EXPECT_TRUE(board.kernel.logged("VsmpOSFileOpen(): Error 2 opening /etc/none"));
    }
    std::filesystem::remove_all(root);
}
