// The card's EEPROM image: from which store the driver loads it, which image replaces a missing or damaged one, and how
// the image is written back.
#include "tests/fixtures/one_card.h"
#include "tests/fixtures/qa_tool.h"

#include "board/iwpriv.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_bin.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/module.h"

#include "platform/chip/efuse.h"
#include "platform/chip/firmware.h"
#include "platform/kernel/file.h"

#include <fstream>
#include <gtest/gtest.h>
#include <sys/stat.h>

namespace {

using Bytes = std::vector<u8>;

constexpr char BIN[] = "/etc/wlan/QL5290E_EEPROM1.bin", REPLACEMENT[] = "/etc/wlan/QL5290_EEPROM.bin";
constexpr char FLASH_1[] = "/lib/firmware/ql5290.1.eeprom.bin", FLASH_2[] = "/lib/firmware/ql5290.2.eeprom.bin";
constexpr char CALIBRATION[] = "/etc/wireless/VS5460/CALDATA1.bin";

void write_serial_eeprom(chip::Chip &card, const Bytes &image)
{
    for (u32 i = 0; i < card.efuse->serial.size(); i++)
        card.efuse->serial[i] = u16(image[2 * i] | image[2 * i + 1] << 8);
}

struct EepromCard : OneCard {
    explicit EepromCard(int mode, bool blank_efuse = false)
        : OneCard({.profile = "E2pAccessMode=" + std::to_string(mode) + "\n",
                   .console =
                       [this](std::string_view line) {
                           if (line.find("Calling eeinit") != line.npos && onImageRead)
                               onImageRead();
                       },
                   .card = [=](int, chip::Options &card) { card.efuse_blank = blank_efuse; }})
    {
        std::filesystem::create_directories(root + "/etc/wlan");
    }
    void writeStoreFile(const char *path, const Bytes &bytes)
    {
        std::ofstream(root + path, std::ios::binary)
            .write(reinterpret_cast<const char *>(bytes.data()), long(bytes.size()));
    }
    Bytes readStoreFile(const char *path)
    {
        std::ifstream file(root + path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    Bytes loadedImage() { return {pAd->e2p_buffer, pAd->e2p_buffer + EEPROM_SIZE}; }

    std::function<void()> onImageRead; // called when the driver begins to read the EEPROM image
};

// Returns an image with "owner" as byte 4 of its MAC address. The address shows which image the driver has loaded: this
// byte is 0x90 in the eFuse, and 0x9E in the driver's default image.
Bytes make_eeprom_image(u8 owner, u16 flags = 0)
{
    Bytes image = chip::Efuse::buildDefaultEfuseImage(0);
    image[8] = image[0x1F0] = owner;
    image[E2P_CAL_FLAGS] = u8(flags);
    return image;
}
Bytes resized_to(Bytes bytes, std::size_t length)
{
    bytes.resize(length);
    return bytes;
}

} // namespace

TEST(EepromStore, CardBootsFromEachStoreOrItsFallback)
{
    const Bytes own = make_eeprom_image(0xAA), other = make_eeprom_image(0xBB);
    Bytes foreign = own;
    foreign[0] = 0x66;

    const struct {
        const char *what;
        int mode;
        std::function<void(EepromCard &)> prepare;
        u8 owner;
        const char *source;
        bool blank_efuse = false;
    } cases[] = {
        {"nothing configured", 0, [](auto &) {}, 0x90, "Efuse"},
        {"no such store", 7, [](auto &) {}, 0x90, "Efuse"},
        {"blank eFuse", 1, [&](auto &card) { card.writeStoreFile(BIN, own); }, 0xAA, "Bin", true},
        {"blank eFuse, no file", 1, [](auto &) {}, 0x9E, "Bin", true},
        {"eFuse with only one block", 1,
         [&](auto &card) {
             chip::Efuse::Block with_mac_address;
             std::copy_n(own.begin(), with_mac_address.size(), with_mac_address.begin());
             card.qchip.efuse->write(0, with_mac_address);
         },
         0x9E, "Bin", true},
        {"a map that can't be read", 1,
         [](auto &card) { card.qchip.onReadAt(0x81070008, [](u32 control) { return control & ~0x20000000u; }); }, 0x9E,
         "Bin"},
        {"unusable eFuse", 1,
         [&](auto &card) {
             card.qchip.pokeAt(0x81070000, 1u << 30);
             write_serial_eeprom(card.qchip, own);
         },
         0xAA, "Eeprom"},

        {"flash", 2, [&](auto &card) { card.writeStoreFile(FLASH_1, own); }, 0xAA, "Flash"},
        {"flash without its files", 2, [&](auto &card) { card.writeStoreFile(REPLACEMENT, other); }, 0xBB, "Bin"},
        {"short flash", 2,
         [&](auto &card) {
             card.writeStoreFile(FLASH_1, resized_to(own, 1000));
             card.writeStoreFile(REPLACEMENT, other);
         },
         0xBB, "Bin"},
        {"another chip's flash", 2, [&](auto &card) { card.writeStoreFile(FLASH_1, foreign); }, 0x9E, "Bin"},
        {"flash and an empty replacement", 2, [&](auto &card) { card.writeStoreFile(REPLACEMENT, {}); }, 0x9E, "Bin"},
        {"flash and a replacement that a power cut left as zeros", 2,
         [](auto &card) { card.writeStoreFile(REPLACEMENT, Bytes(EEPROM_SIZE)); }, 0x9E, "Bin"},

        {"serial device", 3, [&](auto &card) { write_serial_eeprom(card.qchip, own); }, 0xAA, "Eeprom"},

        {"file", 4, [&](auto &card) { card.writeStoreFile(BIN, own); }, 0xAA, "Bin"},
        {"short file", 4, [&](auto &card) { card.writeStoreFile(BIN, resized_to(own, 100)); }, 0xAA, "Bin"},
        {"empty file", 4, [](auto &card) { card.writeStoreFile(BIN, {}); }, 0x90, "Efuse"},
        {"no file", 4, [](auto &) {}, 0x90, "Efuse"},
        {"no file and a blank eFuse", 4, [](auto &) {}, 0x9E, "Bin", true},
    };
    for (const auto &c : cases) {
        EepromCard card(c.mode, c.blank_efuse);
        c.prepare(card);
        ASSERT_EQ(0, card.open("vn0")) << c.what;
        EXPECT_EQ(c.owner, card.pAd->CurrentAddress[4]) << c.what;
        EXPECT_EQ(0x44, card.qchip.firmware->asked.tables.at(0)) << c.what << ": what the firmware got";
        card.show("vn0", "e2pinfo");
        EXPECT_TRUE(card.kernel.logged("E2p source: " + std::string(c.source))) << c.what;
    }
}

// A missing file is created from the eFuse. An empty file stays as it is: the user may have emptied it by accident.
TEST(EepromStore, MissingBinFileIsCreatedFromEfuse)
{
    for (const bool exists : {false, true}) {
        EepromCard card(4);
        if (exists)
            card.writeStoreFile(BIN, {});
        card.open("vn0");
        EXPECT_EQ(exists ? Bytes{} : chip::Efuse::buildDefaultEfuseImage(0), card.readStoreFile(BIN));
    }
}

// A power failure while the file was written may leave it full of zeros.
TEST(EepromStore, CardOpensDespiteZeroedBinFile)
{
    EepromCard card(4);
    card.writeStoreFile(BIN, Bytes(EEPROM_SIZE));
    EXPECT_EQ(0, card.open("vn0"));
}

// If memory is short, the driver can't read the file. It must not replace the file then: a new one, made from the
// eFuse, would lack the calibration.
TEST(EepromStore, BinFileSurvivesFailedAllocations)
{
    const Bytes own = make_eeprom_image(0xAA, E2P_CAL_PRECAL);
    EepromCard card(4);
    card.writeStoreFile(BIN, own);
    ASSERT_EQ(0, card.open("vn0"));
    for (u64 n = 1; n <= 3; n++) {
        card.kernel.faults.allocation = n;
        vsmp_ee_load_from_bin(card.pAd);
        card.kernel.faults.allocation = 0;
        EXPECT_EQ(own, card.readStoreFile(BIN)) << "allocation " << n;
    }
}

// If memory is short while the image is read, the driver must not use its default image instead: all cards would have
// the same MAC address and transmit power.
TEST(EepromStore, FailedAllocationDoesNotLoadAFallbackImage)
{
    for (const int mode : {E2P_EFUSE_MODE, E2P_FLASH_MODE, E2P_BIN_MODE}) {
        EepromCard card(mode);
        card.writeStoreFile(BIN, make_eeprom_image(0x90)); // the MAC address is the same as in the eFuse
        card.writeStoreFile(FLASH_1, make_eeprom_image(0x90));
        for (u64 n = 1; n <= 4; n++) {
            card.onImageRead = [&] { card.kernel.faults.allocation = n; };
            if (card.open("vn0") == 0) {
                EXPECT_EQ(0x90, card.pAd->CurrentAddress[4]) << mode << ", allocation " << n;
                card.close("vn0");
            }
        }
        card.onImageRead = nullptr;
        EXPECT_EQ(0, card.open("vn0"));
    }
}

// When a factory test ends, the driver loads the image from the store again. If this fails, the image in memory stays
// as the test left it.
TEST(EepromStore, FailedReloadAfterFactoryTestKeepsTheImage)
{
    for (const int mode : {E2P_EFUSE_MODE, E2P_FLASH_MODE, E2P_BIN_MODE}) {
        EepromCard card(mode);
        card.writeStoreFile(BIN, make_eeprom_image(0x90)); // the MAC address is the same as in the eFuse
        card.writeStoreFile(FLASH_1, make_eeprom_image(0x90));
        ASSERT_EQ(0, card.open("vn0"));
        const Bytes stored = card.loadedImage();
        u32 failed = 0;
        for (u64 n = 0; n <= 4; n++) {
            card.onImageRead = [&] { card.kernel.faults.allocation = n; };
            ASSERT_EQ(0, card.set("vn0", "ATE=ATESTART"));
            card.pAd->e2p_buffer[8] = card.pAd->e2p_buffer[0x58] = 0x21;
            const Bytes tried = card.loadedImage();
            const bool ended = card.set("vn0", "ATE=ATESTOP") == 0;
            EXPECT_TRUE(card.loadedImage() == stored || (!ended && card.loadedImage() == tried))
                << mode << ", allocation " << n;
            EXPECT_EQ(0x90, card.pAd->CurrentAddress[4]) << mode << ", allocation " << n;
            failed += !ended;
        }
        EXPECT_LT(0u, failed) << mode;
    }
}

// The eFuse contains a calibration, but no data of the board. If the driver used the eFuse as the whole image, all
// other settings would be zero, also the MAC address.
TEST(EepromStore, EfuseCalibrationIsMergedIntoTheDefaultImage)
{
    constexpr u16 blocks[] = {0x50,  0x60,  0x70,  0x80,  0x90,  0xA0,  0xB0,  0xF0, 0x110,
                              0x140, 0x150, 0x160, 0x170, 0x180, 0x1B0, 0x3A0, 0x3B0};
    for (const int mode : {E2P_NONE, E2P_BIN_MODE}) {
        EepromCard card(mode, true);
        chip::Efuse::Block calibration;
        calibration.fill(0x2A);
        for (const u16 at : blocks)
            EXPECT_TRUE(card.qchip.efuse->write(at, calibration));
        EXPECT_EQ(0, card.open("vn0"));
        EXPECT_EQ(0x9E, card.pAd->CurrentAddress[4]) << "the driver's";
        EXPECT_EQ(0x2A, card.pAd->e2p_buffer[0x53]) << mode;
    }
}

TEST(EepromStore, IncompleteCalibrationDataIsIgnored)
{
    constexpr u32 DCOC = CAL_DCOC_OFFSET + CAL_DCOC_SIZE, DPD = CAL_PRECAL_OFFSET;
    const struct {
        u32 length;
        bool dcoc, dpd;
        u16 flags;
    } cases[] = {
        {0, false, false, 0},      {DCOC - 1, false, false, 0}, {DCOC, true, false, 0},
        {DPD - 1, true, false, 0}, {DPD, true, true, 0},        {DPD + 1, true, true, E2P_CAL_PRECAL},
    };
    Bytes flash = make_eeprom_image(0xAA, E2P_CAL_PRECAL);
    for (u32 at = EEPROM_SIZE; at < 0x9000; at++)
        flash.push_back(u8(at / 256 + at));

    for (const int mode : {E2P_FLASH_MODE, E2P_BIN_MODE}) {
        for (const auto &c : cases) {
            if (mode == E2P_FLASH_MODE && c.length < EEPROM_SIZE)
                continue;
            EepromCard card(mode);
            card.writeStoreFile(BIN, resized_to(flash, EEPROM_SIZE));
            card.writeStoreFile(CALIBRATION, resized_to(flash, c.length));
            // The flash is stored in three files, and the second file begins at offset 0x4000. The driver reads a range
            // from the file in which the range begins, so the first file may be longer than 0x4000 bytes.
            card.writeStoreFile(FLASH_1, resized_to(flash, c.length));
            card.writeStoreFile(FLASH_2,
                                c.length > 0x4000 ? Bytes(flash.begin() + 0x4000, flash.begin() + c.length) : Bytes{});
            card.open("vn0");

            const VSMP_ADAPTER *pAd = card.pAd;
            EXPECT_EQ((std::pair{c.dcoc, c.dpd}), (std::pair<bool, bool>(pAd->bDCOCReloaded, pAd->bDPDReloaded)))
                << mode << ' ' << c.length;
            EXPECT_EQ(c.flags, pAd->e2p_buffer[E2P_CAL_FLAGS])
                << mode << ' ' << c.length << ": the firmware calibrates";
            if (c.dpd) {
                EXPECT_EQ(flash[CAL_DPD_OFFSET], pAd->CalDpdBuffer1[0]);
                EXPECT_EQ(flash[CAL_DPD_OFFSET + CAL_DPD_1_SIZE], pAd->CalDpdBuffer2[0]);
            }
        }
    }

    EepromCard card(E2P_BIN_MODE);
    card.writeStoreFile(BIN, resized_to(flash, EEPROM_SIZE));
    // The file contains zeros behind the DPD data, as after a power failure.
    card.writeStoreFile(CALIBRATION, resized_to(resized_to(flash, DPD), flash.size()));
    ASSERT_EQ(0, card.open("vn0"));
    EXPECT_EQ(0, card.pAd->e2p_buffer[E2P_CAL_FLAGS]);
}

// Private commands pass any offset that the user typed, also one beyond the image.
TEST(EepromStore, AccessBeyondTheImageIsRefused)
{
    for (const u8 mode : {E2P_EFUSE_MODE, E2P_FLASH_MODE, E2P_EEPROM_MODE, E2P_BIN_MODE}) {
        EepromCard card(mode);
        card.writeStoreFile(FLASH_1, make_eeprom_image(0xAA));
        card.open("vn0");
        VSMP_ADAPTER *pAd = card.pAd;
        const Bytes before = card.loadedImage();
        for (const u16 offset : {1023, 1024, 0x1F00, 65535}) {
            u16 word = 0;
            pAd->chipOps.eeread(pAd, offset, &word);
            EXPECT_EQ(0xFFFF, word) << int(mode) << ' ' << offset;
            EXPECT_NE(0, pAd->chipOps.eewrite(pAd, offset, 0x1234)) << int(mode) << ' ' << offset;
        }
        if (pAd->chipOps.eeread_with_range) {
            u8 bytes[8];
            EXPECT_TRUE(pAd->chipOps.eeread_with_range(pAd, 1020, 8, bytes));
            EXPECT_EQ(0xFF, bytes[0]);
            EXPECT_NE(0, pAd->chipOps.eewrite_with_range(pAd, 1020, 8, bytes));
        }
        EXPECT_EQ(before, card.loadedImage()) << int(mode);
    }
}

TEST(EepromStore, MacAddressComesFromProfileThenModuleParameterThenEeprom)
{
    const struct {
        const char *profile, *parameter;
        u8 last;
    } cases[] = {
        {"MacAddress=00:51:4C:00:00:01\n", "00:51:4c:00:00:02", 0x01},
        {"", "00:51:4c:00:00:02", 0x02},
        {"", "00-51-4C-00-00-02", 0x02},
        {"", "00:51:4c:00:00:0x", 0x10},
        {"", "01:51:4c:00:00:02", 0x10}, // a group address
        {"", "00:51:4c:00:00:2", 0x10},
        {"", "00:00:00:00:00:00", 0x10},
    };
    for (const auto &c : cases) {
        OneCard card({.profile = c.profile});
        module_param_mac = c.parameter;
        card.open("vn0");
        module_param_mac = "";
        EXPECT_EQ(c.last, card.pAd->CurrentAddress[5]) << c.profile << c.parameter;
    }

    for (const u8 first : {0xFF, 0x01}) { // 0xFF: never programmed; 0x01: a group address
        Bytes image = make_eeprom_image(0xAA);
        image[4] = first;
        EepromCard card(4);
        card.writeStoreFile(BIN, image);
        card.open("vn0");
        EXPECT_EQ(0, card.pAd->CurrentAddress[0] & 7) << "a station's own address, of no group";
    }
}

TEST(EepromStore, SupportedBandsAreReadFromEeprom)
{
    for (const u8 band : {RF_CAP_2G, RF_CAP_5G}) {
        Bytes image = make_eeprom_image(0xAA);
        image[E2P_ANTENNA + 1] = u8(band << 4);
        EepromCard card(4);
        card.writeStoreFile(BIN, image);
        card.open("vn0");
        EXPECT_EQ(band == RF_CAP_2G, HcIsRfSupport(card.pAd, RF_CAP_2G) != 0);
        EXPECT_EQ(band == RF_CAP_5G, HcIsRfSupport(card.pAd, RF_CAP_5G) != 0);
        EXPECT_EQ(0, card.set("vn0", "ATE=ATESTART")) << "the profile may name the other band";
        EXPECT_EQ(0, card.set("vn0", "ATE=ATESTOP"));
        EXPECT_EQ(0, card.set("vn0", band == RF_CAP_2G ? "WirelessMode=9" : "WirelessMode=14"));
        EXPECT_NE(0, card.set("vn0", band == RF_CAP_2G ? "WirelessMode=14" : "WirelessMode=9"));
        card.kernel.run(1'000'000);
        EXPECT_EQ(band == RF_CAP_5G, card.qchip.state.bands[0].control_channel > 14);
        EXPECT_TRUE(card.qchip.firmware->asked.beacons[0].enabled);
    }
}

// Each open loads the image again. Random bytes of the MAC address must stay the same, because stations and hosts know
// the card by its address.
TEST(EepromStore, RandomMacAddressSurvivesAReopen)
{
    Bytes unprogrammed = make_eeprom_image(0xAA);
    unprogrammed[4] = 0xFF;
    // In E2P_FLASH_MODE the flash files are missing: the driver uses its default image, with a random last byte.
    for (const int mode : {E2P_BIN_MODE, E2P_FLASH_MODE}) {
        EepromCard card(mode);
        card.writeStoreFile(BIN, unprogrammed);
        card.open("vn0");
        const Bytes drawn(card.pAd->CurrentAddress, card.pAd->CurrentAddress + ADDR_LEN);
        for (int i = 0; i < 3; i++) {
            card.close("vn0");
            card.open("vn0");
        }
        EXPECT_EQ(drawn, Bytes(card.pAd->CurrentAddress, card.pAd->CurrentAddress + ADDR_LEN)) << mode;
    }
}

// --- writing the image to a store ------------------------------------------------------------------------------
// Without the file, or if a power cut left only zeros in it, bufferLoadFromBin must fail. Otherwise a factory script
// would go on, and burn the driver's default image into the eFuse.
TEST(EepromWriteBack, LoadFromMissingBinFileFails)
{
    EepromCard card(1, true);
    ASSERT_EQ(0, card.open("vn0"));
    EXPECT_EQ(-T_EINVAL, card.set("vn0", "bufferLoadFromBin=1"));
    card.writeStoreFile(BIN, Bytes(EEPROM_SIZE));
    EXPECT_EQ(-T_EINVAL, card.set("vn0", "bufferLoadFromBin=1")) << "zeros";
    card.writeStoreFile(BIN, make_eeprom_image(0xAA));
    EXPECT_EQ(0, card.set("vn0", "bufferLoadFromBin=1"));
    EXPECT_EQ(make_eeprom_image(0xAA), card.loadedImage());
}

TEST(EepromWriteBack, FailedFileWriteKeepsTheOldFile)
{
    EepromCard card(4);
    card.writeStoreFile(BIN, make_eeprom_image(0xAA));
    card.open("vn0");
    const Bytes before = card.readStoreFile(BIN);
    card.pAd->e2p_buffer[0x100] = 0x77;

    card.kernel.faults.file_write = 1;
    EXPECT_EQ(-T_EINVAL, card.set("vn0", "bufferWriteBack=4"));
    EXPECT_EQ(before, card.readStoreFile(BIN));
    card.kernel.faults.file_close = true;
    EXPECT_EQ(-T_EINVAL, card.set("vn0", "bufferWriteBack=4"));
    card.kernel.faults = {};
    EXPECT_EQ(0, card.set("vn0", "bufferWriteBack=4"));
    EXPECT_EQ(card.loadedImage(), card.readStoreFile(BIN));
    for (const char *store : {"0", "5", "-1"})
        EXPECT_EQ(-T_EINVAL, card.set("vn0", std::string("bufferWriteBack=") + store));
}

TEST(EepromWriteBack, WrittenImageFileSurvivesPowerFailure)
{
    EepromCard card(4);
    card.writeStoreFile(BIN, make_eeprom_image(0xAA));
    card.open("vn0");
    card.pAd->e2p_buffer[0x100] = 0x77;
    EXPECT_EQ(0, card.set("vn0", "bufferWriteBack=4"));
    kern::lose_unsynced_writes();
    EXPECT_EQ(card.loadedImage(), card.readStoreFile(BIN));
}

TEST(EepromWriteBack, SerialWriteStopsAtTheEndOfTheDevice)
{
    for (const u32 words : {256u, 64u}) {
        EepromCard card(4);
        card.writeStoreFile(BIN, make_eeprom_image(0xAA));
        if (words == 64)
            card.qchip.poke(0x0004, 0);
        card.open("vn0");
        EXPECT_EQ(0, card.set("vn0", "bufferWriteBack=3"));
        EXPECT_EQ(0x5290, card.qchip.efuse->serial[0]) << words;
        EXPECT_EQ(words == 256 ? 0x00AA : 0xFFFF, card.qchip.efuse->serial[0x1F0 / 2]) << words;
    }
}

TEST(EepromWriteBack, SerialWriteIsVerified)
{
    EepromCard card(3);
    write_serial_eeprom(card.qchip, make_eeprom_image(0xAA));
    card.open("vn0");
    const auto write = card.pAd->chipOps.eewrite;
    const auto &words = card.qchip.efuse->serial;
    EXPECT_EQ(0, write(card.pAd, 0x60, 0x2211));
    EXPECT_EQ(0, write(card.pAd, 0x62, 0x4433));
    EXPECT_EQ(0, write(card.pAd, 0x61, 0xBEEF));
    EXPECT_EQ((std::pair{0xEF11, 0x44BE}), (std::pair{+words[0x30], +words[0x31]})) << "both neighbours stay";
    u16 word = 0;
    card.pAd->chipOps.eeread(card.pAd, 0x61, &word);
    EXPECT_EQ(0xBEEF, word);

    constexpr u32 wires = 0x0004, from_device = 8;
    card.qchip.onRead(wires, [](u32 stored) { return stored | from_device; }); // no device pulls the data line down
    card.qchip.onWrite(wires, [](u32, u32 written) { return written; });
    EXPECT_NE(0, write(card.pAd, 0x60, 0x2211));
    EXPECT_EQ(-T_EIO, iwpriv(card.kernel, "vn0", "e2p", "60=2211").result);
    EXPECT_EQ(-T_EINVAL, card.set("vn0", "bufferWriteBack=3"));
}

TEST(EepromWriteBack, EfuseWriteBurnsOnlyChangedBlocks)
{
    constexpr u8 ACCESS = 0x01;
    EepromCard card(1);
    card.open("vn0");
    chip::Firmware &firmware = *card.qchip.firmware;
    const auto burnt = [&](u32 address) {
        chip::Efuse::Block block{};
        card.qchip.efuse->read(address, block);
        return block[0];
    };
    std::vector<u32> written;
    firmware.watcher = [&](const chip::Command &command) {
        if (command.ext == ACCESS && command.sets())
            written.push_back(command.word(0));
    };

    card.pAd->e2p_buffer[0x100] = 0x0F;
    card.pAd->e2p_buffer[0x200] = 0x0F;
    firmware.setReplyQuirk(ACCESS, {.times = 1, .mute = true});
    EXPECT_EQ(-T_EINVAL, card.set("vn0", "bufferWriteBack=1"));
    EXPECT_EQ(std::vector<u32>{}, written) << "a block that could not be read";
    EXPECT_EQ(0, card.set("vn0", "bufferWriteBack=1"));
    EXPECT_EQ((std::vector<u32>{0x100, 0x200}), written);
    EXPECT_EQ(0x0F, burnt(0x200));

    card.pAd->e2p_buffer[0x200] = 0xF0;
    EXPECT_EQ(-T_EINVAL, card.set("vn0", "efuseBufferModeWriteBack=1"));
    EXPECT_EQ(0x0F, burnt(0x200)) << "a burnt bit can't be cleared, so it is left alone";

    card.set("vn0", "bufferLoadFromEfuse=1");
    for (u32 address = 0; address < 0x3C0; address += 16)
        card.qchip.efuse->write(address, {});
    card.pAd->e2p_buffer[0x3F0] = 1;
    EXPECT_EQ(-T_EINVAL, card.set("vn0", "bufferWriteBack=1")) << "no block is free";
}

// --- eFuse commands ----------------------------------------------------------------------------------------------
TEST(EfuseCommands, LoadFromBinRefusesBadPathsAndUnprivilegedUsers)
{
    EepromCard card(1);
    card.open("vn0");
    card.writeStoreFile("/etc/right.bin", make_eeprom_image(0xAA));
    card.writeStoreFile("/etc/long.bin", Bytes(1025));
    ASSERT_EQ(0, mkfifo((card.root + "/etc/pipe").c_str(), 0600));

    const struct {
        std::string path;
        int result;
    } cases[] = {
        {"/etc/right.bin", 0},
        {"/etc/long.bin", -T_EINVAL},
        {"/etc/pipe", -T_EINVAL},
        {"/etc", -T_EINVAL},
        {"/etc/../../../../../../etc/passwd", -T_EINVAL},
        {"", -T_EINVAL},
        {"/" + std::string(107, '/') + "etc/right.bin", 0},
        {"/" + std::string(118, '/') + "etc/right.bin", -T_EINVAL},
    };
    for (const auto &c : cases)
        EXPECT_EQ(c.result, card.set("vn0", "efuseLoadFromBin=" + c.path)) << c.path;
    card.kernel.runAsUser(false, [&] { EXPECT_NE(0, card.set("vn0", "efuseLoadFromBin=/etc/right.bin")); });
}

// "efuseinfo" and "bufferLoadFromCalFree" end at the first read that the firmware does not answer. Until then they hold
// the RTNL lock, and no network device can be configured.
TEST(EfuseCommands, StopAtTheFirstUnansweredRead)
{
    EepromCard card(1);
    card.open("vn0");
    EXPECT_EQ(0, card.show("vn0", "efuseinfo"));
    EXPECT_TRUE(card.kernel.logged("offset 0x0000: 90 52 "));
    EXPECT_EQ(0, card.set("vn0", "bufferLoadFromCalFree=2"));

    card.qchip.firmware->setReplyQuirk(0x01, {.mute = true});
    const u64 start = card.qchip.now();
    EXPECT_EQ(-T_EINVAL, card.show("vn0", "efuseinfo"));
    EXPECT_EQ(-T_EINVAL, card.set("vn0", "bufferLoadFromCalFree=2"));
    EXPECT_GT(start + 8'000'000, card.qchip.now());
}
