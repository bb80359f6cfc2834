#include "ql_wifi/entry/ioctl.h"

#include "board/board.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/netdev.h"

#include "tests/fixtures/bare_adapter.h"

#include <cstring>
#include <gtest/gtest.h>
#include <linux/sockios.h>
#include <linux/wireless.h>

struct IoctlTest : testing::Test {
    Board board;
    u8 *user = board.kernel.mapUserMemory(4096, 4096, 4096);

    ~IoctlTest() override { board.kernel.unmapUserMemory(user); }

    int operator()(int number, const char *text, u16 length, iwreq *answer = nullptr)
    {
        iwreq request = {};
        std::memset(user, 0xEE, 4096);
        if (text)
            std::strcpy(reinterpret_cast<char *>(user), text);
        request.u.data = {.pointer = user, .length = length};
        const int result = board.kernel.ioctl("vn0", number, request);
        if (answer)
            *answer = request;
        return result;
    }
};

TEST_F(IoctlTest, IoctlResultDependsOnRightsBufferAndInterfaceState)
{
    enum : int { OID = 0x8BE1, SET = 0x8BE2, BBP = 0x8BE3, MAC = 0x8BE5, SHOW = 0x8BF1, STAT = 0x8BE9 };
    IoctlTest &ioctl = *this;
    EXPECT_EQ(-T_ENETDOWN, ioctl(SET, "Debug=3", 7)) << "the chip is down";
    EXPECT_EQ(0, ioctl(SIOCGIWNAME, nullptr, 0)) << "and this needs none";
    ASSERT_EQ(0, board.open("vn0"));

    const struct {
        int number;
        const char *text;
        u16 length;
        bool administrator;
        int result;
    } cases[] = {
        {SET, "Debug=3", 7, true, 0},
        {SET, "Debug=3", 7, false, -T_EPERM},
        {SET, "Passphras=very secret", 21, true, -T_EINVAL},
        {SHOW, "timer_list", 10, false, 0},
        {SHOW, "timer_list", 5000, false, -T_EFAULT},
        {SHOW, "WscPin", 6, false, -T_EINVAL},
        {SHOW, "WscPin", 6, true, 0},
        {SHOW, "fdbn9log", 8, false, -T_EINVAL}, // stops a processor of the chip
        {SHOW, "bbpinfo", 7, false, -T_EINVAL},  // fills the log
        {SHOW, "descinfo=0", 10, false, -T_EINVAL},
        {SHOW, "pleinfo=1", 9, false, -T_EINVAL},
        {SHOW, "pleinfo=1", 9, true, 0},
        {BBP, "", 0, true, 0},
        {MAC, "1000=1", 6, false, -T_EPERM},
        {MAC, "1000", 4, false, 0},
        {MAC, "1000=1", 6, true, 0},
        {OID, "", 16, false, -T_EPERM},
        {STAT, "", 0, true, 0},
        {0x8BE4, "", 0, true, -T_EOPNOTSUPP},
        {SIOCSIWESSID, "net", 3, true, 0},
        {SIOCGIWFREQ, "", 0, true, 0},
        {SIOCGIWSCAN, "", 1024, true, -T_EOPNOTSUPP},
    };
    DebugLevel = 3;
    for (auto &c : cases)
        board.kernel.runAsUser(c.administrator, [&] {
            EXPECT_EQ(c.result, ioctl(c.number, c.text, c.length)) << std::hex << c.number << ' ' << c.text;
        });
    EXPECT_TRUE(board.kernel.logged("Command not Support [Passphras=***]"));
    EXPECT_FALSE(board.kernel.logged("very secret"));
}

TEST_F(IoctlTest, ReplyIsWrittenToTheRequestOrTheUserBuffer)
{
    IoctlTest &ioctl = *this;
    board.open("vn0");
    iwreq answer;
    ioctl(SIOCGIWNAME, nullptr, 0, &answer);
    EXPECT_STREQ("DAZIRO ZevuZU", answer.u.name);
    ioctl(SIOCGIWMODE, nullptr, 0, &answer);
    EXPECT_EQ(2u, answer.u.mode);
    ioctl(SIOCGIWFREQ, nullptr, 0, &answer);
    EXPECT_EQ(board.chip().state.bands[0].control_channel, answer.u.freq.m);
    ioctl(SIOCGIWAP, nullptr, 0, &answer);
    EXPECT_EQ(1, answer.u.ap_addr.sa_family);
    EXPECT_EQ(0, std::memcmp(answer.u.ap_addr.sa_data, board.kernel.device("vn0")->dev_addr, 6));

    EXPECT_EQ(0, ioctl(SIOCGIWRANGE, nullptr, 1136, &answer)) << "twice its size, as tools ask for it";
    const auto *range = reinterpret_cast<const iw_range *>(user);
    EXPECT_EQ((std::pair{22, 14}), (std::pair<int, int>{range->we_version_compiled, range->we_version_source}));
    EXPECT_EQ(0xEE, user[sizeof *range]);

    EXPECT_EQ(-T_E2BIG, ioctl(SIOCGIWPRIV, nullptr, 12));
    EXPECT_EQ(0, ioctl(SIOCGIWPRIV, nullptr, 13, &answer));
    EXPECT_EQ(13, answer.u.data.length);
    EXPECT_STREQ("rx", reinterpret_cast<const iw_priv_args *>(user)[12].name);
}

TEST(EepromIoctl, ReplyIsCutToTheUserBuffer)
{
    BareAdapter board;
    u8 *user = board.kernel.mapUserMemory(8, 8, 8);
    IOCTL_REQ_DATA request{user, 1, 4}; // the caller's argument has 1 character, and its buffer has room for 4 bytes
    AP_E2PROM_IOCTL_PostCtrl(&request, "0123456");
    EXPECT_EQ(4, request.length);
    EXPECT_EQ(0, std::memcmp(user, "0123\0", 5));

    request = {nullptr, 4, 4};
    AP_E2PROM_IOCTL_PostCtrl(&request, "0123456");
    board.kernel.unmapUserMemory(user);
}
