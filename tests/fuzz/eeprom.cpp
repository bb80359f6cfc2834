// Fuzzes the EEPROM image and its calibration data: cut short, from another chip, or random. Byte 0 of an input chooses
// the store, and bytes 1 and 2 contain the length of the image files. Bytes 3 to 6 contain a channel and its width, and
// byte 7 chooses the command that loads an image file. The remaining bytes are the image, repeated up to its full size.
// Seeds: eeprom.seeds
#include "board/board.h"

#include "ql_wifi/chip/ql5290_cal.h"
#include "ql_wifi/embedded/common/eeprom/eeprom.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/records/adapter.h"

#include "platform/chip/efuse.h"
#include "platform/chip/firmware.h"

#include <fstream>

static void check(bool sound)
{
    if (!sound)
        __builtin_trap();
}

static void write_board_file(const Board &board, const char *path, std::span<const u8> content)
{
    std::ofstream(board.root + path, std::ios::binary)
        .write(reinterpret_cast<const char *>(content.data()), long(content.size()));
}

static void fill_eeprom_stores(Board &board, const std::vector<u8> &content, u32 length)
{
    const std::span<const u8> all(content), file = all.first(length);
    write_board_file(board, "/lib/firmware/ql5290.1.eeprom.bin", file);
    write_board_file(board, "/lib/firmware/ql5290.2.eeprom.bin", file.subspan(std::min<u32>(length, 0x4000)));
    write_board_file(board, "/etc/wlan/QL5290E_EEPROM1.bin", file.first(std::min<u32>(length, 1500)));
    write_board_file(board, "/etc/wireless/VS5460/CALDATA1.bin", file);
    chip::Chip &chip = board.chip();
    chip.efuse = std::make_unique<chip::Efuse>(chip, chip::Options{.efuse_blank = true});
    for (u32 i = 0; i < 256; i++)
        chip.efuse->serial[i] = u16(all[2 * i] | all[2 * i + 1] << 8);
    for (u32 at = 0; at < EEPROM_SIZE; at += 16) {
        chip::Efuse::Block block;
        std::copy_n(&all[at], block.size(), block.begin());
        chip.efuse->write(at, block);
    }
}

static std::unique_ptr<Board> open_board()
{
    auto board = std::make_unique<Board>(BoardOptions{.debug = 0});
    std::filesystem::create_directories(board->root + "/etc/wlan");
    check(board->open("vn0") == 0);
    return board;
}

extern "C" int LLVMFuzzerTestOneInput(const u8 *data, std::size_t size)
{
    constexpr std::size_t HEAD = 8;
    static const auto board = open_board();
    static VSMP_ADAPTER *pAd = VsmpOsGetNetDevPriv(board->kernel.device("vn0"));
    if (size <= HEAD)
        return 0;

    std::vector<u8> content(CAL_PRECAL_OFFSET + CAL_PRECAL_SIZE);
    for (std::size_t i = 0; i < content.size(); i++)
        content[i] = data[HEAD + i % (size - HEAD)];
    fill_eeprom_stores(*board, content, u32(data[1] << 8 | data[2]) % (content.size() + 1));

    pAd->E2pAccessMode = data[0] % 6;
    VsmpChipOpsEepromHook(pAd, pAd->infType, 0);
    check(NICReadEEPROMParameters(pAd, nullptr) == STATUS_OK);
    for (const MBSS_ENTRY &bss : pAd->ApCfg.MBSSID) {
        const u8 tx = wlan_config_get_tx_stream(&bss.wdev), rx = wlan_config_get_rx_stream(&bss.wdev);
        check(!bss.wdev.wpf_cfg || (tx >= 1 && tx <= 4 && rx >= 1 && rx <= 4));
    }
    ql5290_apply_cal_data(
        pAd, {.ControlChannel = data[3], .ControlChannel2 = data[4], .CentralChannel = data[5], .Bw = u8(data[6] % 7)});
    board->show("vn0", "e2pinfo");
    board->set("vn0", data[7] % 2 ? "efuseLoadFromBin=/etc/wlan/QL5290E_EEPROM1.bin" : "bufferLoadFromBin=1");
    FreeCalibrationBuffers(pAd);

    board->kernel.log.clear();
    board->chip().firmware->refusals.clear();
    return 0;
}
