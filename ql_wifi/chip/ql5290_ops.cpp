#include "ql_wifi/chip/ql5290_ops.h"

#include "ql_wifi/chip/ql5290_images.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/pci.h"

namespace {

// A new card's EEPROM image: the chip's id, an address, and four paths each way.
constexpr std::array<u8, EEPROM_SIZE> default_image(u8 card)
{
    std::array<u8, EEPROM_SIZE> image{};
    const u8 head[] = {0x90, 0x52, 0x00, 0x00, 0x00, 0x51, 0x4C, 0x52, 0x9E, u8(0x10 * (card + 1))};
    for (u32 i = 0; i < sizeof(head); i++)
        image[i] = head[i];
    image[0x34] = 0x44;
    return image;
}
constexpr std::array<u8, EEPROM_SIZE> QL5290_E2PImage1_ePAeLNA = default_image(0);
constexpr std::array<u8, EEPROM_SIZE> QL5290_E2PImage2_ePAeLNA = default_image(1);
constexpr std::array<u8, EEPROM_SIZE> QL5290_E2PImage3_ePAeLNA = default_image(2);

struct DefaultImage {
    const u8 *image;
    const char *note, *file;
};
constexpr DefaultImage kDefaultImages[] = {
    {QL5290_E2PImage1_ePAeLNA.data(), "Use 1st ePAeLNA default bin.", "/etc/wlan/QL5290E_EEPROM1.bin"},
    {QL5290_E2PImage2_ePAeLNA.data(), "Use 2nd ePAeLNA default bin.", "/etc/wlan/QL5290E_EEPROM2.bin"},
    {QL5290_E2PImage3_ePAeLNA.data(), "Use 3rd ePAeLNA default bin.", "/etc/wlan/QL5290E_EEPROM3.bin"},
};

} // namespace

const u8 *ql5290_get_default_bin_image(VSMP_ADAPTER *pAd)
{
    const u32 card = multi_inf_get_idx(pAd);
    if (card < std::size(kDefaultImages)) {
        LOG(LOG_HW, LOG_OFF, kDefaultImages[card].note);
        return kDefaultImages[card].image;
    }
    LOG(LOG_HW, LOG_OFF, "Use the default ePAeLNA bin image!");
    return kDefaultImages[0].image;
}

const char *ql5290_get_default_bin_image_file(VSMP_ADAPTER *pAd)
{
    const u32 card = multi_inf_get_idx(pAd);
    if (card < std::size(kDefaultImages)) {
        LOG(LOG_HW, LOG_OFF, "Use %dst %s default bin.", card + 1, kDefaultImages[card].file);
        return kDefaultImages[card].file;
    }
    LOG(LOG_HW, LOG_OFF, "Use the default %s bin image!", kDefaultImages[0].file);
    return kDefaultImages[0].file;
}

void ql5290_use_built_in_firmware(VSMP_ADAPTER *pAd)
{
    CHIP_CAP &cap = pAd->chipCap;
    cap.rom_patch_image = ql5290_rom_patch.data();
    cap.rom_patch_len = ql5290_rom_patch.size();
    cap.fw_image = ql5290_fw_n9.data();
    cap.fw_len = ql5290_fw_n9.size();
    cap.cr4_fw_image = ql5290_fw_cr4.data();
    cap.cr4_fw_len = ql5290_fw_cr4.size();
}

// The module holds one set of images, and every revision runs it.
void ql5290_fw_prepare(VSMP_ADAPTER *pAd)
{
    const u8 revision = pAd->FwVersion;
    LOG(LOG_HW, LOG_OFF, "%s():FW(%x), HW(%x), CHIPID(%x))", __func__, revision, pAd->MACVersion, pAd->ChipID);
    if (revision == CHIP_REV_E3)
        LOG(LOG_HW, LOG_OFF, "%s(%d): QL5290_E3, USE E3 patch and ram code binary image", __func__, __LINE__);
    else if (revision)
        LOG(LOG_HW, LOG_OFF, "%s(%d): Default use QL5290_E3, USE E3 patch and ram code binary image", __func__,
            __LINE__);
    else
        LOG(LOG_HW, LOG_OFF, "%s(%d): QL5290_E1, USE E1 patch and ram code binary image", __func__, __LINE__);

    ql5290_use_built_in_firmware(pAd);
    pAd->chipCap.fw_bin_file_name = "";
}
