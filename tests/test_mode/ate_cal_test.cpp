// Calibration results of the factory. They must be stored beside the results that the calibration file already has, and
// the driver must use them when an interface opens again.
#include "tests/test_mode/ate_testbed.h"

#include "board/iwpriv.h"
#include "ql_wifi/hw_ctrl/access/chip_setup.h"
#include "ql_wifi/mcu/fw_ids.h"
#include "ql_wifi/test_mode/ate_cal.h"

#include "platform/chip/efuse.h"

#include <algorithm>
#include <fstream>

namespace {

using Bytes = std::vector<u8>;

struct CalibrationStorage : AteTestbed, testing::Test {
    explicit CalibrationStorage(const std::string &store = "4") : AteTestbed("SSID=ci\nE2pAccessMode=" + store + "\n")
    {
        std::filesystem::create_directories(root + "/etc/wlan"); // folder of the EEPROM image's file
        EXPECT_EQ(0, QL_ATEStart(pAd));
    }
    ~CalibrationStorage() override { EXPECT_EQ(0, QL_ATEStop(pAd)); }

    Bytes storedBytes(u32 offset, u32 length) const
    {
        std::ifstream file(root + "/etc/wireless/VS5460/CALDATA1.bin", std::ios::binary);
        Bytes all{std::istreambuf_iterator<char>(file), {}};
        all.resize(std::max<std::size_t>(all.size(), offset + length));
        return {all.begin() + offset, all.begin() + offset + length};
    }
    Bytes storedDcocRecord(u32 record) const { return storedBytes(CAL_DCOC_OFFSET + 256 * record, 256); }
    Bytes storedDpdRecord(u32 record) const { return storedBytes(CAL_DPD_OFFSET + 216 * record, 216); }
    u16 calibrationFlags() const
    {
        u16 word = 0;
        vs54xx_eeprom_read16(pAd, E2P_CAL_FLAGS, &word);
        return word;
    }
};
const Bytes kNoDcoc(256), kNoDpd(216);

} // namespace

TEST_F(CalibrationStorage, StoringOneBandKeepsTheOtherBand)
{
    ASSERT_EQ(0, QlATE_DCOC_Cal_Store_Proc(pAd, ATE_CAL_2G));
    const Bytes low = storedDcocRecord(30), last = storedDcocRecord(33);
    EXPECT_NE(kNoDcoc, low);
    EXPECT_NE(low, last);
    EXPECT_EQ(kNoDcoc, storedDcocRecord(0));
    EXPECT_EQ(2, calibrationFlags() & 0x13);
    ASSERT_EQ(0, QlATE_DCOC_Cal_Store_Proc(pAd, ATE_CAL_5G));
    EXPECT_NE(kNoDcoc, storedDcocRecord(0));
    EXPECT_EQ(std::pair(low, last), std::pair(storedDcocRecord(30), storedDcocRecord(33)));

    EXPECT_EQ(0, set("vn0", "ktoflash_debug=1"));
    ASSERT_EQ(0, QlATE_DPD_Cal_Store_Proc(pAd, ATE_CAL_2G));
    EXPECT_TRUE(kernel.logged("freq [2462]")) << "as the store has it";
    EXPECT_EQ(std::pair(kNoDpd, kNoDpd), std::pair(storedDpdRecord(0), storedDpdRecord(43)));
    EXPECT_NE(kNoDpd, storedDpdRecord(46));
    EXPECT_EQ(0x13, calibrationFlags() & 0x13);

    // DPD results for 5 GHz are not stored yet. The firmware must measure them, since it refuses results of zeros.
    ASSERT_EQ(0, QL_ATEStop(pAd));
    close("vn0");
    ASSERT_EQ(0, open("vn0"));
    EXPECT_TRUE(station("phone").join("ci"));
}

TEST_F(CalibrationStorage, FailsIfFirmwareOrFileWriteFails)
{
    kernel.faults.file_write = 1;
    EXPECT_NE(0, QlATE_DCOC_Cal_Store_Proc(pAd, ATE_CAL_2G));
    qchip.firmware->setReplyQuirk(EXT_CMD_ID_TXDPD_CAL_RESULT, {.length = 4});
    EXPECT_NE(0, QlATE_DPD_Cal_Store_Proc(pAd, ATE_CAL_2G));
    EXPECT_EQ(0, calibrationFlags() & 0x13);
    EXPECT_NE(0, QlATE_Pre_Cal_Proc(pAd, 0, 2)) << "there is no such group";
}

TEST_F(CalibrationStorage, StoresPaTrimAndPreCalibration)
{
    constexpr u32 words[] = {0x22221111, 0x44443333, 0x66665555, 0x88887777};
    ASSERT_EQ(0, QlATE_PA_Trim_Proc(pAd, words));
    const u8 *image = pAd->e2p_buffer;
    EXPECT_EQ(std::tuple(0x11, 0x22, 0x55, 0x88), std::tuple(image[824], image[826], image[947], image[954]));
    EXPECT_TRUE(calibrationFlags() & E2P_CAL_PA_TRIM);

    for (int twice = 0; twice < 2; twice++) {
        ASSERT_EQ(0, QlATE_Pre_Cal_Proc(pAd, 0, 1));
        wait(100);
        EXPECT_TRUE(calibrationFlags() & E2P_CAL_PRECAL);
    }
}

// When the driver stores the flags of a calibration, it writes the whole EEPROM image to its file. So the file also
// gets the transmit power that the test has changed in the image.
TEST_F(CalibrationStorage, InterfaceUpRestoresCalibrationAndEepromImage)
{
    constexpr u8 power = 0x58, tested = 0x0B;
    ASSERT_NE(tested, pAd->e2p_buffer[power]);
    pAd->e2p_buffer[power] = tested;
    ASSERT_EQ(0, QlATE_DCOC_Cal_Store_Proc(pAd, ATE_CAL_2G));
    ASSERT_EQ(0, QlATE_Pre_Cal_Proc(pAd, 0, 1));
    wait(100);

    u32 restored = 0; // commands that send pre-calibration results
    qchip.firmware->watcher = [&](const chip::Command &command) {
        constexpr u8 first = 0x62, last = 0x66;
        restored += command.cid == chip::kExtended && command.ext >= first && command.ext <= last;
    };
    ASSERT_EQ(0, QL_ATEStop(pAd));
    close("vn0");
    ASSERT_EQ(0, open("vn0"));
    qchip.firmware->watcher = nullptr;
    EXPECT_EQ(tested, pAd->e2p_buffer[power]);
    EXPECT_EQ(2 | E2P_CAL_PRECAL, calibrationFlags());
    EXPECT_LT(0u, restored);
}

// When a test stops, the driver loads the stored EEPROM image again, so that a MAC address written during the test
// applies at once: the factory compares it with the label on the card's box right after the test.
TEST_F(CalibrationStorage, StopRestoresStoredEepromImage)
{
    // Offsets in the EEPROM image: the TX power of two antennas, and the beginning of the table that the firmware
    // receives.
    constexpr u32 first = 0x58, second = 0x5E, table = 0x34;
    const u8 before = pAd->e2p_buffer[second];
    EXPECT_EQ(0, QL_ATESetTxPower0(pAd, {.Power = 0x21}));
    EXPECT_EQ(0, iwpriv(kernel, "vn0", "e2p", "4=5100,6=004C,8=7766").result);
    EXPECT_EQ(0, set("vn0", "bufferWriteBack=4"));
    EXPECT_EQ(0, QL_ATESetTxPower1(pAd, {.Power = 0x21}));
    EXPECT_EQ(0, iwpriv(kernel, "vn0", "e2p", "8=9988").result);
    ASSERT_EQ(0, QL_ATEStop(pAd));
    const Bytes &told = qchip.firmware->asked.tables;
    EXPECT_EQ(std::pair(0x21, +before), std::pair(+told.at(first - table), +told.at(second - table)));
    EXPECT_EQ((air::Address{0x00, 0x51, 0x4C, 0x00, 0x66, 0x77}), stack("vn0").address());
    EXPECT_TRUE(station("phone").join("ci"));
}

TEST(CalibrationStorageEfuse, RejectsCalibration)
{
    AteTestbed testbed("SSID=ci\nE2pAccessMode=1\n");
    EXPECT_NE(0, QlATE_DCOC_Cal_Store_Proc(testbed.pAd, ATE_CAL_2G));
    EXPECT_NE(0, QlATE_DPD_Cal_Store_Proc(testbed.pAd, ATE_CAL_2G));
    EXPECT_NE(0, QlATE_Pre_Cal_Proc(testbed.pAd, 0, 0));
}
